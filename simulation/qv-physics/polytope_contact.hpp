#pragma once

#include <array>
#include <cstdint>
#include <limits>
#include <span>
#include <vector>

#include "qv-physics/contact.hpp"
#include "qv-physics/math.hpp"
#include "qv-physics/poly.hpp"
#include "qv-physics/roomy.hpp"

namespace qv_physics {

// Where a solid lies along an axis.
struct Extent {
    float low = std::numeric_limits<float>::infinity();
    float high = -std::numeric_limits<float>::infinity();
};

// A polytope at its place in the world, as the contact test reads it. Kept and placed anew for each pair.
struct PlacedPoly {
    struct Plane {
        V3 normal;  // unit, outwards
        float offset = 0;
    };

    const Poly* form = nullptr;  // says which vertices make its faces and edges; its coordinates may be others
    std::vector<V3> vertices = roomy<V3>(64);
    std::vector<Plane> planes = roomy<Plane>(64);     // by face
    std::vector<V3> edge_directions = roomy<V3>(64);  // unit; parallel edges share one
    V3 centre;

    void place(const Poly& poly, const Tf& placement, const V3& scale = {1, 1, 1});  // must not turn any face
    void place_triangle(const std::array<V3, 3>& corners);
    void place_points(std::span<const V3> points, const Tf& placement);  // without faces and edges
    Extent along(const V3& axis) const;
};

namespace narrow {

// Separating axes. Appends the contacts of two polytopes that are no farther apart than `margin`: one where edges
// cross, else one for each corner of the area in which two faces meet.
void poly_poly(const PlacedPoly& a, std::uint32_t key_a, const PlacedPoly& b, std::uint32_t key_b, float margin,
               std::vector<RawContact>& contacts);

}  // namespace narrow

}  // namespace qv_physics
