/*
 * Builds view and projection matrices and tests spheres and boxes against the planes of the view.
 * Points are row vectors, so a matrix's columns yield the view axes and the clip coordinates from
 * which planes takes its six planes. Depth runs from 0 at the near plane to 1 at the far plane.
 */
#include "qv-scene/camera.hpp"

#include <algorithm>

namespace qv_scene {
namespace {

using qv_math::V3;
using qv_math::V4;

constexpr V3 axis_of(const V4& column) {
    return {column.x, column.y, column.z};
}

constexpr float above(const V4& plane, const V3& point) {
    return plane.x * point.x + plane.y * point.y + plane.z * point.z + plane.w;
}

}  // namespace

Camera Camera::looking_at(const V3& eye, const V3& target, float view_angle, float aspect, float near, float far) {
    const V3 forward = qv_math::direction_or(target - eye, {0, 0, 1});
    // Looking along +z, right is -x. The same axis steps in when looking straight up or down,
    // where the cross product vanishes.
    const V3 right = qv_math::direction_or(cross(forward, {0, 1, 0}), {-1, 0, 0});
    const V3 up = cross(right, forward);
    const float zoom = qv_math::cosine(view_angle / 2) / qv_math::sine(view_angle / 2);

    Camera camera = {.position = eye};
    camera.view.rows[0] = {right.x, up.x, forward.x, 0};
    camera.view.rows[1] = {right.y, up.y, forward.y, 0};
    camera.view.rows[2] = {right.z, up.z, forward.z, 0};
    camera.view.rows[3] = {-dot(eye, right), -dot(eye, up), -dot(eye, forward), 1};
    camera.proj.rows[0] = {zoom / aspect, 0, 0, 0};
    camera.proj.rows[1] = {0, zoom, 0, 0};
    camera.proj.rows[2] = {0, 0, far / (far - near), 1};
    camera.proj.rows[3] = {0, 0, -near * far / (far - near), 0};
    return camera;
}

Planes Camera::planes() const {
    const qv_math::M4 m = view_proj();
    const V4 x = m.column(0), y = m.column(1), z = m.column(2), w = m.column(3);
    // A point is inside where all six are at least 0. Near is z alone, as depth starts at 0. The
    // normals are not of unit length.
    return {w + x, w + x * -1.0f, w + y, w + y * -1.0f, z, w + z * -1.0f};
}

bool Camera::sees(const V3& centre, float radius) const {
    return scene::sees(planes(), centre, radius);
}

V3 Camera::right() const {
    return axis_of(view.column(0));
}
V3 Camera::up() const {
    return axis_of(view.column(1));
}
V3 Camera::forward() const {
    return axis_of(view.column(2));
}

Camera::DepthTerms Camera::depth_terms() const {
    // Factor and addend that turn a depth into 1 / distance. With near 0.2 and far 1000 they are
    // about -4.999 and 5: depth 0 gives 5, which is distance 0.2.
    return {1 / proj.rows[3].z, -proj.rows[2].z / proj.rows[3].z};
}

bool scene::sees_box(const Planes& planes, const V3& box_min, const V3& box_max) {
    for (const V4& plane : planes) {
        // If even the corner farthest along the normal is outside, the whole box is. Only the sign
        // counts, so the normal's length does not matter. A box beyond an edge of the view may
        // still pass.
        const V3 farthest_inside = {plane.x >= 0 ? box_max.x : box_min.x, plane.y >= 0 ? box_max.y : box_min.y,
                                    plane.z >= 0 ? box_max.z : box_min.z};
        if (above(plane, farthest_inside) < 0) return false;
    }
    return true;
}

bool scene::sees(const Planes& planes, const V3& centre, float radius) {
    return std::ranges::all_of(planes, [&](const V4& plane) {
        constexpr float shortest_normal = 1e-12f;
        // Dividing by the normal's length gives a true distance to compare with the radius; the
        // lower limit avoids dividing by 0.
        return above(plane, centre) / std::max(qv_math::length(axis_of(plane)), shortest_normal) >= -radius;
    });
}

}  // namespace qv_scene
