/*
 * Two stateless helpers: one caps how fast a body turns about an axis, the other tests the ground
 * under the four wheels.
 */
#include "qv-vehicle/kinematics.hpp"

#include <algorithm>

namespace qv_vehicle {

std::optional<V3> kinematics::limit_roll_rate(const V3& axis, const V3& angular_velocity) {
    const float rate = dot(axis, angular_velocity);
    const float limited = std::clamp(rate, -1.0f, 1.0f);
    if (rate == limited) return {};
    // Only the excess along the axis goes, which needs a unit axis: at 2.5 rad/s, 1.5 are taken
    // off.
    return angular_velocity - axis * (rate - limited);
}

bool kinematics::wheels_usable(const SuspensionState& suspension, const std::array<float, 4>& grip) {
    constexpr float least_grip = 0.2f;
    for (int i = 0; i < 4; ++i) {
        const SuspendedWheel& wheel = suspension.wheels[i];
        // Low grip counts only under a grounded wheel.
        if (wheel.surface == suspension::not_driveable || (wheel.grounded && grip[i] < least_grip)) return false;
    }
    return true;
}

}  // namespace qv_vehicle
