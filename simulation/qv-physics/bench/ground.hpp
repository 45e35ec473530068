#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "qv-physics/shape.hpp"

namespace qv_physics {

constexpr std::uint32_t ground_cells = 224;  // along x and along z: 100,352 triangles

// A square ground as large as a level's, whose lowest x and z are `start`. `height` tells how high it is at (x, z).
template <typename Height>
Mesh make_ground(float start, float cell_size, const Height& height) {
    std::vector<V3> vertices;
    std::vector<Mesh::Triangle> triangles;
    for (std::uint32_t row = 0; row <= ground_cells; ++row) {
        for (std::uint32_t column = 0; column <= ground_cells; ++column) {
            const float x = static_cast<float>(column) * cell_size + start;
            const float z = static_cast<float>(row) * cell_size + start;
            vertices.push_back({x, height(x, z), z});
            if (column == ground_cells || row == ground_cells) continue;
            const std::uint32_t corner = row * (ground_cells + 1) + column, above = corner + ground_cells + 1;
            triangles.push_back({corner, above, corner + 1});
            triangles.push_back({corner + 1, above, above + 1});
        }
    }
    return {std::move(vertices), std::move(triangles)};
}

}  // namespace qv_physics
