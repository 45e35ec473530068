#pragma once

#include "writers/route.hpp"

// What stands on the level's inner ground. It is drawn in one file and collided with in another.
namespace demo {

// Rises along z, one metre in ten.
struct Ramp {
    Point corner;
    float length;
    float width;
    float height;
};
inline constexpr Ramp ramp = {.corner = {-45, 0, -20}, .length = 40, .width = 12, .height = 4};

struct Wall {
    Point center;
    Point half_extents;
};
inline constexpr Wall wall = {.center = {45, 2, 0}, .half_extents = {0.5f, 2, 20}};

}  // namespace demo
