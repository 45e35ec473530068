#pragma once

#include <array>
#include <vector>

#include "writers/places.hpp"

// Where the demo level's road runs, for everything that stands on it or beside it. The description is in track.cpp.
namespace demo {

// The level's ground is square, with its middle at 0.
inline constexpr float ground_size = 1000;  // m

inline constexpr float road_width = 20;  // m, where it is one road

// The lap, from the end of the last bend before the start line.
float lap_length();  // m, as a map shows it

// The road at a distance along the lap. All who build something along the road ask for it as finely as they need.
RoadNode road_at(float distance);

// A point to the left of the road's middle, or to the right when that is negative. It keeps its distance from the edge
// where the road is wider.
Point across_road(const RoadNode& node, float to_the_left);

// Its cross-sections, 10 m apart. They go round the middle of the level, which is on their right.
const std::vector<RoadNode>& road();

// The same for drivers, who pass the island on either side. The links of the loop that keeps to the right have the
// numbers of the cross-sections at which they begin.
const Roads& roads();

// An island in the middle of the road, which is wider there.
struct Island {
    float from, to;    // m along the lap
    float half_width;  // m, at its widest

    float half_width_at(float distance) const;  // it has the shape of an ellipse
};
inline constexpr Island island = {.from = 1565, .to = 1645, .half_width = 3};

// The start line lies near the beginning of the first straight, the longest one on even ground: the grid fits behind
// it, and after the finish cars roll out on the road.
inline constexpr RoadPlace start_line = {.link = 7, .fraction = 0.5f};

// A point beside the start line: so many metres behind it, and to a driver's right of the road's middle.
Point near_start(float behind, float to_the_right);

// Where the cars start, the first one in front.
std::vector<Place> start_grid();

// How far a place is from the middle of the road, in m. Inside the lap the distance counts as negative.
float distance_to_road(float x, float z);

}  // namespace demo
