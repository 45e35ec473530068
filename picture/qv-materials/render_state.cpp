/*
 * Fits the vertex data of a model to the inputs of a vertex shader. vertex_elements first reduces
 * the codes of a declaration to known ones, then vertex_layout looks for the element that feeds
 * each input and translates its type into a GPU format. What does not fit is reported in the
 * layout and does not stop the work.
 */
#include "qv-materials/render_state.hpp"

#include <algorithm>
#include <optional>

namespace qv_materials::render_state {

namespace {

// Codes of Direct3D 9 vertex declarations that need a word.
constexpr std::uint8_t type_ubyte4n = 8, type_dec3n = 14, type_float16_4 = 16, type_none = 17;
constexpr std::uint8_t usage_position = 0, usage_transformed_position = 9, last_usage = 13;

// Codes above 16 become 17, for which there is no format, and 14 is treated as 8. The result is at
// most 17, so it fits the byte.
std::uint8_t known_type(std::uint32_t type) {
    if (type > type_float16_4) return type_none;
    return type == type_dec3n ? type_ubyte4n : static_cast<std::uint8_t>(type);
}

// Usage 5 stays 5, while 9 and anything above 13 become 0, the position.
std::uint8_t known_usage(std::uint32_t usage) {
    const bool is_known = usage <= last_usage && usage != usage_transformed_position;
    return is_known ? static_cast<std::uint8_t>(usage) : usage_position;
}

// Of the codes that known_type lets through, 5, 6, 7, 13 and 17 have no format here; vertex_layout
// counts them as unsupported.
std::optional<qv_gpu::VertexFormat> gpu_format(std::uint8_t type) {
    using enum qv_gpu::VertexFormat;
    switch (type) {
        case 0:
            return Float32;
        case 1:
            return Float32x2;
        case 2:
            return Float32x3;
        case 3:
            return Float32x4;
        case 4:
            // Direct3D 9 keeps a colour with blue in the lowest byte, hence the other order of
            // channels than for type 8.
            return Unorm8x4Bgra;  // a colour
        case type_ubyte4n:
            return Unorm8x4;
        case 9:
            return Snorm16x2;
        case 10:
            return Snorm16x4;
        case 11:
            return Unorm16x2;
        case 12:
            return Unorm16x4;
        case 15:
            return Float16x2;
        case type_float16_4:
            return Float16x4;
        default:
            return std::nullopt;
    }
}

}  // namespace

// The order of the declaration is kept, and each element stays, even one whose type has no format.
std::vector<VertexElement> vertex_elements(const qv_assets::model::Decl& decl) {
    std::vector<VertexElement> elements;
    for (const qv_assets::model::Element& element : decl.elements) {
        elements.push_back({.stream = static_cast<std::uint16_t>(element.stream),
                            .offset = static_cast<std::uint16_t>(element.offset),
                            .usage_index = static_cast<std::uint8_t>(element.usage_index),
                            .type = known_type(element.type),
                            .usage = known_usage(element.usage)});
    }
    return elements;
}

// Each input of the shader ends up in exactly one place: among the attributes, among the missing,
// or in the unsupported count. Declarations of other register files are passed over.
VertexLayout vertex_layout(std::span<const VertexElement> elements, const qv_shader::Shader& vertex_shader) {
    VertexLayout layout;
    std::vector<bool> is_used(elements.size());
    for (const qv_shader::Decl& input : vertex_shader.decls) {
        if (input.file != qv_shader::File::Input) continue;
        // Usage and usage index together identify an element; if two elements share both, the
        // first one is taken.
        const auto element = std::ranges::find_if(elements, [&](const VertexElement& candidate) {
            return candidate.usage == input.usage && candidate.usage_index == input.usage_index;
        });
        if (element == elements.end()) {
            layout.missing.push_back({input.usage, input.usage_index, input.reg});
            continue;
        }
        // Marked before the format is known, so an element of an unsupported type does not count
        // as spare as well.
        is_used[static_cast<std::size_t>(element - elements.begin())] = true;
        if (const auto format = gpu_format(element->type)) {
            layout.attributes.push_back({.location = input.reg, .format = *format, .offset = element->offset});
        } else {
            ++layout.unsupported;
        }
    }
    // Spare are the elements that no input asked for: with five elements and inputs that match
    // three of them, two.
    layout.spare_elements = static_cast<std::uint32_t>(std::ranges::count(is_used, false));
    return layout;
}

}  // namespace qv_materials::render_state
