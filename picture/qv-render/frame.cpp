#include "qv-render/frame.hpp"

namespace qv_render {

Matrix Camera::projection(const TargetDesc& target) const {
    const auto aspect = qv_engine::view::aspect(target.width, target.height);
    const auto [width, height] = qv_engine::view::extents(vertical_fov, aspect, target.keep);
    const float depth_scale = far / (far - near);
    return {{{2 / width, 0, 0, 0}, {0, 2 / height, 0, 0}, {0, 0, depth_scale, 1}, {0, 0, -near * depth_scale, 0}}};
}

std::array<float, 4> frame::project(const Matrix& matrix, const std::array<float, 4>& vector) {
    std::array<float, 4> result{};
    for (std::size_t column = 0; column < 4; ++column) {
        for (std::size_t row = 0; row < 4; ++row) result[row] += matrix[column][row] * vector[column];
    }
    return result;
}

std::span<const std::byte> frame::matrix_bytes(const Matrix& matrix) {
    return std::as_bytes(std::span(matrix));
}

}  // namespace qv_render
