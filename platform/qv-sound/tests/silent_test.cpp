/*
 * Checks against the clock that the silent device paces its callbacks like hardware: none before
 * play(), about 48000 frames a second after it, and none once the stream is destroyed. The
 * callback adds up the frames in an atomic on which the test's thread waits.
 */
#include "qv-sound/silent.hpp"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

namespace qv_sound {
namespace {

using namespace std::chrono_literals;

TEST(SilentOutput, CallsBackAtTheRateOfARealDevice) {
    constexpr std::uint64_t half_a_second = 24000;  // frames
    std::atomic<std::uint64_t> frames = 0;
    SilentOutputDevice device;
    auto stream = device.open_stream(
        2, 48000,
        [&](std::span<float> block, const BlockTimes&) {
            // The samples of both channels lie in one block, so 960 floats are 480 frames.
            frames += block.size() / 2;
            frames.notify_one();
        },
        [](std::string_view) {});
    ASSERT_TRUE(stream);
    std::this_thread::sleep_for(30ms);
    EXPECT_EQ(frames, 0u) << "a stream is silent until it plays";

    const auto start = std::chrono::steady_clock::now();
    ASSERT_TRUE((*stream)->play());
    for (std::uint64_t seen = 0; seen < half_a_second; seen = frames) frames.wait(seen);
    const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - start;
    // 24000 frames at 48000 a second last 0.5 s. The limits leave 0.05 s for blocks that are asked
    // for early and 0.4 s for a busy machine.
    EXPECT_GT(elapsed.count(), 0.45);
    EXPECT_LT(elapsed.count(), 0.9);

    stream->reset();
    const std::uint64_t played = frames;
    std::this_thread::sleep_for(30ms);
    EXPECT_EQ(frames, played) << "a stream that is gone calls back no more";
}

}  // namespace
}  // namespace qv_sound
