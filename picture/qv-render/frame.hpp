#pragma once

#include <cstdint>

#include "qv-engine/view.hpp"
#include "qv-math/matrix.hpp"

namespace qv_render {

struct TargetDesc {
    std::uint32_t width = 0, height = 0;
    qv_engine::view::Keep keep = qv_engine::view::Keep::Horizontal;
};

struct Camera {
    float vertical_fov = 1;  // radians
    float near = 0.1f, far = 1000;

    // Looks along +z; depth runs from 0 at the near plane to 1 at the far one, and w is the view-space z.
    qv_math::M4 projection(const TargetDesc& target) const;
};

}  // namespace qv_render
