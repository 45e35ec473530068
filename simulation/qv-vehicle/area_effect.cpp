#include "qv-vehicle/area_effect.hpp"

#include <algorithm>
#include <cmath>

namespace qv_vehicle {

void AreaEffect::update(const settings::AreaOfEffect& section, float steer, float throttle, bool touching,
                        DriftState& drift, CarBody& body, float dt) {
    active = false;

    // In a forced drift the driver steers how the car turns, as long as it turns slowly or he steers against it.
    if (drift_time > 0) {
        const float change = -dt * steer * throttle;
        if (change * drift.yaw_rate <= 0 || std::abs(drift.yaw_rate) < section.drift_yaw) drift.yaw_rate += change;
        drift_time -= dt;
        active = true;
    }
    if (effect_time > 0) {
        effect_time -= dt;
        active = true;
    }
    if (drift_yaw != 0) {
        drift.yaw_rate = drift_yaw;
        drift_yaw = 0;
        active = true;
    }

    const float speed_along = dot(body.linear_velocity(), direction) * (side_speed < 0 ? -1.0f : 1.0f);
    if (touching || side_time <= 0 || std::abs(side_speed) <= speed_along) {
        side_time = -1;
        return;
    }
    const V3 forward = body.rotation_columns().z;
    V3 impulse = direction * (side_speed * body.mass());
    impulse -= forward * std::max(dot(impulse, forward), 0.0f);  // it must not make the car faster
    body.apply_impulse(impulse);
    side_time -= dt;
    active = true;
}

}  // namespace qv_vehicle
