/*
 * Drives a Manager through whole playbacks and checks both the frame numbers it gives out and the
 * calls its subsystems get. The fixture registers one Witness, which writes each call into the
 * shared list, so a test can compare the order of calls at its end. The tests tick by hand: record
 * counts frames, update starts a waiting playback, and shown_frames steps through it.
 */
#include "qv-rewind/manager.hpp"

#include <gmock/gmock.h>

namespace qv_rewind {
namespace {

using Calls = std::vector<std::string>;

// Writes down what it is told.
class Witness final : public Subsystem {
public:
    explicit Witness(Calls& calls) : calls_(calls) {}
    void reset_for_recording() override { calls_.push_back("record"); }
    void resume_recording() override { calls_.push_back("resume"); }
    void reset_for_playing_back(std::uint32_t frames) override { calls_.push_back("play " + std::to_string(frames)); }

private:
    Calls& calls_;
};

class RewindManager : public testing::Test {
protected:
    RewindManager() { manager.register_(std::make_unique<Witness>(calls)); }

    void record(int ticks) {
        for (int tick = 0; tick < ticks; ++tick) manager.count_frame();
    }

    // The cap on ticks ends the loop in a looping playback, which would go on for ever.
    std::vector<std::uint32_t> shown_frames(std::size_t most_ticks) {
        std::vector<std::uint32_t> frames;
        while (frames.size() < most_ticks) {
            const auto frame = manager.step_playback();
            if (!frame) break;
            frames.push_back(*frame);
        }
        return frames;
    }

    // Stands before manager, so it outlives the witnesses that hold a reference to it.
    Calls calls;
    Manager manager;
};

TEST_F(RewindManager, ShowsTheNewestFramesAndHandsBack) {
    record(400);
    EXPECT_EQ(manager.frames_counted(), 400u);
    EXPECT_EQ(manager.request_playback(180), 180u);
    // A request alone shows nothing; the playback needs update first.
    EXPECT_FALSE(manager.step_playback());

    EXPECT_TRUE(manager.update(false));
    record(1);  // does not count
    const std::vector<std::uint32_t> frames = shown_frames(1000);
    EXPECT_EQ(frames.size(), 180u);
    // Of 400 ticks 360 are held, so the newest 180 begin at 360 - 180 = 180.
    EXPECT_EQ(frames.front(), 180u);
    EXPECT_EQ(frames.back(), 359u);
    EXPECT_EQ(manager.frames_counted(), 400u);
    // The step that showed frame 359 has already stopped the playback.
    EXPECT_FALSE(manager.update(false));
    EXPECT_THAT(calls, testing::ElementsAre("play 180", "resume"));
}

TEST_F(RewindManager, PlaysNoMoreThanWasRecorded) {
    EXPECT_EQ(manager.request_playback(500), 0u);
    EXPECT_FALSE(manager.update(false));
    record(100);
    EXPECT_EQ(manager.request_playback(500), 100u);
    // Drops the request for 100 frames too, hence no "play" among the calls.
    manager.restart();
    EXPECT_FALSE(manager.update(false));
    EXPECT_EQ(manager.available(), 0u);
    EXPECT_THAT(calls, testing::ElementsAre("record"));
}

TEST_F(RewindManager, PlaysSlowlyAndInALoop) {
    record(2);
    manager.request_playback(2);
    manager.update(false);
    manager.slow = manager.looping = true;
    EXPECT_THAT(shown_frames(6), testing::ElementsAre(0, 0, 1, 1, 0, 0));
    manager.stop_playback();
    // The second stop finds nothing playing and must not add another "resume".
    manager.stop_playback();
    EXPECT_THAT(calls, testing::ElementsAre("play 2", "resume"));
}

TEST_F(RewindManager, HasRoomFor64Subsystems) {
    // The fixture has registered one already, so 63 more fill the room.
    for (int count = 1; count < 64; ++count) EXPECT_TRUE(manager.register_(std::make_unique<Witness>(calls)));
    EXPECT_FALSE(manager.register_(std::make_unique<Witness>(calls)));
}

}  // namespace
}  // namespace qv_rewind
