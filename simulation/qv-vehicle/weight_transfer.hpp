#pragma once

#include <array>

#include "qv-vehicle/interface.hpp"
#include "qv-vehicle/settings.hpp"

namespace qv_vehicle {

struct WeightTransferInput {
    float steer = 0, throttle = 0;
    float same_steer_time = 0;       // s, since the driver steers to the same side
    float since_drift = 0;           // s, since the last drift ended; 0 during one
    float wheelbase = 0, track = 0;  // m
    float dt = 0;
};

// How the car's weight is spread over its wheels as it gains speed, brakes and turns.
struct WeightTransfer {
    std::array<float, 4> loads{};  // N, never below 0

    // m/s² in the car frame, and the same as far as it moves weight.
    float lateral_acceleration = 0, longitudinal_acceleration = 0;
    float weighted_lateral = 0, weighted_longitudinal = 0;

    float long_sensitivity = 0;          // grows while the driver steers hard under power
    float deceleration_sensitivity = 0;  // what slowing down counts with: the above after lifting off, else the least
    float throttle_release_time = 0;     // s, since full throttle
    bool lifted_off = false;
    V3 previous_velocity;

    void update(const settings::WeightTransfer& section, const WeightTransferInput& input, const RigidBodyView& body);
};

}  // namespace qv_vehicle
