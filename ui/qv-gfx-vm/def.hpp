#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <variant>
#include <vector>

#include "qv-gfx-formats/file.hpp"
#include "qv-gfx-vm/code.hpp"

// A movie as the machine plays it: made once when it is loaded, never changed afterwards, and shared by all that use
// it.
namespace qv_gfx_vm {

struct PlaceOp {
    std::shared_ptr<const qv_gfx_formats::Place> place;
};
struct RemoveOp {
    std::uint16_t depth;
};
struct ScriptOp {
    std::shared_ptr<const Code> code;
};
using Op = std::variant<PlaceOp, RemoveOp, ScriptOp>;

struct Timeline {
    std::vector<std::vector<Op>> frames;                        // at least one; frame 1 is the first
    std::vector<std::pair<std::string, std::uint32_t>> labels;  // with their frames

    static std::shared_ptr<const Timeline> build(std::span<const qv_gfx_formats::Tag> tags, Names& names);

    std::uint32_t frame_count() const { return static_cast<std::uint32_t>(frames.size()); }
    std::optional<std::uint32_t> label(std::string_view name) const;  // the first of that name, whatever the case
};

// What a clip can be made from.
struct SpriteChar {
    std::shared_ptr<const Timeline> timeline;
};
struct TextChar {
    std::shared_ptr<const qv_gfx_formats::EditText> field;
};
struct ShapeChar {};  // also morphing shapes and buttons: they are only drawn
using Char = std::variant<SpriteChar, TextChar, ShapeChar>;

struct Bounds {  // pixels
    double x_min, y_min, x_max, y_max;
};

struct MovieDef {
    std::vector<std::shared_ptr<const Code>> init_code;  // to run before the first frame
    std::shared_ptr<const Timeline> timeline;
    std::unordered_map<std::uint16_t, Char> characters;
    std::unordered_map<std::string, std::uint16_t> exports;  // characters by the names that scripts attach them by
    std::unordered_map<std::string, std::pair<std::uint16_t, std::uint16_t>> image_sizes;  // pixels
    std::unordered_map<std::uint16_t, Bounds> bounds;                                      // of shapes and text fields
    float frame_rate = 0;

    MovieDef(const qv_gfx_formats::GfxFile& file, Names& names);
};

namespace def {

struct Decomposed {
    double x, y;              // pixels
    double x_scale, y_scale;  // percent
    double rotation;          // degrees

    bool operator==(const Decomposed&) const = default;
};
Decomposed decompose(const qv_gfx_formats::Matrix& matrix);
double alpha_percent(const qv_gfx_formats::ColorTransform& transform);

}  // namespace def
}  // namespace qv_gfx_vm
