#include "qv-physics/mesh_patch.hpp"

#include <algorithm>

namespace qv_physics {

namespace {

constexpr float step = 0.05f;  // m: farther than the point of contact may be off

// Whether the triangle rises steeply from the floor on that side of it on which the body is.
bool stands_on(const PlacedTriangle& triangle, const PlacedTriangle& floor, const V3& body) {
    if (triangle.is_one_surface_with(floor)) return false;
    const V3& foot = floor.corners[0];
    const V3 up = dot(body - foot, floor.normal) < 0 ? -floor.normal : floor.normal;
    return std::ranges::any_of(triangle.corners, [&](const V3& corner) { return dot(corner - foot, up) > step; });
}

// Meshes have triangles whose corners coincide or lie in a line. What way they face is an accident of rounding: in the
// middle of a road they would be walls. Their neighbours hold what comes there.
bool is_line(const std::array<V3, 3>& corners) {
    constexpr float thinnest = 0.001f;  // m
    const V3 a = corners[1] - corners[0], b = corners[2] - corners[1], c = corners[0] - corners[2];
    const float longest_squared = std::max({length_squared(a), length_squared(b), length_squared(c)});
    return length_squared(cross(a, b)) <= thinnest * thinnest * longest_squared;
}

}  // namespace

bool PlacedTriangle::is_straight_below(const V3& point) const {
    constexpr float rounding = 0.001f;  // m
    for (int i = 0; i < 3; ++i) {
        const V3 side = corners[(i + 1) % 3] - corners[i];
        if (dot(cross(side, point - corners[i]), normal) < -rounding * length(side)) return false;
    }
    return true;
}

void MeshPatch::fill(const Mesh& mesh, const Tf& placement, const Aabb& region, const TriangleFilter& filter) {
    keys_.clear();
    triangles_.clear();
    mesh.bvh.query(region.transformed(placement.inverse()), keys_);
    const M3 rotation = placement.q.matrix();
    for (const std::uint32_t key : keys_) {
        if (!filter.admits(mesh, key)) continue;
        std::array<V3, 3> corners = mesh.tri(key);
        if (is_line(corners)) continue;
        for (V3& corner : corners) corner = rotation * corner + placement.p;
        triangles_.push_back({key, corners, face_normal(corners[0], corners[1], corners[2])});
    }
}

const PlacedTriangle* MeshPatch::find_cover(const PlacedTriangle& touched, const V3& point, const V3& outwards,
                                            const V3& body) const {
    if (touched.is_touched_flat(outwards)) return nullptr;
    const V3 on_edge = point - touched.normal * dot(point - touched.corners[0], touched.normal);
    for (const PlacedTriangle& other : triangles_) {
        constexpr float same_plane = 0.005f;  // m
        const bool starts_here = std::abs(dot(on_edge - other.corners[0], other.normal)) < same_plane;
        if (!starts_here || other.is_touched_flat(outwards)) continue;
        const V3 uphill = direction_or(outwards - other.normal * dot(outwards, other.normal), {});
        if (other.is_straight_below(on_edge + uphill * step) && !stands_on(touched, other, body)) return &other;
    }
    return nullptr;
}

}  // namespace qv_physics
