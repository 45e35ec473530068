#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "qv-physics/contact.hpp"
#include "qv-physics/filter.hpp"
#include "qv-physics/math.hpp"
#include "qv-physics/shape.hpp"

// Finds where two shapes touch, or nearly touch.
namespace qv_physics::narrow {

// Appends this step's contacts of a pair whose surfaces are closer than `margin`; normals point from A to B. A key
// names the compound child or mesh triangle that touches. Triangles that the filter does not admit touch nothing. Of
// many contacts four are kept for each side, rather those that are `known` from the step before; and what they held on
// one side of a surface is not taken for something on the other side, however thin it is.
void collide_keyed(const Shape& a, const Tf& placement_a, std::uint32_t key_a,  //
                   const Shape& b, const Tf& placement_b, std::uint32_t key_b,  //
                   float margin, std::vector<RawContact>& contacts, const TriangleFilter& filter = {},
                   std::span<const WorldPoint> known = {});
void collide(const Shape& a, const Tf& placement_a, const Shape& b, const Tf& placement_b, float margin,
             std::vector<RawContact>& contacts, const TriangleFilter& filter = {},
             std::span<const WorldPoint> known = {});

// Whether two contacts, by their unit normals, hold from the same side: as parts of one floor do, and a floor and a
// wall do not.
inline bool is_same_side(const V3& normal_a, const V3& normal_b) {
    return dot(normal_a, normal_b) > 0.7f;
}

// Of the contacts from `first` on, keeps the four that span the widest area.
void reduce(std::vector<RawContact>& contacts, std::size_t first = 0, std::span<const WorldPoint> known = {});

}  // namespace qv_physics::narrow
