#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "writers/point.hpp"

namespace demo {

// Corners in the order in which they face up.
using Triangle = std::array<std::uint32_t, 3>;

// Joins points to a ground without gaps, by Delaunay's rule: no point lies within the circle round a triangle, as seen
// on a map. So two points are joined for certain when no third one is nearer to the middle between them.
std::vector<Triangle> triangulate(const std::vector<Point>& points);

}  // namespace demo
