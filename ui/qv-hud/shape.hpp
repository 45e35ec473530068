#pragma once

#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "qv-gfx-formats/shape.hpp"
#include "qv-hud/matrix.hpp"

// Outlines of shapes and letters, on their way from the file's records to straight lines in the canvas's pixels.
namespace qv_hud {

// One edge of an outline, in the unit of its source: twips for shapes, font units for letters, pixels for drawings.
struct Seg {
    enum class Kind : std::uint32_t { straight, curve };

    Kind kind = Kind::straight;
    Point from, to;
    Point control;  // of a curve, which is quadratic

    bool operator==(const Seg&) const = default;
};

// A straight line in the canvas's pixels, y growing downwards.
struct Line {
    Point from, to;

    bool operator==(const Line&) const = default;
};

// The part of a shape that is drawn with one list of styles. Each style has its edges: those of a fill enclose what it
// fills, those of a line are drawn along.
struct Group {
    std::vector<qv_gfx_formats::FillStyle> fills;
    std::vector<qv_gfx_formats::LineStyle> lines;
    std::vector<std::vector<Seg>> fill_edges;
    std::vector<std::vector<Seg>> line_edges;

    Group(std::vector<qv_gfx_formats::FillStyle> fill_styles, std::vector<qv_gfx_formats::LineStyle> line_styles)
        : fills(std::move(fill_styles)),
          lines(std::move(line_styles)),
          fill_edges(fills.size()),
          line_edges(lines.size()) {}
};

namespace shape {

// A shape's edges by style: groups from back to front, at least one.
std::vector<Group> prepare(const qv_gfx_formats::Shape& shape);

// A letter of a font as closed outlines, all with the same fill.
std::vector<Seg> glyph(std::span<const qv_gfx_formats::ShapeRecord> records);

// The edges as `to_canvas` shows them, in their order. Large curves get more pieces than small ones.
std::vector<Line> flatten(std::span<const Seg> edges, const Matrix& to_canvas);

// The point of a quadratic curve at `t`, which runs from 0 to 1 along it.
inline Point on_curve(const Point& from, const Point& control, const Point& to, float t) {
    const float u = 1 - t;
    return {u * u * from.x + 2 * u * t * control.x + t * t * to.x,
            u * u * from.y + 2 * u * t * control.y + t * t * to.y};
}

// Flattened edges as a pen of twice `half_width` pixels draws them: a closed rectangle for each, without joins or caps.
// Lines of a shape are drawn with half_pen_width.
std::vector<Line> stroke(std::span<const Line> lines, float half_width);

// Half of a line style's width on the canvas, never less than half a pixel. `scale` is that of the node's transform.
float half_pen_width(const qv_gfx_formats::LineStyle& style, float scale);

}  // namespace shape
}  // namespace qv_hud
