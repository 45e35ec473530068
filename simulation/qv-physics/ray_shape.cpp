/*
 * Casts a ray against one shape, with a formula of its own for spheres and boxes, a tree search
 * followed by exact tests for meshes, and a general convex search for the rest. A compound calls
 * back into the same entry point for each child, in the child's frame. Hits are compared by their
 * fraction of the direction, which means the same in each of these frames because they are only
 * turned and moved.
 */
#include "qv-physics/ray_shape.hpp"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "qv-physics/gjk.hpp"
#include "qv-physics/roomy.hpp"

namespace qv_physics {

namespace {

std::optional<ShapeHit> ray_sphere(float radius, const V3& start, const V3& direction, float max_fraction) {
    // |start + t * direction|^2 = radius^2, solved for the smaller t
    const float squared = length_squared(direction);
    // A ray of almost no length has no line to solve for, and the divisions below need a length.
    if (squared < 1e-24f) return std::nullopt;
    const float towards = -dot(start, direction);
    // Measuring from the closest point keeps the figures small when the start is far off. With
    // radius 1, start (-3,0,0) and direction (4,0,0), the closest point is the centre and the
    // fraction is 12/16 - sqrt(1/16) = 0.5.
    const V3 closest = start + direction * (towards / squared);  // of the ray's line to the centre
    const float room = radius * radius - length_squared(closest);
    if (room < 0) return std::nullopt;
    const float fraction = towards / squared - std::sqrt(room / squared);
    // From a start inside, the smaller solution is negative and there is no hit. The negated form
    // also turns away NaN.
    if (!(fraction >= 0 && fraction <= max_fraction)) return std::nullopt;
    return ShapeHit{fraction, direction_or(start + direction * fraction, {0, 1, 0})};
}

std::optional<ShapeHit> ray_box(const V3& half_extents, const V3& start, const V3& direction, float max_fraction) {
    // The ray is inside the box from the last entry into a pair of faces to the first exit. The
    // value -1 remains when no axis gives a later entry, and then there is no hit.
    float enter = -1, leave = max_fraction;
    V3 normal;
    for (int axis = 0; axis < 3; ++axis) {
        const float half = half_extents.get(axis), from = start.get(axis), along = direction.get(axis);
        // Along this axis the ray never crosses a face, so it either misses altogether or the axis
        // sets no bound.
        if (std::abs(along) < 1e-20f) {
            if (std::abs(from) > half) return std::nullopt;
            continue;
        }
        const float side = along > 0 ? -1.0f : 1.0f;  // of the face that the ray enters by
        // With half 1, start -3 and direction 4 the ray enters at (-1 + 3) / 4 = 0.5 and leaves at
        // (1 + 3) / 4 = 1.
        const float face_enter = (side * half - from) / along;
        if (face_enter > enter) {
            enter = face_enter;
            normal = {axis == 0 ? side : 0, axis == 1 ? side : 0, axis == 2 ? side : 0};
        }
        leave = std::min(leave, (-side * half - from) / along);
    }
    // A negative entry means the start is past the entry faces, as it is inside the box. An entry
    // after the exit means the ray passes by, or ends too early.
    if (enter < 0 || enter > leave) return std::nullopt;
    return ShapeHit{enter, normal};
}

std::optional<ShapeHit> ray_mesh(const Mesh& mesh, const V3& start, const V3& direction, float max_fraction,
                                 const TriangleFilter& filter) {
    // Kept for each thread and reused, so that casting does not allocate each time; it must be
    // cleared before the search fills it.
    thread_local std::vector<std::uint32_t> candidates = roomy<std::uint32_t>(512);
    candidates.clear();
    mesh.bvh.query_ray(start, direction, max_fraction, candidates);

    std::optional<ShapeHit> nearest;
    for (const std::uint32_t triangle : candidates) {
        const auto [a, b, c] = mesh.tri(triangle);
        const V3 side_b = b - a, side_c = c - a;
        const V3 across = cross(direction, side_c);
        const float determinant = dot(side_b, across);
        if (std::abs(determinant) < 1e-12f) continue;  // seen edge-on
        const V3 offset = start - a;
        const V3 turned = cross(offset, side_b);
        // Shares of the two sides that meet in a: the point is in the triangle when neither is
        // negative and their sum is at most 1. Dividing by the signed determinant lets the ray hit
        // either side.
        const float u = dot(offset, across) / determinant;
        const float v = dot(direction, turned) / determinant;
        const float fraction = dot(side_c, turned) / determinant;
        if (!(u >= 0 && v >= 0 && u + v <= 1 && fraction >= 0 && fraction <= max_fraction)) continue;
        if (nearest && !(fraction < nearest->fraction)) continue;
        // The filter is asked last, only about triangles that would become the nearest. It must
        // come before the assignment, or a triangle not admitted would hide those behind it.
        if (!filter.admits(mesh, triangle)) continue;
        const V3 normal = direction_or(cross(side_b, side_c), {0, 1, 0});
        nearest = ShapeHit{fraction, dot(normal, direction) > 0 ? -normal : normal, triangle};
    }
    return nearest;
}

std::optional<ShapeHit> ray_children(const Compound& children, const V3& start, const V3& direction, float max_fraction,
                                     const TriangleFilter& filter) {
    std::optional<ShapeHit> nearest;
    for (const auto& [shape, placement] : children) {
        // The direction is turned but not moved, and keeps its length, so the fraction needs no
        // conversion back; only the normal does.
        auto hit =
            ray_shape(shape, placement.apply_inv(start), placement.q.rotate_inverse(direction), max_fraction, filter);
        if (!hit || (nearest && !(hit->fraction < nearest->fraction))) continue;
        hit->normal = placement.q.rotate(hit->normal);
        nearest = hit;
    }
    return nearest;
}

}  // namespace

std::optional<ShapeHit> ray_shape(const Shape& shape, const V3& start, const V3& direction, float max_fraction,
                                  const TriangleFilter& filter) {
    switch (shape.kind()) {
        case ShapeKind::Sphere:
            return ray_sphere(std::get<Sphere>(shape.form).radius, start, direction, max_fraction);
        case ShapeKind::Box:
            return ray_box(std::get<Box>(shape.form).half_extents, start, direction, max_fraction);
        case ShapeKind::Mesh:
            return ray_mesh(*std::get<SharedMesh>(shape.form), start, direction, max_fraction, filter);
        case ShapeKind::Compound:
            return ray_children(std::get<Compound>(shape.form), start, direction, max_fraction, filter);
        case ShapeKind::Capsule:
        case ShapeKind::Cylinder:
        case ShapeKind::Convex: {
            const auto touch = gjk::ray_convex(gjk::Solid::of(shape), start, direction, max_fraction);
            if (!touch) return std::nullopt;
            return ShapeHit{touch->fraction, touch->normal};
        }
    }
    // Each kind needs a case above: arriving here is undefined behaviour.
    std::unreachable();
}

}  // namespace qv_physics
