/*
 * Mixes clips and mono sources into one stereo block. `play` puts a clip into a slot and returns a
 * handle, through which the voice is changed or stopped until it ends. `render` adds each voice at
 * its own speed and gains, then the sources, applies the master gain, measures the levels, and
 * limits the result. Nothing here locks, so calls from several threads need a mutex around them,
 * as `SharedMixer` has.
 */
#include "qv-audio/mixer.hpp"

#include <algorithm>
#include <cmath>

#include "qv-math/math.hpp"

namespace qv_audio {

namespace {

constexpr float master_gain = 0.8f;
constexpr float highest_pitch = 64;
constexpr float loudest = 1000;  // 60 dB: beyond it, sums may no longer be numbers, and the limiter would keep them

float limited(float value, float low, float high) {
    // `std::clamp` would let a NaN through, as every comparison with it is false. Infinities end
    // at the nearer bound.
    return std::isnan(value) ? 0 : std::clamp(value, low, high);
}

VoiceParams sound(const VoiceParams& params) {
    // An infinite gain becomes silence, not the loudest gain. A negative one is kept, and turns
    // the wave upside down.
    return {std::isfinite(params.gain) ? std::clamp(params.gain, -loudest, loudest) : 0, limited(params.pan, -1, 1),
            limited(params.pitch, 0, highest_pitch)};
}

}  // namespace

VoiceHandle Mixer::play(Clip clip, const VoiceParams& params, bool loops) {
    const std::size_t frames = clip.frames();
    if (frames == 0) return {};
    const std::size_t last = frames - 1;
    // The end of a loop is its last frame, not the one after it. Both ends are pulled into the
    // clip, so that `mix` stays within the samples: in a clip of 100 frames, a loop from 50 to 200
    // becomes 50 to 99.
    Clip::Loop loop = clip.loop.value_or(Clip::Loop{0, last});
    loop.end = std::min(loop.end, last);
    loop.start = std::min(loop.start, loop.end);

    // A stopped voice keeps its clip until it has faded out, so its slot is not taken before that.
    auto free = std::ranges::find_if(voices_, [](const Voice& voice) { return voice.clip.frames() == 0; });
    if (free == voices_.end()) free = voices_.insert(voices_.end(), Voice{});
    // Counting up makes handles to earlier voices of this slot stale. When the number wraps around
    // to 0, which means no voice, it becomes 1.
    const std::uint32_t number = std::max(free->number + 1, 1u);
    *free = {.clip = std::move(clip), .loop = loop, .params = sound(params), .number = number, .loops = loops};
    // A single sound starts at its full gains, which keeps its attack. A loop starts from gains of
    // 0 and glides up from there.
    if (!loops) free->gains = gains_for(*free);
    return {static_cast<std::uint32_t>(free - voices_.begin()), number};
}

Mixer::Voice* Mixer::find(VoiceHandle handle) {
    return is_playing(handle) ? &voices_[handle.slot] : nullptr;
}

bool Mixer::is_playing(VoiceHandle handle) const {
    if (handle.number == 0 || handle.slot >= voices_.size()) return false;
    const Voice& voice = voices_[handle.slot];
    return voice.number == handle.number && voice.clip.frames() > 0 && !voice.stopping;
}

void Mixer::set_params(VoiceHandle handle, const VoiceParams& params) {
    if (Voice* voice = find(handle)) voice->params = sound(params);
}

void Mixer::stop(VoiceHandle handle) {
    if (Voice* voice = find(handle)) voice->stopping = true;
}

// Equal power from side to side. A sound with two sides of its own is turned down on one of them instead.
Mixer::Gains Mixer::gains_for(const Voice& voice) {
    constexpr float quarter_pi = 0.7853982f, root_of_2 = 1.4142135f;
    // The pan becomes an angle from 0 to a quarter turn. In the middle, cosine and sine are both
    // 0.707; a clip with two channels gets 1.414 times that, so it plays at its own loudness
    // there.
    const float angle = (voice.params.pan + 1) * quarter_pi;
    const float gain = voice.params.gain * (voice.clip.channels > 1 ? root_of_2 : 1);
    return {qv_math::cosine(angle) * gain, qv_math::sine(angle) * gain};
}

void Mixer::render(std::span<float> stereo) {
    std::ranges::fill(stereo, 0.0f);
    const std::size_t frames = stereo.size() / 2;
    if (frames == 0) return;
    if (ramp_.size() != frames) {
        ramp_.resize(frames);
        // For 4 frames this is 0.25, 0.5, 0.75 and 1. The last frame has the new gains in full,
        // where the next block carries on.
        for (std::size_t i = 0; i < frames; ++i) ramp_[i] = static_cast<float>(i + 1) / static_cast<float>(frames);
    }

    for (Voice& voice : voices_)
        if (voice.clip.frames() > 0 && !mix(voice, stereo)) voice.clip = {};
    mix_sources(stereo);
    for (float& value : stereo) {
        value *= master_gain;
        const float level = std::abs(value);
        if (level > 1) ++levels.clipped;
        if (level > levels.peak) levels.peak = level;
    }
    if (limiter_) limiter_->process(stereo);
    for (float& value : stereo) value = std::clamp(value, -1.0f, 1.0f);
}

// Adds the voice to the block. False once it has ended.
bool Mixer::mix(Voice& voice, std::span<float> stereo) const {
    const Gains from = voice.gains, to = voice.stopping ? Gains{} : gains_for(voice);
    voice.gains = to;

    const float* const samples = voice.clip.samples->data();
    const std::size_t channels = voice.clip.channels, right = channels > 1 ? 1 : 0;
    const Clip::Loop loop = voice.loop;
    const bool loops = voice.loops;
    // A single sound stops before the loop tail: with 1000 frames and a tail of 10, `last` is 989.
    const std::size_t last = voice.clip.frames() - 1 - (loops ? 0 : voice.clip.loop_tail);
    const auto loop_end = static_cast<double>(loop.end + 1);
    // A clip at 22050 Hz in an output of 44100 Hz moves by 0.5 frames at a pitch of 1.
    const double step = double{voice.params.pitch} * voice.clip.sample_rate / sample_rate_;
    double position = voice.position;

    for (std::size_t frame = 0; frame < ramp_.size(); ++frame) {
        const auto i = static_cast<std::size_t>(position);
        // The last frame of a loop blends into its first, so that the seam is not heard.
        const std::size_t next = loops && i >= loop.end ? loop.start : std::min(i + 1, last);
        const auto share = static_cast<float>(position - static_cast<double>(i));
        const float* const a = samples + i * channels;
        const float* const b = samples + next * channels;
        const float way = ramp_[frame];
        stereo[2 * frame] += (a[0] * (1 - share) + b[0] * share) * (from.left + (to.left - from.left) * way);
        stereo[2 * frame + 1] +=
            (a[right] * (1 - share) + b[right] * share) * (from.right + (to.right - from.right) * way);

        position += step;
        if (loops) {
            if (position >= loop_end) {
                const auto start = static_cast<double>(loop.start);
                // The remainder copes with steps longer than the whole loop. With a loop from 100
                // to 199, position 250.5 becomes 150.5.
                position = start + std::fmod(position - start, loop_end - start);
            }
        } else if (position >= static_cast<double>(last)) {
            return false;
        }
    }
    voice.position = position;
    // A stopping voice has reached gains of 0 by now, so its slot can be freed without a click.
    return !voice.stopping;
}

void Mixer::mix_sources(std::span<float> stereo) {
    if (sources_.empty()) return;
    // Sources add to what is there, so the buffer has to start from silence.
    mono_.assign(stereo.size() / 2, 0);
    for (const Source& source : sources_) source(mono_);
    for (std::size_t i = 0; i < mono_.size(); ++i) {
        const float value = limited(mono_[i], -loudest, loudest);
        stereo[2 * i] += value;
        stereo[2 * i + 1] += value;
    }
}

}  // namespace qv_audio
