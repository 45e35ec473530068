#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "qv-gfx-formats/tags.hpp"
#include "qv-gfx-vm/def.hpp"
#include "qv-gfx-vm/value.hpp"

// A playing movie is a tree of clips: the root, what timelines place frame by frame, and what scripts add.
namespace qv_gfx_vm {

using Filters = std::shared_ptr<const std::vector<qv_gfx_formats::Filter>>;  // null for none

// What a placement says about a clip. Parts that it leaves out change nothing.
struct Xf {
    Filters filters;
    std::optional<qv_gfx_formats::Matrix> matrix;
    std::optional<qv_gfx_formats::ColorTransform> color_transform;
    std::optional<std::uint16_t> clip_depth;
    std::optional<std::uint8_t> blend_mode;
};

// What the last placements made of a clip.
struct PlaceState {
    Filters filters;
    std::optional<qv_gfx_formats::Matrix> matrix;
    std::optional<qv_gfx_formats::ColorTransform> color_transform;
    double x_scale = 0, y_scale = 0, rotation = 0;  // of that matrix: a script that changes them drops its skew
    std::optional<std::uint16_t> clip_depth;        // masks its siblings up to this depth
    std::uint8_t blend_mode = 0;
};

// Colours that a script gave a clip: red, green, blue and alpha.
struct ScriptColor {
    std::array<double, 4> mult{1, 1, 1, 1};
    std::array<double, 4> add{};
};

// One call of a drawing method, such as "lineTo" with 10 and 20.
struct DrawingCommand {
    std::string name;
    std::vector<double> args;
};
// Drawing begins behind the last "clear", with the pen at (0, 0).
using Drawing = std::shared_ptr<const std::vector<DrawingCommand>>;

struct Clip {
    enum class Kind : std::uint8_t { sprite, text, static_ };

    Kind kind = Kind::sprite;
    bool is_playing = true;
    bool is_visible = true;
    bool is_from_timeline = false;  // else a script made it
    bool is_removed = false;
    bool is_free = false;  // the place may be given to another clip; `parent` is the next free one
    bool is_marked = false;
    std::uint16_t character_id = 0;
    std::int32_t depth = 0;
    std::uint32_t current_frame = 1;  // counted from 1
    std::uint32_t level = 0;          // in the tree; the root's is 0
    std::uint64_t number = 0;         // how many clips the movie had made before this one
    ClipId parent = no_id;
    ObjId object = no_id;  // holds its variables
    TextRef name;          // empty for an unnamed placement
    std::shared_ptr<const Timeline> timeline;

    double x = 0, y = 0;                  // pixels
    double x_scale = 100, y_scale = 100;  // percent
    double rotation = 0;                  // degrees
    double alpha = 100;                   // percent
    PlaceState placement;
    std::optional<ScriptColor> script_color;

    std::shared_ptr<std::vector<DrawingCommand>> drawing;
    std::size_t last_clear = 0;  // behind which command the drawing begins

    std::map<std::int32_t, ClipId> children;  // by depth
};

namespace clip {

Xf transform_of(const std::shared_ptr<const qv_gfx_formats::Place>& place);
std::string strip_tags(std::string_view text);  // the letters of an HTML text

}  // namespace clip
}  // namespace qv_gfx_vm
