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

namespace qv_vehicle::motion {

// The velocity after a push of `amount` along `direction`, of which `scale` counts.
constexpr V3 apply_force(const V3& velocity, const V3& direction, float amount, float scale) {
    return velocity + scale * (amount * direction);
}

}  // namespace qv_vehicle::motion
