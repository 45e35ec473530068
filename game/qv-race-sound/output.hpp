#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <expected>
#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "qv-audio/mixer.hpp"
#include "qv-race-sound/capture.hpp"
#include "qv-sound/output.hpp"

namespace qv_race_sound {

// How the output fares. The sound card's thread writes it; anybody may read it at any time. Times are in ns.
struct OutputStats {
    using Count = std::atomic<std::uint64_t>;

    Count callbacks = 0, frames = 0;
    Count mix_time = 0, longest_mix = 0;
    Count deadline_misses = 0;  // blocks that took longer to make than to play
    Count longest_gap = 0;      // between two callbacks
    Count late_callbacks = 0;   // that came after twice a block's time
    Count latency = 0, longest_latency = 0, latency_stamps = 0;
    Count stream_errors = 0;
    Count clipped = 0;  // samples
    Count limited_frames = 0, reduced_frames = 0;
    Count reduction = 0, largest_reduction = 0;  // thousandths of a dB
    std::atomic<float> peak = 0;
    std::atomic<std::uint32_t> smallest_block = std::numeric_limits<std::uint32_t>::max(), largest_block = 0;  // frames
};

// Plays a mixer on a device.
class OutputBackend {
public:
    // Without a device, or with one that cannot play floats, the error says so.
    static std::expected<OutputBackend, std::string> open(std::unique_ptr<qv_sound::OutputDevice> device);

    const qv_sound::OutputConfig& config() const { return config_; }

    // From now on the mixer is rendered on the sound card's thread, until this ends. The capture may be null.
    std::expected<void, std::string> start(std::shared_ptr<qv_audio::SharedMixer> mixer,
                                           std::shared_ptr<Capture> capture);

    bool is_running() const { return stream_ != nullptr; }

    // For people: how the output did since it was started.
    std::vector<std::string> report() const;
    std::optional<std::string> limiter_report() const;  // nothing without a limiter

private:
    explicit OutputBackend(std::unique_ptr<qv_sound::OutputDevice> device) : device_(std::move(device)) {}

    std::unique_ptr<qv_sound::OutputDevice> device_;
    qv_sound::OutputConfig config_;
    std::shared_ptr<OutputStats> stats_ = std::make_shared<OutputStats>();
    std::chrono::steady_clock::time_point start_;
    std::unique_ptr<qv_sound::OutputStream> stream_;  // last: it uses what stands above
};

}  // namespace qv_race_sound
