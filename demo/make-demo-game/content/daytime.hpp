#pragma once

#include <numbers>
#include <string>

#include "writers/functions.hpp"
#include "writers/point.hpp"

// When the demo level is raced: each time of day is a light rig of its own. Here stands where the sun is then, for its
// light, the sky's picture, lenses and car paint.
namespace demo {

enum class Daytime { afternoon, evening };
inline constexpr Daytime daytimes[] = {Daytime::afternoon, Daytime::evening};  // in the order of the rigs

inline std::string name_of(Daytime time) {
    return time == Daytime::afternoon ? "afternoon" : "evening";
}

namespace sun {

inline constexpr float rotation = 0.14f;  // turns: where its light goes, from z towards x

inline constexpr float elevation(Daytime time) {  // quarter turns above the horizon
    return time == Daytime::afternoon ? 0.42f : 0.15f;
}

// From the ground to the sun.
inline Point direction(Daytime time) {
    const float turn = 2 * std::numbers::pi_v<float> * rotation,
                height = std::numbers::pi_v<float> / 2 * elevation(time);
    return {-sin(turn) * cos(height), sin(height), -cos(turn) * cos(height)};
}

}  // namespace sun
}  // namespace demo
