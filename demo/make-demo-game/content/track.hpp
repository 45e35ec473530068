#pragma once

#include <array>
#include <vector>

#include "writers/route.hpp"

// Where the demo level's road runs, for everything that stands on it or beside it.
namespace demo {

// The ground is flat and square, with the level's middle at 0.
inline constexpr float ground_size = 600;  // m

inline constexpr float road_width = 20;  // m

// Two straights along z, joined by half circles. Drivers see the inner ground on their right.
const std::vector<RoadNode>& road();

// The start line lies on the first straight, behind its second node.
inline constexpr RoadPlace start_line = {.link = 1, .fraction = 0.25f};

// A point beside the start line: so many metres behind it, and to the right of the road's middle.
Point near_start(float behind, float to_the_right);

}  // namespace demo
