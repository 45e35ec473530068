#pragma once

#include <array>
#include <cmath>
#include <cstdint>
#include <span>
#include <vector>

#include "qv-physics/filter.hpp"
#include "qv-physics/math.hpp"
#include "qv-physics/roomy.hpp"
#include "qv-physics/shape.hpp"

namespace qv_physics {

// A triangle of a mesh at its place in the world.
struct PlacedTriangle {
    std::uint32_t key = 0;
    std::array<V3, 3> corners;
    V3 normal;  // unit

    // Whether a contact with this unit normal is one with the face and not with an edge. A box may touch with its own
    // face, a little aslant.
    bool is_touched_flat(const V3& contact_normal) const {
        constexpr float cosine = 0.999f;
        return std::abs(dot(contact_normal, normal)) > cosine;
    }

    // Whether the two bend into each other, as floors and walls among themselves do, and a floor and a wall do not.
    bool is_one_surface_with(const PlacedTriangle& other) const { return std::abs(dot(normal, other.normal)) > 0.7f; }

    // Whether the triangle's plane goes through the point, but for rounding.
    bool has_in_plane(const V3& point) const {
        constexpr float thickness = 0.005f;  // m
        return std::abs(dot(point - corners[0], normal)) < thickness;
    }

    bool is_straight_below(const V3& point) const;  // or above: on either side
};

// The triangles of a mesh around a body. Kept and filled anew for each pair.
class MeshPatch {
public:
    // Takes the triangles in the world box that the filter admits.
    void fill(const Mesh& mesh, const Tf& placement, const Aabb& region, const TriangleFilter& filter);

    std::span<const PlacedTriangle> triangles() const { return triangles_; }

    // A triangle knows nothing of its neighbours: in the middle of a floor it still offers its edges as obstacles, and
    // what slides would stumble over every seam. This tells seams from real edges. A body seems to touch `touched` at
    // `point`, and the unit vector `outwards` points back to the body, whose middle is `body`. Where another triangle
    // goes on from that point and rises towards the body, the body would meet that one first: gives it. Null for a real
    // edge, for a face, and for a wall that stands on the other triangle: what slides on the floor does meet it.
    const PlacedTriangle* find_cover(const PlacedTriangle& touched, const V3& point, const V3& outwards,
                                     const V3& body) const;

private:
    std::vector<std::uint32_t> keys_ = roomy<std::uint32_t>(512);
    std::vector<PlacedTriangle> triangles_ = roomy<PlacedTriangle>(512);
};

}  // namespace qv_physics
