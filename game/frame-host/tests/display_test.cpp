/*
 * Checks how DisplayLoop shares out ticks, rests and drawing positions over frames of various
 * lengths, and in which order it calls its host.
 */
#include "frame-host/display.hpp"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

namespace qv_game {
namespace {

// Ten seconds hold 600 ticks at each rate. At 50 Hz the rounded floats leave the last tick nearly
// a microsecond short, and it counts only thanks to the loop's tolerance.
TEST(DisplayLoop, EqualFramesRunEveryTickOnce) {
    for (const int rate : {50, 60, 75, 144, 240}) {
        DisplayLoop loop(LoopKind::Hz60);
        std::uint32_t ticks = 0;
        for (int frame = 0; frame < 10 * rate; ++frame) ticks += loop.plan(1.0f / static_cast<float>(rate), 10).ticks;
        EXPECT_EQ(ticks, 600u) << rate << " Hz";
    }
}

TEST(DisplayLoop, FramesBetweenTicksAreDrawnBetweenThem) {
    DisplayLoop loop(LoopKind::Hz60);
    const struct {
        std::uint32_t ticks;
        // A frame of 1/144 s is 0.4167 ticks. The third reaches 1.25, so one tick runs and 0.25 is
        // left.
        float alpha;
    } expected[] = {{0, 0.4167f}, {0, 0.8333f}, {1, 0.25f}, {0, 0.6667f}};
    for (const auto& [ticks, alpha] : expected) {
        const auto plan = loop.plan(1.0f / 144.0f, 10);
        EXPECT_EQ(plan.ticks, ticks);
        EXPECT_NEAR(plan.alpha, alpha, 0.0001f);
    }
}

TEST(DisplayLoop, PairedFramesPayTwoTicksInAdvance) {
    struct Frame {
        float dt;
        std::uint32_t max_ticks, ticks, sleep_ms;
    };
    // In the first run 0.02 s leaves the loop 0.0133 s ahead, which added to the period of 0.0333
    // s gives 46 ms. NaN fails the comparison with the longest frame and so counts as 0.2 s.
    const std::vector<Frame> runs[] = {
        {{0, 10, 2, 33}, {1.0f / 30.0f, 10, 2, 33}, {0.02f, 10, 2, 46}},  // ahead of time: longer rests
        {{0.2f, 10, 10, 5}},                                              // six periods, of which five fit
        {{0, 10, 2, 33}, {5, 10, 10, 5}},
        {{0, 0, 1, 33}, {0.05f, 1, 1, 16}},
        {{NAN, 10, 10, 5}},
    };
    for (const auto& run : runs) {
        DisplayLoop loop(LoopKind::Paired30);
        for (const auto& frame : run) {
            const auto plan = loop.plan(frame.dt, frame.max_ticks);
            EXPECT_EQ(plan.ticks, frame.ticks) << frame.dt;
            EXPECT_EQ(plan.sleep_ms, frame.sleep_ms) << frame.dt;
            EXPECT_EQ(plan.alpha, 1.0f);
        }
    }
}

TEST(DisplayLoop, AStallCostsRaceTimeInsteadOfABurst) {
    DisplayLoop loop(LoopKind::Hz60);
    // The 5 s count as 0.2 s, or 12 ticks; the two above the limit are not made up for in the next
    // frame.
    EXPECT_EQ(loop.plan(5, 10).ticks, 10u);
    EXPECT_EQ(loop.plan(0, 10).ticks, 0u);
}

TEST(DisplayLoop, TakesTheHostThroughAFrame) {
    struct Host : DisplayHost {
        std::vector<std::string> calls;
        void pump() override { calls.push_back("pump"); }
        void update(std::uint32_t ticks) override { calls.push_back("update " + std::to_string(ticks)); }
        void render(float) override { calls.push_back("render"); }
    } host;
    DisplayLoop loop(LoopKind::Hz60);
    loop.frame(0.034f, 10, host);
    // Less than a tick is left over, so update is skipped while pump and render still run.
    loop.frame(0, 10, host);
    EXPECT_EQ(host.calls, (std::vector<std::string>{"pump", "update 2", "render", "pump", "render"}));
}

}  // namespace
}  // namespace qv_game
