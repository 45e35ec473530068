#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "qv-physics/contact.hpp"
#include "qv-physics/filter.hpp"
#include "qv-physics/math.hpp"
#include "qv-physics/shape.hpp"

// Finds where two shapes touch, or nearly touch.
namespace qv_physics::narrow {

// Appends this step's contacts of a pair whose surfaces are closer than `margin`; normals point from A to B. A key
// names the compound child or mesh triangle that touches. Triangles that the filter does not admit touch nothing.
void collide_keyed(const Shape& a, const Tf& placement_a, std::uint32_t key_a,  //
                   const Shape& b, const Tf& placement_b, std::uint32_t key_b,  //
                   float margin, std::vector<RawContact>& contacts, const TriangleFilter& filter = {});
void collide(const Shape& a, const Tf& placement_a, const Shape& b, const Tf& placement_b, float margin,
             std::vector<RawContact>& contacts, const TriangleFilter& filter = {});

// Of the contacts from `first` on, keeps the four that span the widest area.
void reduce(std::vector<RawContact>& contacts, std::size_t first = 0);

}  // namespace qv_physics::narrow
