#pragma once

#include <optional>

#include "qv-vehicle/interface.hpp"
#include "qv-vehicle/settings.hpp"

namespace qv_vehicle {

struct AxlePair {
    float front = 0, rear = 0;
};

struct BrakeInput {
    float steer = 0, throttle = 0, brake = 0;
    bool handbrake = false;
    float handbrake_pull = 1;  // 0 to 1
    bool stop = false;         // the car has to stand still, whatever the driver does
    V3 velocity, angular_velocity;
    V3 up;                    // the ground's normal
    float forward_speed = 0;  // m/s. Backwards the brake pedal drives, see the engine
    bool reversing = false;   // the reverse gear is in
};

struct BrakeResult {
    AxlePair deceleration;            // m/s2
    std::optional<V3> held_velocity;  // to be given to a car that should stand, if it is on its wheels
    V3 turning_torque;                // helps the car to turn in on the brake
};

namespace brake {

BrakeResult update(const settings::Brake& settings, const BrakeInput& input);

}  // namespace brake

}  // namespace qv_vehicle
