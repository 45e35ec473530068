#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <variant>
#include <vector>

#include "qv-gfx-vm/clip.hpp"

// A movie as a flat list of things to draw, from back to front. It stays valid while the movie runs on.
namespace qv_gfx_vm {

struct ShapeNode {
    std::uint16_t character_id;

    bool operator==(const ShapeNode&) const = default;
};
struct TextNode {
    TextRef text;
    std::uint16_t character_id;  // the text field that says how it looks

    bool operator==(const TextNode& other) const {
        return character_id == other.character_id && text.view() == other.text.view();
    }
};
struct DrawingNode {
    Drawing commands;

    bool operator==(const DrawingNode&) const = default;  // a drawing that somebody holds is copied before it changes
};
using NodeKind = std::variant<ShapeNode, TextNode, DrawingNode>;

using MaskIds = std::shared_ptr<const std::vector<std::uint32_t>>;  // null for none

struct Node {
    NodeKind kind;
    std::array<float, 6> matrix;        // a, b, c, d, tx, ty: x' = a x + c y + tx, y' = b x + d y + ty, in pixels
    std::array<float, 3> mult;          // red, green, blue
    float alpha;                        // 0 and up
    std::array<float, 3> add;           // 0 to 255 is a whole colour
    std::uint8_t blend;                 // 3 multiply, 8 add, 9 subtract
    Filters filters;                    // the outermost clip's first
    MaskIds masks;                      // that hide what lies outside them, the outermost first
    std::optional<std::uint32_t> mask;  // the mask that this node is a part of; it is not drawn itself

    bool operator==(const Node& other) const;  // looks the same
};

}  // namespace qv_gfx_vm
