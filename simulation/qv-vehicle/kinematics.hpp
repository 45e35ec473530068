#pragma once

#include <array>
#include <optional>

#include "qv-vehicle/suspension.hpp"

namespace qv_vehicle::kinematics {

// The angular velocity with no more than 1 rad/s about `axis`; none when it is so already.
std::optional<V3> limit_roll_rate(const V3& axis, const V3& angular_velocity);

// Whether the ground lets the car drive: no wheel stands on ground that is not driveable or has next to no grip.
bool wheels_usable(const SuspensionState& suspension, const std::array<float, 4>& grip);

}  // namespace qv_vehicle::kinematics
