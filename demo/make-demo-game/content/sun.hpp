#pragma once

#include <numbers>

#include "writers/functions.hpp"
#include "writers/point.hpp"

// Where the sun stands over the demo level: in its light, in the sky's picture, in lenses and in car paint.
namespace demo::sun {

inline constexpr float rotation = 0.14f;   // turns: where its light goes, from z towards x
inline constexpr float elevation = 0.42f;  // quarter turns above the horizon

// From the ground to the sun.
inline Point direction() {
    const float turn = 2 * std::numbers::pi_v<float> * rotation, height = std::numbers::pi_v<float> / 2 * elevation;
    return {-sin(turn) * cos(height), sin(height), -cos(turn) * cos(height)};
}

}  // namespace demo::sun
