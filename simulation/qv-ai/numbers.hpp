#pragma once

#include "qv-math/math.hpp"

// The arithmetic that all drivers share.
namespace qv_ai {

// Drivers count a mile as 1609 m.
inline constexpr float mph_per_metre_per_second = 2.2374146f;
inline constexpr float metres_per_second_per_mph = 0.44694445f;

using qv_math::mix;

// A direction or a way as it is seen from above.
constexpr qv_math::V3 level(const qv_math::V3& v) {
    return {v.x, 0, v.z};
}

// What is too short to have a direction stays as it is.
inline qv_math::V3 unit(const qv_math::V3& v) {
    return direction_or(v, v);
}

}  // namespace qv_ai
