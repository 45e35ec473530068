#include "qv-vehicle/in_air.hpp"

#include "qv-vehicle/units.hpp"
#include "qv-vehicle/x87.hpp"

namespace qv_vehicle::in_air {

std::optional<V3> stabilise(const Aid& aid, float air_time, const RigidBodyView& body) {
    const V3 spin = body.angular_velocity();
    if (!aid.enabled || air_time < aid.min_air_time || length(spin) >= aid.max_angular_speed) return std::nullopt;

    // The angle (radians) still to be turned about an axis, beyond what the present spin will do.
    const auto left_to_turn = [&](float opposite, float adjacent, const V3& axis) {
        using x87::X80;
        return X80::sub(X80::atan2({opposite}, {adjacent}), {dot(spin, axis) * aid.look_ahead}).to_f32();
    };

    const Axes axes = body.rotation_columns();
    const float pitch = left_to_turn(axes.z.y, axes.y.y, axes.x) + aid.nose_down * radians_per_degree;
    const float roll = left_to_turn(-axes.x.y, axes.y.y, axes.z);
    V3 corrected = spin + axes.x * (aid.pitch_gain * pitch) + axes.z * (aid.roll_gain * roll);

    const V3 velocity = body.linear_velocity();
    const float speed = length(velocity);
    if (speed > 1) {
        // A car that falls straight down, as when it is put back on the road, flies nowhere: it keeps its direction.
        const bool travels = length(velocity - axes.y * dot(velocity, axes.y)) > 1;
        const V3 travel = travels ? velocity * (1 / speed) : axes.z;
        const float yaw = left_to_turn(dot(axes.x, travel), dot(axes.z, travel), axes.y);
        corrected += axes.y * (aid.yaw_gain * yaw);
    }
    return corrected;
}

}  // namespace qv_vehicle::in_air
