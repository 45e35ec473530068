#pragma once

#include <algorithm>

#include "qv-math/curve.hpp"

namespace qv_vehicle::truck {

// Trucks have one curve for both directions.
inline float eval_abs(const qv_math::Curve& curve, float x) {
    return curve.eval(std::max(-x, x));
}

}  // namespace qv_vehicle::truck
