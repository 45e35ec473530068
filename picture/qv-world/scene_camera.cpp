/*
 * Converts a camera pose into the view and projection matrices for a target of a given size. Both
 * are built for row vectors, with the translation in the last row.
 */
#include "qv-world/scene_camera.hpp"

#include <algorithm>

#include "qv-engine/view.hpp"

namespace qv_world {

qv_scene::Camera scene_camera(const qv_camera::Camera& pose, std::uint32_t width, std::uint32_t height) {
    const float aspect = qv_engine::view::aspect(width, height);
    const auto extents = qv_engine::view::extents(pose.fov_16_to_9, aspect, qv_engine::view::Keep::Horizontal);
    // Keeps the near plane at 0.2 m or beyond; a far distance of 0 or less becomes 1000 m.
    const float near = std::max(pose.near_clip, 0.2f);
    const float far = pose.far_clip > 0 ? pose.far_clip : 1000;

    // The basis holds the side opposite to the matrix's x axis.
    const qv_math::V3 right = -pose.basis.side, &up = pose.basis.up, &forward = pose.basis.forward;
    qv_scene::Camera camera = {.position = pose.position};
    camera.view.rows[0] = {right.x, up.x, forward.x, 0};
    camera.view.rows[1] = {right.y, up.y, forward.y, 0};
    camera.view.rows[2] = {right.z, up.z, forward.z, 0};
    camera.view.rows[3] = {-dot(right, pose.position), -dot(up, pose.position), -dot(forward, pose.position), 1};
    camera.proj.rows[0] = {2 / extents.width, 0, 0, 0};
    camera.proj.rows[1] = {0, 2 / extents.height, 0, 0};
    // Depth runs from 0 at the near plane to 1 at the far one, and w takes the distance ahead: at
    // z = near the terms cancel, at z = far they give far / far.
    camera.proj.rows[2] = {0, 0, far / (far - near), 1};
    camera.proj.rows[3] = {0, 0, -near * far / (far - near), 0};
    return camera;
}

}  // namespace qv_world
