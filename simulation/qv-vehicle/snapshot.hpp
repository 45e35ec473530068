#pragma once

#include <cstdint>

#include "qv-vehicle/suspension.hpp"

namespace qv_vehicle {

// Whether the car drives or flies. The numbers are seen outside, and "below Airborne" means that it is near the ground.
enum class AirState : std::uint8_t { Placed, Grounded, LandedHigh, Leaving, Airborne, Crashing };

struct Air {
    AirState state = AirState::Placed;
    int grounded = 0;         // wheels, in the last tick
    float all_down_time = 0;  // s with all four wheels on the ground
    float air_time = 0;       // s with none
    float peak = 0;           // of the jump; nothing measures it yet, so that no landing counts as a high one
    float highest_peak = 0;

    void count(int wheels_grounded, float dt);
    void advance(float speed);  // m/s. Leaves a crashing car alone
};

// The car body's motion at the start of a tick.
struct Snapshot {
    V3 origin;
    Axes axes;
    V3 linear_velocity, angular_velocity;
    V3 last_linear_velocity, last_angular_velocity;
    float speed = 0;       // m/s
    float slip_angle = 0;  // radians between nose and travel; positive when the car slides to +x

    Axes ground;                        // across the car, the ground's normal, along the nose; kept while the car flies
    V3 local_velocity;                  // along the axes of the ground
    V3 travel_direction = V3{0, 0, 1};  // the same, at length 1

    void capture(const RigidBodyView& body, const SuspensionState& suspension,
                 Air& air);  // also advances the air state
};

}  // namespace qv_vehicle
