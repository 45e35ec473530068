#pragma once

#include "qv-math/units.hpp"

// What turns tuning values into what the simulation counts in. (mph_per_mps stands with the body interfaces.)
namespace qv_vehicle {

using qv_math::radians_per_degree;
using qv_math::game_units::mps_per_mph;

inline constexpr float gravity = 9.81f;  // m/s²: cars fall more gently than everything else

// a / b, or 0 where a tuning value that a car's text lacks would make it a division by zero.
constexpr float ratio(float a, float b) {
    return b != 0 ? a / b : 0.0f;
}

}  // namespace qv_vehicle
