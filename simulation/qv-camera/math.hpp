#pragma once

#include <algorithm>
#include <cmath>

#include "qv-math/math.hpp"
#include "qv-math/units.hpp"

// What all cameras calculate with: angles in radians, metres and seconds. Tuning texts speak of degrees and miles per
// hour.
namespace qv_camera {

using qv_math::Quat;
using qv_math::radians_per_degree;
using qv_math::V3;
using qv_math::game_units::degrees_per_radian;
using qv_math::game_units::mph_per_mps;

inline constexpr float pi = 3.1415927f;
inline constexpr float two_pi = 6.2831855f;
inline constexpr V3 world_up = {0, 1, 0};

// An orientation as the images of the unit axes: at rest it looks along +z. `side` is +x there, which is the left side
// of the picture.
struct Basis {
    V3 side{1, 0, 0}, up{0, 1, 0}, forward{0, 0, 1};

    bool operator==(const Basis&) const = default;
    V3 to_world(const V3& v) const { return side * v.x + up * v.y + forward * v.z; }
    Basis to_world(const Basis& b) const { return {to_world(b.side), to_world(b.up), to_world(b.forward)}; }
    V3 to_local(const V3& v) const { return {dot(side, v), dot(up, v), dot(forward, v)}; }
    Basis to_local(const Basis& b) const { return {to_local(b.side), to_local(b.up), to_local(b.forward)}; }
};

// A place and an orientation: of a thing, or of the frame in which other poses are given.
struct Pose {
    V3 position;
    Basis basis;

    Pose to_world(const Pose& local) const {
        return {position + basis.to_world(local.position), basis.to_world(local.basis)};
    }
    Pose to_local(const Pose& world) const {
        return {basis.to_local(world.position - position), basis.to_local(world.basis)};
    }
};

namespace math {

// Worked out in double precision and rounded once, like qv_math's sine and cosine.
inline float tan_x(float angle) {
    return static_cast<float>(std::tan(static_cast<double>(angle)));
}
inline float asin_x(float sine) {
    return static_cast<float>(std::asin(static_cast<double>(std::clamp(sine, -1.0f, 1.0f))));
}
inline float acos_x(float cosine) {
    return static_cast<float>(std::acos(static_cast<double>(std::clamp(cosine, -1.0f, 1.0f))));
}
inline float atan2_x(float y, float x) {
    return static_cast<float>(std::atan2(static_cast<double>(y), static_cast<double>(x)));
}

// Into 0 to 1; what is no number counts as 0.
inline float unit(float x) {
    return x > 0 ? std::min(x, 1.0f) : 0.0f;
}
// At most `limit` away from 0.
inline float limited(float x, float limit) {
    return std::abs(x) > limit ? std::copysign(limit, x) : x;
}
// From `value` towards `target`, by at most `step`.
inline float towards(float value, float target, float step) {
    return std::abs(target - value) <= step ? target : value + std::copysign(step, target - value);
}

float wrapped(float angle);      // into 0 to two_pi; what is no angle becomes 0
float wrapped_once(float turn);  // the shorter way round, for a difference of two wrapped angles

// Turned about the unit vector `axis`, right-handed.
V3 turned(const V3& v, const V3& axis, float angle);
Basis turned(const Basis& basis, const V3& axis, float angle);

V3 normalised(const V3& v);  // a zero stays one

// The level view along a direction. Straight up or down it has no side: `side` and `up` are zero there.
Basis looking(const V3& direction);

Quat normalised(const Quat& q);  // a zero becomes the identity
Quat from_basis(const Basis& basis);
Basis basis_of(const Quat& q);  // does not normalise

using qv_math::slerp;

}  // namespace math
}  // namespace qv_camera
