#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "qv-physics/math.hpp"

namespace qv_physics {

// One side of a polytope: its corners counter-clockwise seen from outside, on the plane normal . v = offset.
struct Face {
    std::vector<std::uint32_t> indices;
    V3 normal;  // unit, outwards
    float offset = 0;
};

bool are_parallel(const V3& unit_a, const V3& unit_b);

// A convex polytope: the shape of props, and the form in which boxes and mesh triangles collide.
struct Poly {
    std::vector<V3> vertices;
    std::vector<Face> faces;
    using Edge = std::pair<std::uint32_t, std::uint32_t>;
    std::vector<Edge> edges;
    std::vector<Edge> unlike_edges = {};  // the first one of each direction

    // The convex hull, or nothing for a flat cloud. Its cost grows with the fourth power of the point count: it is
    // meant for the small point sets of props, at load.
    static std::optional<Poly> hull(std::span<const V3> points);
    static Poly cuboid(const V3& half_extents);
    static Poly triangle(const V3& a, const V3& b, const V3& c);

    V3 support(const V3& direction) const;  // the farthest vertex, the first of equals
    Aabb aabb() const;
};

}  // namespace qv_physics
