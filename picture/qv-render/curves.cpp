/*
 * Computes blur weights, tone mapping and sRGB encoding as functions without state.
 */
#include "qv-render/curves.hpp"

#include <algorithm>
#include <cmath>

namespace qv_render {

std::vector<float> curves::gaussian_weights(float sigma, int first, int last) {
    std::vector<float> weights;
    for (int k = first; k <= last; ++k) {
        const auto distance = static_cast<float>(k);
        // Sigma 0 needs its own case, as the middle would be 0 / 0.
        weights.push_back(sigma == 0 ? 1 : std::exp(-(distance * distance) / ((sigma + sigma) * sigma)));
    }
    return weights;
}

float curves::tone_curve(float x, float scale, float luminance, float power, float shoulder) {
    const float curve = std::pow(luminance, power);
    return x * scale * curve / (curve + shoulder) / luminance;
}

float curves::encode_srgb(float linear) {
    const float x = std::clamp(linear, 0.0f, 1.0f);
    // Near black the curve is a straight line; the pieces meet at about 0.04045.
    return x <= 0.0031308f ? 12.92f * x : 1.055f * std::pow(x, 1 / 2.4f) - 0.055f;
}

}  // namespace qv_render
