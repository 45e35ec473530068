#pragma once

#include <array>

#include "qv-camera/chase_events.hpp"
#include "qv-driving/car.hpp"
#include "qv-math/math.hpp"

// What the cameras and the picture read off a car.
namespace qv_sandbox {

// A wheel, as it is drawn on the car.
struct WheelView {
    qv_math::V3 position;  // of its middle, car frame
    float steering = 0;    // radians
    float rotation = 0;    // radians that it has rolled
};

namespace car_view {

qv_camera::ChaseTarget subject(const qv_physics::World& world, const qv_driving::Car& car);
qv_camera::Chassis chassis(const qv_physics::World& world, const qv_driving::Car& car);

std::array<WheelView, 4> wheels(const qv_driving::Car& car);
qv_math::Tf lean(const qv_driving::Car& car);  // of the body on its wheels, in the car frame

}  // namespace car_view
}  // namespace qv_sandbox
