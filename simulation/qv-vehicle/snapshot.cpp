/*
 * Records the car body's pose, velocities and slip at the start of a tick and moves the air state
 * on by one step. Air::count feeds the timers with the number of wheels that are down and
 * Air::advance judges by them, so a tick's count has to come before its capture, which calls
 * advance. The motion is measured against the ground under one chosen wheel, and those axes last
 * until a wheel finds ground again.
 */
#include "qv-vehicle/snapshot.hpp"

#include <algorithm>
#include <limits>

#include "qv-vehicle/x87.hpp"

namespace qv_vehicle {

void Air::count(int wheels_grounded, float dt) {
    grounded = wheels_grounded;
    // Both timers measure unbroken spells: one wheel off the road clears the first, one wheel on
    // it clears the second.
    all_down_time = grounded == 4 ? all_down_time + dt : 0;
    air_time = grounded == 0 ? air_time + dt : 0;
}

void Air::advance(float speed) {
    constexpr float settled_time = 0.2f, flying_time = 0.2f;  // s
    constexpr float slowest_jump = 5;                         // mph: below it, a car without ground hangs or lies
    constexpr float high_peak = 0.5f;
    const bool settled = all_down_time > settled_time;

    switch (state) {
        case AirState::Placed:
            if (settled) state = AirState::Grounded;
            if (grounded < 4) state = AirState::Leaving;
            break;
        case AirState::Grounded:
            highest_peak = 0;
            if (grounded < 4) state = AirState::Leaving;
            break;
        case AirState::LandedHigh:
            highest_peak = 0;
            if (settled) state = AirState::Grounded;
            if (grounded < 4) state = AirState::Leaving;
            break;
        case AirState::Leaving:
            // The cleared timer makes a hanging car start over: it needs a fresh 0.2 s at 5 mph or
            // more to become Airborne. 2 m/s is about 4.5 mph and still clears it.
            if (speed * mph_per_mps < slowest_jump)
                air_time = 0;
            else if (air_time > flying_time)
                state = AirState::Airborne;
            if (settled) state = AirState::Grounded;
            break;
        case AirState::Airborne:
            highest_peak = std::max(highest_peak, peak);
            if (grounded > 0) state = highest_peak > high_peak ? AirState::LandedHigh : AirState::Grounded;
            break;
        case AirState::Crashing:
            break;
    }
}

// The normal under the wheel that stands highest along its own normal.
static std::optional<V3> ground_normal(const SuspensionState& suspension) {
    std::optional<V3> normal;
    float highest = -std::numeric_limits<float>::infinity();
    for (const SuspendedWheel& wheel : suspension.wheels) {
        const float height = dot(wheel.contact_point, wheel.contact_normal);
        if (!wheel.grounded || height <= highest) continue;
        highest = height;
        normal = wheel.contact_normal;
    }
    return normal;
}

void Snapshot::capture(const RigidBodyView& body, const SuspensionState& suspension, Air& air) {
    origin = body.origin();
    axes = body.rotation_columns();
    // Has to happen before the new velocities overwrite the old ones.
    last_linear_velocity = linear_velocity;
    last_angular_velocity = angular_velocity;
    linear_velocity = body.linear_velocity();
    angular_velocity = body.angular_velocity();
    speed = length(linear_velocity);

    // The first axis is shorter than 1 when the nose does not lie in the ground's plane.
    if (const auto normal = ground_normal(suspension)) ground = {cross(*normal, axes.z), *normal, axes.z};

    constexpr float standing = 1e-5f, slowest_slide_squared = 0.1f;
    local_velocity = ground.to_local(linear_velocity);
    travel_direction = {0, 0, 1};
    if (speed > standing) {
        travel_direction = local_velocity * (1 / speed);
        // Rounding may carry the quotient just past 1, where asin has no result.
        travel_direction.x = std::clamp(travel_direction.x, -1.0f, 1.0f);
    }
    // Compared squared, so the slip angle stays 0 below about 0.32 m/s.
    slip_angle = speed * speed >= slowest_slide_squared ? static_cast<float>(x87::asin(travel_direction.x)) : 0;

    air.advance(speed);
}

}  // namespace qv_vehicle
