#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "qv-gfx-formats/file.hpp"
#include "qv-gfx-vm/render.hpp"
#include "qv-hud/paint.hpp"
#include "qv-hud/shape.hpp"
#include "qv-hud/text.hpp"

namespace qv_hud {

struct RenderOptions {
    std::optional<Color> placeholder;  // fills shapes whose bitmap is missing; without it they are not drawn

    bool operator==(const RenderOptions&) const = default;
};

struct RenderStats {
    std::uint64_t bitmap_fills = 0;    // with or without their bitmap
    std::uint64_t missing_glyphs = 0;  // letters that a text's font does not have
    std::uint64_t nodes = 0;

    RenderStats& operator+=(const RenderStats& other);
    bool operator==(const RenderStats&) const = default;
};

// One fill, line or text as it meets a canvas, or a piece of it.
struct Part {
    Tile tile;
    Paint paint;
    std::size_t cost;  // of drawing it, in pixels
};

// What a movie's characters look like: the half of its file that scripts never see.
class Artwork {
public:
    Artwork(const qv_gfx_formats::GfxFile& file, const FontLib& library);

    // All that a node paints on a canvas of this size, from back to front. For a mask these are the areas that it lets
    // be seen, and their paint means nothing.
    std::vector<Part> parts(const qv_gfx_vm::Node& node, const Matrix& to_canvas, int width, int height,
                            const RenderOptions& options, RenderStats& stats) const;

    // Of a shape or a text field, in twips; null for what has none.
    const qv_gfx_formats::Rect* bounds(const qv_gfx_vm::NodeKind& kind) const;

    const Fonts& fonts() const { return fonts_; }

    Bitmaps bitmaps;
    std::shared_ptr<const Localizer> localizer;  // null for none

private:
    struct PreparedShape {
        std::vector<Group> groups;
        qv_gfx_formats::Rect bounds;
    };

    std::unordered_map<std::uint16_t, PreparedShape> shapes_;  // by character id, as are the others
    std::unordered_map<std::uint16_t, std::shared_ptr<const qv_gfx_formats::EditText>> fields_;
    Fonts fonts_;
};

}  // namespace qv_hud
