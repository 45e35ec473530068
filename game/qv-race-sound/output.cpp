/*
 * Plays the mixer's sound on an output device and keeps figures on how well that goes.
 * OutputBackend opens the device and hands a Callback to its stream; for each block the Callback
 * renders stereo under the mixer's lock, spreads it over the device's channels and adds to the
 * shared OutputStats. The reports read the same atomic counters from outside, while sound may
 * still be playing. open has to come before start, since the stream is set up from the
 * configuration found there.
 */
#include "qv-race-sound/output.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cstdio>
#include <optional>
#include <utility>

#include "qv-base/numbers.hpp"

namespace qv_race_sound {

namespace {

using Clock = std::chrono::steady_clock;

// A negative time becomes 0; cast directly, it would turn into a huge unsigned number.
std::uint64_t nanoseconds(Clock::duration time) {
    const auto count = std::chrono::duration_cast<std::chrono::nanoseconds>(time).count();
    return static_cast<std::uint64_t>(std::max<std::int64_t>(count, 0));
}

// Each value has one writer at a time.
template <typename T>
void raise(std::atomic<T>& greatest, T value) {
    // Comparing and storing are two separate steps, so with a second writer a greater value could
    // be overwritten by a smaller one.
    if (value > greatest) greatest = value;
}

// What runs on the sound card's thread.
class Callback {
public:
    // Shares ownership of the mixer and the figures, so they live at least as long as the stream's
    // callback. The capture may be null. The configuration needs two channels or more.
    Callback(std::shared_ptr<qv_audio::SharedMixer> mixer, std::shared_ptr<OutputStats> stats,
             std::shared_ptr<Capture> capture, const qv_sound::OutputConfig& config)
        : mixer_(std::move(mixer)),
          stats_(std::move(stats)),
          capture_(std::move(capture)),
          channels_(config.channels),
          sample_rate_(config.sample_rate) {
        constexpr std::size_t usual_frames = 8192;  // no device asks for more at once
        // Room for both sides is taken up front, so that resizing in the callback need not
        // allocate. A larger block would still work, at the price of an allocation on the sound
        // thread.
        stereo_.reserve(2 * usual_frames);
    }

    void operator()(std::span<float> block, const qv_sound::BlockTimes& times) {
        const Clock::time_point begin = Clock::now();
        const std::size_t frames = block.size() / channels_;
        // In nanoseconds, to compare with the measured times: 480 frames at 48000 Hz last 10 ms,
        // or 10,000,000.
        const double duration = static_cast<double>(frames) / sample_rate_ * 1e9;
        note_times(begin, frames, duration, times);

        stereo_.resize(2 * frames);
        render();
        // Only the first two channels of a frame are written below, so the others must be silenced
        // first. With six channels, frame 1 goes to block[6] and block[7], and 8 to 11 stay at
        // zero.
        std::ranges::fill(block, 0.0f);
        for (std::size_t i = 0; i < frames; ++i) {
            block[i * channels_] = stereo_[2 * i];
            block[i * channels_ + 1] = stereo_[2 * i + 1];
        }

        // Includes the wait for the mixer's lock, but not the capture below.
        const std::uint64_t mix = nanoseconds(Clock::now() - begin);
        if (capture_) {
            // Does not wait for whoever holds the capture, as that could delay the sound. A block
            // that comes while it is locked is absent from the capture.
            if (const std::unique_lock lock(capture_->mutex, std::try_to_lock); lock)
                capture_->add(stereo_, static_cast<std::uint32_t>(mix / 1000));
        }
        ++stats_->callbacks;
        stats_->frames += frames;
        stats_->mix_time += mix;
        raise(stats_->longest_mix, mix);
        // Mixing that takes longer than the block plays cannot keep up.
        if (static_cast<double>(mix) > duration) ++stats_->deadline_misses;
    }

private:
    void note_times(Clock::time_point begin, std::size_t frames, double duration, const qv_sound::BlockTimes& times) {
        // The gap runs from the start of one call to the start of the next, so the first call has
        // none. With blocks of 10 ms, a gap above 20 ms counts as late.
        if (previous_) {
            const std::uint64_t gap = nanoseconds(begin - *previous_);
            raise(stats_->longest_gap, gap);
            if (static_cast<double>(gap) > 2 * duration) ++stats_->late_callbacks;
        }
        previous_ = begin;
        // Stamps in the wrong order are left out. Those that are used get their own count, by
        // which the mean latency is divided.
        if (times.playback >= times.callback) {
            const std::uint64_t latency = nanoseconds(times.playback - times.callback);
            stats_->latency += latency;
            raise(stats_->longest_latency, latency);
            ++stats_->latency_stamps;
        }
        const auto size = static_cast<std::uint32_t>(frames);
        stats_->smallest_block = std::min(stats_->smallest_block.load(), size);
        raise(stats_->largest_block, size);
    }

    void render() {
        // Held until the levels and the limiter's figures are taken too, so that they belong to
        // the block just rendered. Whoever holds this mutex for long elsewhere holds up the sound.
        const std::scoped_lock lock(mixer_->mutex);
        qv_audio::Mixer& mixer = mixer_->mixer;
        mixer.render(stereo_);

        // Taking the levels also resets them, so the next block does not add the same clipped
        // samples again. The limiter's figures are handled likewise.
        const auto levels = std::exchange(mixer.levels, {});
        stats_->clipped += levels.clipped;
        raise(stats_->peak, levels.peak);
        if (!mixer.limiter()) return;
        const auto limited = std::exchange(mixer.limiter()->stats, {});
        // The counters are whole numbers, so decibels are kept in thousandths: 1.25 dB is stored
        // as 1250. limiter_report divides by 1000 again.
        const auto thousandths = [](double level) { return qv_base::to_int<std::uint64_t>(level * 1000); };
        stats_->limited_frames += limited.frames;
        stats_->reduced_frames += limited.reduced_frames;
        stats_->reduction += thousandths(limited.reduction_sum);
        raise(stats_->largest_reduction, thousandths(limited.largest_reduction));
    }

    std::shared_ptr<qv_audio::SharedMixer> mixer_;
    std::shared_ptr<OutputStats> stats_;
    std::shared_ptr<Capture> capture_;
    std::size_t channels_;
    std::uint32_t sample_rate_;
    std::vector<float> stereo_;
    std::optional<Clock::time_point> previous_;
};

}  // namespace

std::expected<OutputBackend, std::string> OutputBackend::open(std::unique_ptr<qv_sound::OutputDevice> device) {
    if (!device) return std::unexpected("no output device");
    OutputBackend output(std::move(device));
    auto config = output.device_->default_config();
    if (!config) return std::unexpected(config.error().text);
    // The callback is given floats, so another sample format is refused here instead of being
    // converted.
    if (config->sample_format != "f32")
        return std::unexpected(fmt::format("output format {} is not f32", config->sample_format));
    // The callback writes two samples for each frame, so a single channel must be raised to two or
    // it would write past the end of the block. Six channels stay six.
    output.config_ = std::move(*config);
    // For a single speaker the system mixes both sides together.
    output.config_.channels = std::max<std::uint16_t>(output.config_.channels, 2);
    return output;
}

std::expected<void, std::string> OutputBackend::start(std::shared_ptr<qv_audio::SharedMixer> mixer,
                                                      std::shared_ptr<Capture> capture) {
    // Holds its own share of the figures, so it does not depend on this object staying in place.
    const auto on_error = [stats = stats_](std::string_view text) {
        ++stats->stream_errors;
        fmt::print(stderr, "audio: {}\n", text);
    };
    start_ = Clock::now();
    auto stream = device_->open_stream(config_.channels, config_.sample_rate,
                                       Callback(std::move(mixer), stats_, std::move(capture), config_), on_error);
    if (!stream) return std::unexpected(stream.error().text);
    // The stream is kept only once it plays. If that fails it is dropped on return, and stream_
    // stays as it was.
    if (const auto playing = (*stream)->play(); !playing) return std::unexpected(playing.error().text);
    stream_ = std::move(*stream);
    return {};
}

// Counters are read one after another, so while sound is playing the figures may stem from
// slightly different moments. The ratio of frames to elapsed time is near 1 when the device keeps
// pace: 480000 frames in 10 s at 48000 Hz give 1.000.
std::vector<std::string> OutputBackend::report() const {
    const OutputStats& stats = *stats_;
    const double seconds = std::chrono::duration<double>(Clock::now() - start_).count();
    const auto callbacks = static_cast<double>(stats.callbacks), frames = static_cast<double>(stats.frames);
    // A count of zero is taken as one, so a mean without samples comes out as 0 and not as a
    // division by zero.
    const auto per = [](const OutputStats::Count& sum, const OutputStats::Count& count) {
        return static_cast<double>(sum) / static_cast<double>(std::max<std::uint64_t>(count, 1));
    };
    const auto scaled = [](const OutputStats::Count& value, double unit) { return static_cast<double>(value) / unit; };
    constexpr double us = 1e3, ms = 1e6;

    return {
        fmt::format("audio: {} callbacks, {} frames in {:.2f} s ({:.1f} callbacks/s; frames / (elapsed x rate) = "
                    "{:.3f})",
                    stats.callbacks.load(), stats.frames.load(), seconds, callbacks / seconds,
                    frames / (seconds * config_.sample_rate)),
        fmt::format("audio: mix time per callback mean {:.1f} us, max {:.1f} us; deadline misses {}; longest gap "
                    "between callbacks {:.1f} ms; stream errors {}",
                    per(stats.mix_time, stats.callbacks) / us, scaled(stats.longest_mix, us),
                    stats.deadline_misses.load(), scaled(stats.longest_gap, ms), stats.stream_errors.load()),
        fmt::format("audio: peak before the final clamp {:.3f}, samples cut by it {}; block {}..{} frames; late "
                    "callbacks (gap over twice the block) {}; driver latency mean {:.1f} ms, max {:.1f} ms ({} stamps)",
                    stats.peak.load(), stats.clipped.load(), stats.smallest_block.load(), stats.largest_block.load(),
                    stats.late_callbacks.load(), per(stats.latency, stats.latency_stamps) / ms,
                    scaled(stats.longest_latency, ms), stats.latency_stamps.load())};
}

std::optional<std::string> OutputBackend::limiter_report() const {
    const OutputStats& stats = *stats_;
    // No frames means that no limiter has run, so there is nothing to report, and the mean below
    // never divides by zero.
    if (stats.limited_frames == 0) return std::nullopt;
    constexpr double db = 1000;
    // The mean is taken over all frames that went through the limiter, not just the reduced ones:
    // a stored sum of 96000 over 480 frames is 96 dB / 480 = 0.2 dB.
    const auto frames = static_cast<double>(stats.limited_frames);
    return fmt::format("audio: limiter {} frames, {} reduced; gain reduction max {:.2f} dB, mean {:.3f} dB",
                       stats.limited_frames.load(), stats.reduced_frames.load(),
                       static_cast<double>(stats.largest_reduction) / db,
                       static_cast<double>(stats.reduction) / db / frames);
}

}  // namespace qv_race_sound
