/*
 * Computes loops and single sounds from sines, seeded noise and fading curves. Each function fills
 * a run of samples and hands it to a clip, with a loop where the sound repeats. Noise and low pass
 * carry their state from one sample to the next, so samples must be made in rising order.
 */
#include "qv-audio/synth.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "qv-base/numbers.hpp"

namespace qv_audio::synth {

namespace {

constexpr double whole_turn = 2 * std::numbers::pi;
constexpr std::size_t loop_crossfade = 4000;  // frames

// `sound` tells what is heard at a time in seconds, for one sample after the other.
template <typename Sound>
std::vector<float> samples_of(std::uint32_t rate, float seconds, Sound sound) {
    std::vector<float> samples(qv_base::to_int<std::uint32_t>(static_cast<float>(rate) * seconds));
    // Time comes from the index and not from a running sum, so rounding errors do not add up.
    for (std::size_t i = 0; i < samples.size(); ++i)
        samples[i] = static_cast<float>(sound(static_cast<double>(i) / rate));
    return samples;
}

}  // namespace

// 24 waves on top of each other, that swell and fade 30 times a second.
Clip engine_loop(std::uint32_t rate) {
    constexpr int harmonics = 24;
    std::array<double, harmonics> phases, weights;
    Noise noise(20973);
    for (int k = 0; k < harmonics; ++k) {
        // Moves the noise from -1 to 1 onto one whole turn. Scattered phases keep the peaks of the
        // waves from falling together.
        phases[k] = (noise.next() + 1) * 0.5f * static_cast<float>(whole_turn);
        weights[k] = std::pow(k + 1, -0.85);
    }
    auto samples = samples_of(rate, 1, [&](double t) {
        double sum = 0;
        // Whole multiples of 60 Hz, and the swell of 30 Hz, all fit into the one second, so the
        // end meets the start.
        for (int k = 0; k < harmonics; ++k) sum += std::sin(whole_turn * 60 * (k + 1) * t + phases[k]) * weights[k];
        return (1 + 0.25 * std::sin(whole_turn * 30 * t)) * sum * 0.22;
    });
    // Must be taken before the samples are moved away. The 1 keeps the index of an empty sound
    // from wrapping below 0.
    const std::size_t last = std::max<std::size_t>(samples.size(), 1) - 1;
    return {std::move(samples), 1, rate, Clip::Loop{0, last}};
}

Clip noise_loop(std::uint32_t rate, float seconds, float cutoff_hz, std::uint32_t seed) {
    const float open = std::min(1.0f, cutoff_hz * static_cast<float>(whole_turn) / static_cast<float>(rate));
    // The duller the hiss, the weaker it is, so it is raised more: by 0.85 with the filter fully
    // open, by about 6 from 0.01 downwards.
    const float loudness = 0.6f * std::sqrt(1 / std::max(open, 0.01f) + 1);
    Noise noise(seed);
    float low_pass = 0;
    std::vector<float> samples(qv_base::to_int<std::uint32_t>(static_cast<float>(rate) * seconds) + loop_crossfade);
    for (float& sample : samples) {
        low_pass += (noise.next() - low_pass) * open;
        sample = low_pass * loudness;
    }
    return Clip(std::move(samples), 1, rate).crossfade_looped(loop_crossfade);
}

// A tone that wavers six times a second, in a hiss. Both last a whole number of waves.
Clip skid_loop(std::uint32_t rate) {
    const Clip hiss = noise_loop(rate, 1.5f, 3000, 12648430);
    std::vector<float> samples = *hiss.samples;
    for (std::size_t i = 0; i < samples.size(); ++i) {
        const double t = static_cast<double>(i) / rate;
        // The added phase swings the pitch by 3.67 * 6, about 22 Hz, to each side of 1100.
        const double tone = std::sin(whole_turn * 1100 * t + 3.67 * (1 - std::cos(whole_turn * 6 * t)));
        samples[i] = static_cast<float>(tone * 0.12) + samples[i] * 0.5f;
    }
    return {std::move(samples), 1, rate, hiss.loop};
}

Clip beep(std::uint32_t rate, float frequency, float seconds) {
    constexpr double attack = 0.005;  // s
    return {samples_of(rate, seconds,
                       [&](double t) {
                           // The rise over 5 ms avoids a click at the start; at the end, exp(-4)
                           // leaves about 2 % of the level.
                           return std::exp(-4 * t / seconds) * std::min(t / attack, 1.0) *
                                  std::sin(whole_turn * frequency * t) * 0.5;
                       }),
            1, rate};
}

Clip thump(std::uint32_t rate, float weight, std::uint32_t seed) {
    Noise noise(seed);
    // From weight 0 to 1 the decay falls from 22 to 8 and the pitch from 140 to 60 Hz, while the
    // length grows from 0.18 to 0.68 s.
    const float decay = 22 - 14 * weight, frequency = 140 - 80 * weight;
    return {samples_of(rate, 0.5f * weight + 0.18f,
                       [&](double t) {
                           const double level = std::exp(-decay * t);
                           return std::sin(whole_turn * frequency * t) * level * 0.7 +
                                  noise.next() * level * 0.4 * (1 - 0.5 * weight);
                       }),
            1, rate};
}

// Noise that gets duller as it fades.
Clip blast(std::uint32_t rate, float seconds, std::uint32_t seed) {
    Noise noise(seed);
    double low_pass = 0;
    std::vector<float> samples = samples_of(rate, seconds, [&](double t) {
        // The filter opens at 0.52 and closes towards 0.02.
        low_pass += (noise.next() - low_pass) * (0.5 * std::exp(-6 * t) + 0.02);
        return std::exp(-3 * t / seconds) * low_pass;
    });
    // Starts above 0 so that silence does not lead to a division by 0 when the peak is brought to
    // 0.7.
    float peak = 1e-6f;
    for (const float sample : samples) peak = std::max(peak, std::abs(sample));
    for (float& sample : samples) sample *= 0.7f / peak;
    return {std::move(samples), 1, rate};
}

}  // namespace qv_audio::synth
