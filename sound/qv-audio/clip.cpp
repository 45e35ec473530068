/*
 * Makes a clip's end flow into its beginning by blending the two, so that it can be repeated
 * without a click.
 */
#include "qv-audio/clip.hpp"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace qv_audio {

Clip Clip::crossfade_looped(std::size_t length) const {
    const std::size_t whole = frames();
    if (whole == 0) return *this;
    // Of 1000 frames with a fade of 100, 900 are kept. Frames 900 to 999 fade out over frames 0 to
    // 99, so the jump from 899 back to 0 goes on with what followed 899.
    const std::size_t fade = std::min(whole / 2, length), kept = whole - fade;
    std::vector<float> looped(samples->begin(), samples->begin() + static_cast<std::ptrdiff_t>(kept * channels));
    for (std::size_t i = 0; i < fade; ++i) {
        // Equal power: noise keeps its loudness.
        const double angle = (static_cast<double>(i) + 0.5) / static_cast<double>(fade) * std::numbers::pi / 2;
        const auto out = static_cast<float>(std::cos(angle)), in = static_cast<float>(std::sin(angle));
        for (std::size_t channel = 0; channel < channels; ++channel) {
            float& value = looped[i * channels + channel];
            value = (*samples)[(kept + i) * channels + channel] * out + value * in;
        }
    }
    return {std::move(looped), channels, sample_rate, Loop{0, kept - 1}};
}

}  // namespace qv_audio
