#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <variant>
#include <vector>

#include "qv-gfx-formats/reader.hpp"
#include "qv-gfx-formats/types.hpp"

// Outlines and what they are painted with. Numbers are the file's own; nothing is flattened here.
namespace qv_gfx_formats {

struct Gradient {
    enum class Kind : std::uint8_t { linear, radial, focal };
    struct Stop {
        Rgba color;
        std::uint8_t ratio;  // 0 to 255 along the gradient
    };

    Kind kind = Kind::linear;
    Matrix matrix;
    std::vector<Stop> stops;
    float focal_point = 0;  // of a focal one
};

struct BitmapFill {
    std::uint16_t bitmap_id = 0;
    Matrix matrix;
    bool smoothed = false;
    bool repeating = false;
};

using FillStyle = std::variant<Rgba, Gradient, BitmapFill>;

struct LineStyle {
    struct Extra {
        std::uint16_t flags = 0;           // caps, joins and what scales, as stored
        std::optional<float> miter_limit;  // of mitred joins
    };

    std::uint16_t width = 0;  // twips
    Rgba color;               // all zeros when a fill takes its place
    std::optional<Extra> extra;
    std::shared_ptr<const FillStyle> fill;
};

// Records name a style by its place in these lists, counted from 1; 0 is no style.
struct Styles {
    std::vector<FillStyle> fills;
    std::vector<LineStyle> lines;
};

// What follows is drawn with other styles, or begins elsewhere.
struct StyleChange {
    struct Point {
        std::int32_t x, y;
        bool operator==(const Point&) const = default;
    };

    std::optional<Point> move_to;  // twips, from the shape's origin
    std::optional<std::uint16_t> fill_style0, fill_style1, line_style;
    std::shared_ptr<const Styles> new_styles;  // in place of those so far
};
// Twips, from where the one before ended.
struct Straight {
    std::int32_t dx, dy;
};
struct Curved {
    std::int32_t control_dx, control_dy;
    std::int32_t anchor_dx, anchor_dy;  // from the control point
};
using ShapeRecord = std::variant<StyleChange, Straight, Curved>;

struct Shape {
    struct Edge {
        Rect bounds;             // without the width of lines
        std::uint8_t flags = 0;  // 4: fills by winding rule
    };

    std::uint16_t id = 0;
    std::uint8_t version = 1;  // 1 to 4
    Rect bounds;
    std::optional<Edge> edge;  // in version 4
    Styles styles;
    std::vector<ShapeRecord> records;
};

namespace shape {

Shape define_shape(Reader& in, int version);
Styles styles(Reader& in, int version);
FillStyle fill_style(Reader& in, bool with_alpha);
Gradient gradient(Reader& in, bool with_alpha, Gradient::Kind kind);

// Records up to the end record, which is not kept. The widths of style numbers may change on the way.
std::vector<ShapeRecord> records(Reader& in, int fill_bits, int line_bits, int version);
std::vector<ShapeRecord> glyph(Reader& in);  // of a font

}  // namespace shape
}  // namespace qv_gfx_formats
