#pragma once

#include "qv-physics/math.hpp"

// Orientations from what the game's files give.
namespace qv_driving {

// Of a rotation matrix.
qv_physics::Quat quat_from_m3(const qv_physics::M3& rotation);

// Turns the z axis onto `forward`, and the y axis as near to `up` as that allows. Neither needs unit length.
qv_physics::Quat frame_from_forward_up(const qv_physics::V3& forward, const qv_physics::V3& up);

}  // namespace qv_driving
