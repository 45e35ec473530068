#pragma once

#include "qv-vehicle/drift.hpp"
#include "qv-vehicle/interface.hpp"
#include "qv-vehicle/settings.hpp"

namespace qv_vehicle {

// What an explosion or a near miss does to a car that keeps driving. A power play writes its time and values, and the
// car works them off.
struct AreaEffect {
    // A shove along `direction` (world, unit) until the car moves that way with |side_speed|. A negative speed shoves
    // the other way.
    V3 direction;
    float side_speed = 0;  // m/s
    float side_time = 0;   // s left; -1 when it has ended

    float drift_time = 0;   // s left of a forced drift
    float drift_yaw = 0;    // rad/s, once into the drift; 0: nothing to do
    float effect_time = 0;  // s left of being more vulnerable in collisions
    bool active = false;    // one of them did something in this tick

    void update(const settings::AreaOfEffect& section, float steer, float throttle, bool touching, DriftState& drift,
                CarBody& body, float dt);
};

}  // namespace qv_vehicle
