/*
 * Runs the output code on SDL's dummy driver, so that streams open, call back and fail on a
 * machine without a sound card. The fixture chooses the driver before it asks for the device, and
 * its tests share nothing but that step. The last test stands outside the fixture, since it needs
 * a driver that can't start.
 */
#include <SDL.h>
#include <gtest/gtest.h>

#include <atomic>
#include <csignal>
#include <cstdlib>
#include <semaphore>
#include <thread>

#include "qv-sound/output.hpp"

namespace qv_sound {
namespace {

using namespace std::chrono_literals;

class SdlOutput : public testing::Test {
protected:
    void SetUp() override {
        // The 1 replaces a driver that the caller's environment may name. SDL reads the variable
        // when its audio starts, so it has to be set before the device is made.
        SDL_setenv("SDL_AUDIODRIVER", "dummy", 1);
        device = default_output_device();
        ASSERT_TRUE(device);
    }

    std::unique_ptr<OutputDevice> device;
};

TEST_F(SdlOutput, CallsBackUntilTheStreamIsDestroyed) {
    const auto config = device->default_config();
    ASSERT_TRUE(config);
    EXPECT_EQ(config->sample_format, "f32");

    std::atomic<int> callbacks = 0;
    std::counting_semaphore<> called(0);
    auto stream = device->open_stream(
        config->channels, config->sample_rate,
        [&](std::span<float> block, const BlockTimes& times) {
            EXPECT_EQ(block.size() % config->channels, 0u);
            EXPECT_GT(block.size(), 0u);
            EXPECT_GT(times.playback, times.callback);
            ++callbacks;
            called.release();
        },
        [](std::string_view) {});
    ASSERT_TRUE(stream) << stream.error().text;
    ASSERT_TRUE((*stream)->play());
    // Each wait has its own limit, so a stream that never calls back fails the test instead of
    // hanging it.
    for (int block = 0; block < 3; ++block) ASSERT_TRUE(called.try_acquire_for(10s));

    stream->reset();
    // Read only after the stream is gone: a block that was still under way during the reset is
    // counted here, and only a later one fails the test.
    const int before = callbacks;
    std::this_thread::sleep_for(60ms);
    EXPECT_EQ(callbacks, before);
}

TEST_F(SdlOutput, TheProgramCanStillBeEndedFromOutside) {
    // std::signal returns the handler that was there before. SDL's own would turn SIGTERM into a
    // quit event, which a program without an event loop never sees.
    EXPECT_EQ(std::signal(SIGTERM, SIG_DFL), SIG_DFL);
}

TEST_F(SdlOutput, TellsWhenTheDeviceIsPulledOut) {
    std::string error;
    auto stream = device->open_stream(
        2, 48000, [](std::span<float>, const BlockTimes&) {}, [&](std::string_view text) { error = text; });
    ASSERT_TRUE(stream) << stream.error().text;
    SDL_Event event{};
    event.type = SDL_AUDIODEVICEREMOVED;
    event.adevice.which = 2;  // SDL's number for the first device that is opened
    SDL_PushEvent(&event);
    // No event loop runs in between, so the error callback has to be called from within
    // SDL_PushEvent.
    EXPECT_EQ(error, "the output device was removed");
}

TEST_F(SdlOutput, RefusesAStreamThatNoDeviceCanPlay) {
    const auto stream = device->open_stream(
        200, 48000, [](std::span<float>, const BlockTimes&) {}, [](std::string_view) {});
    ASSERT_FALSE(stream);
    EXPECT_FALSE(stream.error().text.empty());
}

TEST(SdlOutputDevice, IsNullWithoutASoundSystem) {
    SDL_setenv("SDL_AUDIODRIVER", "no such system", 1);
    EXPECT_EQ(default_output_device(), nullptr);
}

}  // namespace
}  // namespace qv_sound
