#pragma once

#include "qv-math/math.hpp"

// The arithmetic that all drivers share.
namespace qv_ai {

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
