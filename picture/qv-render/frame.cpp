/*
 * Builds the projection matrix from the view extents that suit the target's shape.
 */
#include "qv-render/frame.hpp"

namespace qv_render {

qv_math::M4 Camera::projection(const TargetDesc& target) const {
    const auto aspect = qv_engine::view::aspect(target.width, target.height);
    const auto [width, height] = qv_engine::view::extents(vertical_fov, aspect, target.keep);
    // Far must differ from near, or this divides by zero.
    const float depth_scale = far / (far - near);
    return {{{2 / width, 0, 0, 0}, {0, 2 / height, 0, 0}, {0, 0, depth_scale, 1}, {0, 0, -near * depth_scale, 0}}};
}

}  // namespace qv_render
