#pragma once

// The units of people and of tuning texts. The simulation itself counts in metres, seconds and radians.
namespace qv_math {

inline constexpr float radians_per_degree = 0.017453293f;
inline constexpr float degrees_per_radian = 57.29578f;
inline constexpr float mps_per_mph = 0.44704f;  // m/s in a mile per hour
inline constexpr float mph_per_mps = 2.2369363f;

// The same as the game counts them. Its mile has 1609 m and no more, and its radian is the next smaller float. Cars,
// drivers and cameras were tuned with these: the true ones would shift every threshold a little, and no drive would
// come out as it was recorded.
namespace game_units {

inline constexpr float degrees_per_radian = 57.295776f;
inline constexpr float mps_per_mph = 1609.0f / 3600.0f;
inline constexpr float mph_per_mps = 3600.0f / 1609.0f;

}  // namespace game_units

}  // namespace qv_math
