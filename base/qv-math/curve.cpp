/*
 * Looks up a tuning curve by linear interpolation between evenly spaced samples, whose spacing is
 * worked out once on construction.
 */
#include "qv-math/curve.hpp"

#include <cstddef>
#include <utility>

#include "qv-base/numbers.hpp"

namespace qv_math {

Curve::Curve(std::vector<float> curve_samples, float last_x, float scale)
    : samples(std::move(curve_samples)), x_max(last_x), y_scale(scale) {
    // Three samples over 10 have two gaps, so step is 5.
    step = x_max / static_cast<float>(static_cast<int>(samples.size()) - 1);
    inverse_step = 1.0f / step;
}

float Curve::eval(float x) const {
    if (samples.empty()) return 0;
    if (x <= 0) return samples.front() * y_scale;
    if (x >= x_max) return samples.back() * y_scale;

    const auto i = qv_base::to_int<std::size_t>(x * inverse_step);
    // Rounding can bring i to the last sample while x is below x_max, and samples[i + 1] would
    // then lie outside.
    if (i >= samples.size() - 1) return samples.back() * y_scale;
    const float along = x - static_cast<float>(i) * step;
    return (inverse_step * ((samples[i + 1] - samples[i]) * along) + samples[i]) * y_scale;
}

}  // namespace qv_math
