#pragma once

#include <cstdint>

#include "qv-math/math.hpp"

// Smooth noise from about -1 to 1, always the same for the same argument. Cameras shake by it.
namespace qv_camera::noise {

float plain(float x);
float seeded(float x, std::int32_t seed);

// Layers of noise, each finer than the one before and `persistence` times as strong. There is one layer less than
// `octaves` says.
float fbm_plain(float x, float persistence, std::int32_t octaves);
float fbm_seeded(float x, float persistence, std::int32_t octaves, float lacunarity, std::int32_t seed);

// Three that have nothing to do with each other.
qv_math::V3 fbm3(float x, float persistence, std::int32_t octaves, float lacunarity, std::int32_t seed);
qv_math::V3 fbm3_plain(float x, float persistence, std::int32_t octaves);

// Moves the argument of a shake to and fro between about 0 and 100: for `time` seconds, at `rate` hundredths per frame.
void advance(float& phase, float& direction, float time, float rate);

}  // namespace qv_camera::noise
