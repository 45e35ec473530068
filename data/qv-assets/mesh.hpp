#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "qv-assets/model.hpp"

// A model's nodes as plain triangle meshes, for tools that look at a model without drawing it.
namespace qv_assets::model {

struct Mesh {
    std::span<const std::uint8_t> vertices;  // in the model's buffer data
    std::uint32_t stride = 0;
    std::vector<std::uint16_t> indices;  // three for each triangle, all below the number of vertices

    std::size_t node = 0;  // index in Model::nodes
    std::uint32_t decl = 0;
    float fit = 0;  // share of the used vertices that lie in the node's box, or nearly; 0 when they have no position

    std::span<const std::uint8_t> vertex(std::size_t index) const { return vertices.subspan(index * stride, stride); }
    bytes::Result<std::vector<qv_math::V3>> positions(const Decl& declaration) const;
    // The box round the vertices that the triangles use; inside out when there are none.
    bytes::Result<qv_math::Aabb> used_extent(const Decl& declaration) const;
};

// `data` is the model's buffer data. Nodes whose vertices or indices do not lie in it are left out.
std::vector<Mesh> meshes(const Model& model, std::span<const std::uint8_t> data);

// The box round all groups that are drawn, or round all there are when none is.
std::optional<qv_math::Aabb> header_box(const Model& model);

// One position for each whole vertex.
bytes::Result<std::vector<qv_math::V3>> decode_positions(std::span<const std::uint8_t> vertices, std::uint32_t stride,
                                                         const Decl& declaration);

}  // namespace qv_assets::model
