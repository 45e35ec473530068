/*
 * Lets the body lean on two damped springs, roll and pitch, and builds one matrix from their
 * angles. Each tick the accelerations set the angle a spring pulls towards; a channel first
 * changes its velocity and then moves its angle by the new velocity. A drift swaps in a second set
 * of spring values, limits included, while angle and velocity carry over.
 */
#include "qv-vehicle/body_roll.hpp"

#include <algorithm>

#include "qv-vehicle/units.hpp"
#include "qv-vehicle/x87.hpp"

namespace qv_vehicle {

namespace {

float hold_to(float value, float limit) {
    return std::max(std::min(value, limit), -limit);
}

}  // namespace

void BodyRollState::Channel::update(const settings::BodyRoll::Spring& spring, float input, bool drifting, float dt) {
    const float strength = drifting ? spring.drift_spring_strength : spring.spring_strength;
    const float dampening = drifting ? spring.drift_spring_dampening : spring.spring_dampening;  // of the speed, a tick
    const float target = input * (drifting ? spring.drift_input_scale : spring.input_scale);

    // From rest with a target of 2 degrees, strength 100 and dt 0.02, velocity becomes 4 and angle
    // 0.08. Dampening takes its share per tick without dt, so another tick rate changes how the
    // spring settles.
    velocity += (impulse - (angle - target) * strength) * dt - dampening * velocity;
    velocity = hold_to(velocity, drifting ? spring.drift_max_velocity : spring.max_velocity);
    angle = hold_to(angle + velocity * dt, drifting ? spring.drift_max_angle : spring.max_angle);
    // Used up here; left standing, it would push again in each tick.
    impulse = 0;
}

void BodyRollState::update(const settings::BodyRoll& section, float lateral, float longitudinal, bool drifting,
                           float dt) {
    roll.update(section.roll, lateral, drifting, dt);
    pitch.update(section.pitch, -longitudinal, drifting, dt);
    // The order of the two turns matters as soon as both angles differ from 0.
    matrix = body_roll::axis_angle({0, 0, 1}, roll.angle * radians_per_degree)
                 .mul_m(body_roll::axis_angle({1, 0, 0}, pitch.angle * radians_per_degree));
}

namespace body_roll {

// Rodrigues' formula. An axis that is not of unit length would scale and skew the body instead of
// just turning it.
M3 axis_angle(const V3& a, float angle) {
    const float cosine = x87::cos(angle), sine = x87::sin(angle);
    const V3 along = a * (1 - cosine), across = a * sine;
    return {{{along.x * a.x + cosine, along.x * a.y - across.z, along.x * a.z + across.y},
             {along.y * a.x + across.z, along.y * a.y + cosine, along.y * a.z - across.x},
             {along.z * a.x - across.y, along.z * a.y + across.x, along.z * a.z + cosine}}};
}

}  // namespace body_roll

}  // namespace qv_vehicle
