#pragma once

#include <array>

#include "qv-vehicle/interface.hpp"
#include "qv-vehicle/settings.hpp"
#include "qv-vehicle/tyre.hpp"

namespace qv_vehicle {

struct EngineInput {
    float dt = 0;
    float steer = 0, brake = 0, throttle = 0;
    bool handbrake = false;
    float wheel_speed = 0;      // m/s of tread, mean of the driven wheels
    float wheel_slip = 0;       // m/s by which they spin faster than the ground passes
    float forward_speed = 0;    // m/s
    float rear_slip = 0;        // m/s of the rear axle towards +x
    float drift_exit_time = 0;  // s since the last drift ended; 0 while drifting
    float all_down_time = 0;    // s since the car landed
    float collision_time = 0;   // s since the last collision
    bool hammer_allowed = false;
    bool hold = false;  // the engine must not drive
};

// The engine, with two aids: "hammer on" kicks the car round when the throttle is slammed in a bend, and the gas
// turning torque is stored while steering off the throttle and released on it.
struct EngineState {
    float speed_divisor = 1;  // how much faster than its curves say the engine pulls through; set from outside

    // For the other stages of the tick.
    float drive_acceleration = 0;  // m/s2
    float traction_factor = 1;     // of the drive that traction control lets through
    float hammer_torque = 0;
    float extra_grip = 0;  // of the steering
    float skid_ratio = 0;  // 0 to 1: how far the engine follows its curve for skids
    bool reversing = false;

    bool hammer_on = false;
    float hammer_timer = 0;  // s since the throttle was let go
    float gas_charge = 0;    // 0 to 1, of the gas turning torque

    void update(const settings::Engine& settings, const EngineInput& input, CarBody& body);
};

namespace engine {

// The speeds of the input, as the rear wheels and the middle of their axle give them. The rest is left to the caller.
EngineInput gather(const RigidBodyView& body, const std::array<Wheel, 4>& wheels, const V3& rear_axle);

}  // namespace engine

}  // namespace qv_vehicle
