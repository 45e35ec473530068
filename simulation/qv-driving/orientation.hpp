#pragma once

#include "qv-math/math.hpp"

// Orientations from what the game's files give.
namespace qv_driving {

// Of a rotation matrix.
qv_math::Quat quat_from_m3(const qv_math::M3& rotation);

// Turns the z axis onto `forward`, and the y axis as near to `up` as that allows. Neither needs unit length.
qv_math::Quat frame_from_forward_up(const qv_math::V3& forward, const qv_math::V3& up);

}  // namespace qv_driving
