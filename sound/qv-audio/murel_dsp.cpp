/*
 * Shapes the engine's sound in place, through two filters and then a saturator. `configure` sets
 * them for a block before `process` runs it, and the filters' history carries on from block to
 * block. Each effect works in short chunks and blends its result with its input, gliding to new
 * gains. The speaker gains stand apart, and move once per call of `step`.
 */
#include "qv-audio/murel_dsp.hpp"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace qv_audio {

namespace {

// Also the length of a glide between gains, as `apply` finishes it within one chunk.
constexpr std::size_t chunk_size = 64;

// Calls `work` with one chunk after the other.
template <typename Work>
void in_chunks(std::span<float> samples, Work work) {
    while (!samples.empty()) {
        const auto chunk = samples.first(std::min(samples.size(), chunk_size));
        work(chunk);
        samples = samples.subspan(chunk.size());
    }
}

template <typename Effect>
void apply(WetDryMix& mix, std::span<float> chunk, Effect effect) {
    const float dry_step = (mix.dry - mix.dry_now) / static_cast<float>(chunk.size());
    const float wet_step = (mix.wet - mix.wet_now) / static_cast<float>(chunk.size());
    for (float& sample : chunk) {
        sample = sample * mix.dry_now + effect(sample) * mix.wet_now;
        mix.dry_now += dry_step;
        mix.wet_now += wet_step;
    }
    // Set exactly, so that rounding in the added steps does not build up. In the chunks that
    // follow, the steps are 0.
    mix.dry_now = mix.dry;
    mix.wet_now = mix.wet;
}

// The angle by which a wave of this frequency turns in one sample, and how wide the filter is there.
struct Turn {
    double cosine, width;

    Turn(double hz, double q, unsigned sample_rate) {
        constexpr double narrowest_q = 0.01;  // for settings without one; a Q of 0 has no filter
        // A negative frequency counts as 0. 12000 Hz at a rate of 48000 is a quarter turn: the
        // cosine is 0, and the width is 0.5 for a Q of 1.
        const double angle = std::max(hz, 0.0) * 2 * std::numbers::pi / sample_rate;
        cosine = std::cos(angle);
        width = std::sin(angle) / (2 * (q > 0 ? q : narrowest_q));
    }
};

}  // namespace

void Biquad::set_low_pass(double hz, double q, unsigned sample_rate) {
    const Turn turn(hz, q, sample_rate);
    // Dividing by `a0` here spares `process` from doing it for each sample. For that quarter turn,
    // `a0` is 1.5, `b1` 0.667, and `b0`, `b2` and `a2` are 0.333, so a constant input comes out
    // unchanged.
    const double a0 = 1 + turn.width;
    b1 = static_cast<float>((1 - turn.cosine) / a0);
    b0 = b2 = static_cast<float>((1 - turn.cosine) / 2 / a0);
    a1 = static_cast<float>(-2 * turn.cosine / a0);
    a2 = static_cast<float>((1 - turn.width) / a0);
}

void Biquad::set_band_pass(double hz, double q, unsigned sample_rate) {
    const Turn turn(hz, q, sample_rate);
    const double a0 = 1 + turn.width;
    b0 = static_cast<float>(turn.width / a0);
    b1 = 0;
    // The three input factors add up to 0, which removes a constant input.
    b2 = -b0;
    a1 = static_cast<float>(-2 * turn.cosine / a0);
    a2 = static_cast<float>((1 - turn.width) / a0);
}

void Biquad::process(std::span<float> samples) {
    in_chunks(samples, [&](std::span<float> chunk) {
        apply(mix, chunk, [&](float x) {
            float y = b0 * x + b1 * x1 + b2 * x2 - a1 * y1 - a2 * y2;
            // Once in the history, such a value would silence the filter for good.
            if (!std::isfinite(y)) x = x1 = y = y1 = 0;
            // The older value has to move before the newer one overwrites it. After a reset above,
            // all four end up as 0.
            x2 = x1;
            x1 = x;
            y2 = y1;
            y1 = y;
            return y;
        });
        y1 = static_cast<float>(y1 + 1e-26);  // keeps what fades away from becoming denormal, which is slow
    });
}

void Saturator::process(std::span<float> samples) {
    // Goes from 1 without drive to 0.001 at full drive, and so never reaches 0, where silence
    // would divide 0 by 0.
    const float knee = (1 - drive) * 0.999f + 0.001f;
    in_chunks(samples, [&](std::span<float> chunk) {
        apply(mix, chunk, [&](float x) {
            const float size = std::abs(x);
            // An input of 1 gives 1 at any drive, while 0.5 gives 0.667 at no drive and 0.999 at
            // full drive. `limit` cuts off what louder input would give.
            return std::copysign(std::min(size / (knee + size) * (knee + 1), limit), x);
        });
    });
}

void EngineDsp::configure(const DspParameters& parameters, int longest_grain, int block, unsigned sample_rate) {
    // `block` must be above 0. A block half as long as the longest grain doubles the frequencies,
    // so 500 Hz becomes 1000 Hz.
    const double pitch = static_cast<double>(longest_grain) / block;
    // Keeps both filters below half the sample rate: 23970 Hz at 48000.
    const double highest = static_cast<double>(sample_rate / 2) - 30;  // Hz
    // Only the dry gains and the drive are held between 0 and 1; the wet gains go through as they
    // are.
    const auto share = [](float value) { return std::clamp(value, 0.0f, 1.0f); };

    low_pass.set_low_pass(std::min(parameters.low_pass_hz * pitch, highest), parameters.low_pass_q, sample_rate);
    low_pass.mix.wet = parameters.low_pass_wet;
    low_pass.mix.dry = share(parameters.low_pass_dry);
    band_pass.set_band_pass(std::min(parameters.band_pass_hz * pitch, highest), parameters.band_pass_q, sample_rate);
    band_pass.mix.wet = parameters.band_pass_wet;
    band_pass.mix.dry = share(parameters.band_pass_dry);
    saturator.mix.wet = parameters.saturation_wet;
    saturator.mix.dry = share(parameters.saturation_dry);
    saturator.drive = share(parameters.saturation_drive);
}

void EngineDsp::process(std::span<float> samples) {
    low_pass.process(samples);
    band_pass.process(samples);
    saturator.process(samples);
}

void Speakers::set_camera(bool near_camera) {
    const float front = near_camera ? 0.4466836f : 0.6309574f;
    const float back = near_camera ? 0.5623413f : 0.001f;
    // Only the targets change here; `step` moves the gains towards them.
    targets_ = {front, front, 1, 1, back, back};
}

const std::array<float, 6>& Speakers::step() {
    constexpr float greatest_change = 0.05f;
    for (std::size_t i = 0; i < gains_.size(); ++i) {
        const float change = targets_[i] - gains_[i];
        // The first call jumps to the targets. Later, going from 0.631 to 0.447 takes four calls.
        gains_[i] = first_ ? targets_[i] : gains_[i] + std::clamp(change, -greatest_change, greatest_change);
    }
    first_ = false;
    return gains_;
}

}  // namespace qv_audio
