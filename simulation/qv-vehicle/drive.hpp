#pragma once

#include <array>

#include "qv-vehicle/brake.hpp"
#include "qv-vehicle/suspension.hpp"
#include "qv-vehicle/tyre.hpp"

namespace qv_vehicle {

struct DriveInput {
    float dt = 0;
    std::array<float, 4> load{};                // N on each wheel
    std::array<float, 4> grip{};                // of the surface under each wheel; 0 in the air
    float grip_scale = 1;                       // of all wheels: a crash takes some away
    AxlePair acceleration, brake_deceleration;  // m/s2
    float steering_angle = 0;                   // radians; positive turns to the driver's right, -x
    float drift_angle = 0;                      // degrees
    float rear_lateral_limit_scale = 1;
    bool slides_right = false, slides_left = false;  // lets the car slide to that side with little grip
    bool right_side_first = false;                   // of an axle's wheels; to change from tick to tick
    bool enabled = true;                             // off: the wheels only roll on
};

namespace drive {

// Lets the four wheels push the body.
void run(std::array<Wheel, 4>& wheels, const WheelParams& front, const WheelParams& rear, CarBody& body,
         const SuspensionState& suspension, const DriveInput& input);

}  // namespace drive

}  // namespace qv_vehicle
