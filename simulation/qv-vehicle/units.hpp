#pragma once

// What the tuning values are counted in, and the simulation is not. (mph_per_mps stands with the body interfaces.)
namespace qv_vehicle {

inline constexpr float mps_per_mph = 0.44694445f;
inline constexpr float radians_per_degree = 0.017453292f;
inline constexpr float gravity = 9.81f;  // m/s²: cars fall more gently than everything else

// a / b, or 0 where a tuning value that a car's text lacks would make it a division by zero.
constexpr float ratio(float a, float b) {
    return b != 0 ? a / b : 0.0f;
}

}  // namespace qv_vehicle
