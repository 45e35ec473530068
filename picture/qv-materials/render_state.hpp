#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "qv-assets/model.hpp"
#include "qv-gpu/pipeline.hpp"
#include "qv-shader/ir.hpp"

namespace qv_materials {

// A field of a model's vertices, in the codes of Direct3D 9 vertex declarations.
struct VertexElement {
    std::uint16_t stream = 0;
    std::uint16_t offset = 0;
    std::uint8_t usage_index = 0;
    std::uint8_t type = 0;
    std::uint8_t usage = 0;
};

// How a model's vertices feed a vertex shader.
struct VertexLayout {
    struct MissingInput {
        std::uint8_t usage = 0;
        std::uint8_t usage_index = 0;
        std::uint32_t reg = 0;
    };
    std::vector<qv_gpu::VertexAttribute> attributes;  // all from one vertex buffer
    std::vector<MissingInput> missing;                // inputs for which the vertices have no field
    std::uint32_t spare_elements = 0;                 // fields that the shader does not read
    std::uint32_t unsupported = 0;                    // fields that it would read, in a format that GPUs do not know
};

namespace render_state {

std::vector<VertexElement> vertex_elements(const qv_assets::model::Decl& decl);
VertexLayout vertex_layout(std::span<const VertexElement> elements, const qv_shader::Shader& vertex_shader);

}  // namespace render_state
}  // namespace qv_materials
