#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "qv-engine/view.hpp"

namespace qv_render {

// Four columns of four.
using Matrix = std::array<std::array<float, 4>, 4>;

struct TargetDesc {
    std::uint32_t width = 0, height = 0;
    qv_engine::view::Keep keep = qv_engine::view::Keep::Horizontal;
};

struct Camera {
    float vertical_fov = 1;  // radians
    float near = 0.1f, far = 1000;

    // Looks along +z; depth runs from 0 at the near plane to 1 at the far one, and w is the view-space z.
    Matrix projection(const TargetDesc& target) const;
};

namespace frame {

std::array<float, 4> project(const Matrix& matrix, const std::array<float, 4>& vector);
std::span<const std::byte> matrix_bytes(const Matrix& matrix);  // for a uniform buffer

}  // namespace frame

}  // namespace qv_render
