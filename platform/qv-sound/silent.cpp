/*
 * Plays the part of a sound device by asking for blocks at the pace of real playback and dropping
 * the samples. open_stream() checks the format and makes a stream; its play() starts a thread that
 * calls the data callback until the stream is destroyed.
 */
#include "qv-sound/silent.hpp"

#include <thread>
#include <utility>
#include <vector>

namespace qv_sound {

namespace {

using Clock = std::chrono::steady_clock;

class SilentStream final : public OutputStream {
public:
    SilentStream(std::uint16_t channels, std::uint32_t sample_rate, DataCallback on_data)
        : channels_(channels), sample_rate_(sample_rate), on_data_(std::move(on_data)) {}

    std::expected<void, Error> play() override {
        // A second play() leaves the running thread alone; assigning a new one would stop it and
        // start the clock again.
        if (!thread_.joinable()) thread_ = std::jthread([this](std::stop_token stop) { run(stop); });
        return {};
    }

private:
    // One block ahead of what would be heard, as a real device asks.
    void run(const std::stop_token& stop) {
        // Just over 10 ms: 481 frames at 48000 Hz. The added frame keeps the block from being
        // empty at rates below 100 Hz.
        const std::uint32_t block_frames = sample_rate_ / 100 + 1;
        std::vector<float> block(std::size_t{block_frames} * channels_);
        const Clock::time_point start = Clock::now();
        for (std::uint64_t frames = 0; !stop.stop_requested(); frames += block_frames) {
            // Waiting for a time counted from the start, not for one block's length, keeps delays
            // from adding up; after a slow callback the next blocks follow at once.
            std::this_thread::sleep_until(start + time_of(frames));
            on_data_(block, {.callback = Clock::now(), .playback = start + time_of(frames + block_frames)});
        }
    }

    Clock::duration time_of(std::uint64_t frames) const {
        return std::chrono::duration_cast<Clock::duration>(
            std::chrono::duration<double>(double(frames) / sample_rate_));
    }

    std::uint16_t channels_;
    std::uint32_t sample_rate_;
    DataCallback on_data_;
    std::jthread thread_;  // last, so that it ends before what it uses
};

}  // namespace

SilentOutputDevice::SilentOutputDevice(OutputConfig config) : config_(std::move(config)) {}

std::expected<OutputConfig, Error> SilentOutputDevice::default_config() const {
    return config_;
}

std::expected<std::unique_ptr<OutputStream>, Error> SilentOutputDevice::open_stream(std::uint16_t channels,
                                                                                    std::uint32_t sample_rate,
                                                                                    DataCallback on_data,
                                                                                    ErrorCallback) {
    // time_of() divides by the rate, so zero must not get through.
    if (channels == 0 || sample_rate == 0) return std::unexpected(Error{"a stream needs a channel and a sample rate"});
    return std::make_unique<SilentStream>(channels, sample_rate, std::move(on_data));
}

}  // namespace qv_sound
