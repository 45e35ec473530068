#pragma once

#include <array>
#include <vector>

#include "writers/point.hpp"

// What stands in the level and stops cars. It is drawn in one file and collided with in another.
namespace demo {

// In the yard. It rises along z, one metre in ten.
struct Ramp {
    Point corner;
    float length;
    float width;
    float height;
};
inline constexpr Ramp ramp = {.corner = {-45, 0, -20}, .length = 40, .width = 12, .height = 4};

// A flat piece, from its corner along two sides. Its front is where side × other_side points.
struct Face {
    Point corner, side, other_side;
};
// The ramp's slope, then what keeps cars from getting under it: the sides, which reach into the ground, and the back.
inline std::array<Face, 4> ramp_faces() {
    const Point slope = {0, ramp.height, ramp.length}, across = {ramp.width, 0, 0}, up = {0, ramp.height, 0};
    return {{{ramp.corner, slope, across},
             {ramp.corner, -1.f * up, slope},
             {ramp.corner + across, slope, -1.f * up},
             {ramp.corner + Point{0, 0, ramp.length}, across, up}}};
}

// In the yard, too.
struct Wall {
    Point center;
    Point half_extents;
};
inline constexpr Wall wall = {.center = {45, 2, 0}, .half_extents = {0.5f, 2, 20}};
// These two are bodies of their own.
inline constexpr Wall bollard = {.center = {-10, 0.6f, 60}, .half_extents = {0.3f, 0.6f, 0.3f}};
inline constexpr Wall gate = {.center = {7, 0.5f, 60}, .half_extents = {1.5f, 0.5f, 0.1f}};

// A low concrete wall that goes round the whole road on its outer side, the drivers' left. Drivers leave the road now
// and then, so it needs its distance.
inline constexpr float barrier_distance = 22;  // m, from the middle of the road

// The wall's profile along the lap: the foot and the top of the side that faces the road, then of the other one. The
// last one lies where the first one does.
using BarrierProfile = std::array<Point, 4>;
std::vector<BarrierProfile> barrier();

// The island that the road goes round, from one tip to the other: from the right to the left its edge, the two sides of
// what is planted, and its edge.
using IslandProfile = std::array<Point, 4>;
std::vector<IslandProfile> island_profiles();

}  // namespace demo
