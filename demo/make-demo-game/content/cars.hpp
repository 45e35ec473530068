#pragma once

#include <array>
#include <string>

#include "make-demo-game/game.hpp"

namespace demo {

// What the looks and the handling of a car must agree on, in m from its middle on the ground.
struct CarFrame {
    std::string name;
    float front_axle, rear_axle;  // ahead of the middle
    float half_track;             // from the middle to the middle of a wheel
    float wheel_radius;
    float wheel_half_width;
};
inline const CarFrame muscle_car = {first_car, 1.3f, -1.3f, 0.8f, 0.35f, 0.13f};
inline const CarFrame coupe = {second_car, 1.25f, -1.2f, 0.79f, 0.33f, 0.14f};

}  // namespace demo
