/*
 * Works out for one pixel what fs_log_lum, fs_bright and fs_tonemap compute in WGSL, so a formula
 * changed here must change there too. Colours come in already sampled, and alpha is left out.
 */
#include <algorithm>
#include <cmath>

#include "qv-base/fatal.hpp"
#include "qv-render/curves.hpp"
#include "qv-render/post.hpp"

namespace qv_render::post::reference {
namespace {

constexpr float log_bias = 9.21034f;  // makes the darkest value 0

float luma(const Rgb& c) {
    return c[0] * 0.2125f + c[1] * 0.7154f + c[2] * 0.0721f;
}

Rgb scaled(const Rgb& c, float factor) {
    return {c[0] * factor, c[1] * factor, c[2] * factor};
}

float exposure_of(const Exposure& exposure, float adaptation) {
    return exposure.blend * (exposure.key * adaptation - 1) + 1;
}

float tone_scale(const Tone& settings, float luminance) {
    // With white 16, a luminance of 4 is scaled by 1.25 / 5 = 0.25 and lands on 1.
    if (!settings.filmic) return (1 + luminance / settings.white) / (1 + luminance);
    if (luminance <= 0) return 0;
    return curves::tone_curve(1, settings.filmic_scale, luminance, settings.white, settings.filmic_denominator);
}

}  // namespace

float log_luminance(const Rgb& colour, float minimum, float maximum) {
    // std::clamp is undefined when its bounds are swapped.
    if (minimum > maximum) qv_base::fatal("luminance range the wrong way round");
    return std::log(std::clamp(luma(colour), minimum, maximum) + 0.0001f) + log_bias;
}

Rgb bright(const Bright& settings, const Rgb& colour, float adaptation) {
    const auto exposed = scaled(colour, exposure_of(settings.exposure, adaptation));
    // The floor keeps the division below away from zero for black pixels.
    const float luminance = std::max(luma(exposed), 0.0001f);
    const float above = luminance - settings.threshold;
    if (above < 0) return {};
    // Luminance 2 with threshold 0.5 keeps 1.5 / 2 = 0.75 of the colour, so the hue stays.
    const auto bloom = scaled(exposed, above / luminance);
    return {bloom[0] * settings.tint[0], bloom[1] * settings.tint[1], bloom[2] * settings.tint[2]};
}

Rgb tonemap(const Tone& settings, const Rgb& colour, float adaptation, const Rgb& bloom) {
    auto mapped = scaled(colour, exposure_of(settings.exposure, adaptation));
    mapped = scaled(mapped, tone_scale(settings, luma(mapped)));
    for (std::size_t i = 0; i < 3; ++i) {
        if (settings.bloom_power) {
            const float glow = std::pow(bloom[i], *settings.bloom_power);
            // Glow covers the colour before it adds to it: 0.5 with glow 0.4 gives 0.5 * 0.6 + 0.4
            // = 0.7. Only the covering share is clamped, so strong glow may exceed 1.
            mapped[i] = mapped[i] * (1 - std::clamp(glow, 0.0f, 1.0f)) + glow;
        }
        if (settings.gamma) mapped[i] = curves::encode_srgb(mapped[i]);
    }
    return mapped;
}

}  // namespace qv_render::post::reference
