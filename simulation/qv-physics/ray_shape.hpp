#pragma once

#include <cstdint>
#include <optional>

#include "qv-physics/filter.hpp"
#include "qv-physics/math.hpp"
#include "qv-physics/shape.hpp"

namespace qv_physics {

struct ShapeHit {
    float fraction = 0;     // of the ray's direction
    V3 normal;              // unit, outwards; a triangle's faces against the ray
    std::uint32_t key = 0;  // the triangle of a mesh, else 0
};

// Where the ray start + fraction * direction first enters the shape, for fractions from 0 to `max_fraction`. Start and
// direction are in the shape's own frame. A ray that starts inside a solid shape does not hit it. It passes through
// triangles that the filter does not admit.
std::optional<ShapeHit> ray_shape(const Shape& shape, const V3& start, const V3& direction, float max_fraction,
                                  const TriangleFilter& filter = {});

}  // namespace qv_physics
