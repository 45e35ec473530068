/*
 * Turns shape records into edges, and edges into straight lines in canvas pixels. prepare() and
 * glyph() both walk the records with a pen that each edge moves on, so a record means nothing
 * without those before it. The first sorts the edges by style into groups, the second joins them
 * into closed outlines. flatten() takes such edges through a matrix and splits the curves, and
 * stroke() widens its lines into rectangles. Nothing is kept between calls.
 */
#include "qv-hud/shape.hpp"

#include <algorithm>
#include <cmath>
#include <variant>

#include "qv-base/numbers.hpp"

namespace qv_hud::shape {
namespace {

using qv_gfx_formats::Curved;
using qv_gfx_formats::ShapeRecord;
using qv_gfx_formats::Straight;
using qv_gfx_formats::StyleChange;

Point moved(const Point& from, std::int32_t dx, std::int32_t dy) {
    return {from.x + static_cast<float>(dx), from.y + static_cast<float>(dy)};
}

Point point(const StyleChange::Point& twips) {
    return {static_cast<float>(twips.x), static_cast<float>(twips.y)};
}

// The edge that a record, which is no style change, draws from where the pen is.
Seg edge(const Point& pen, const ShapeRecord& record) {
    if (const auto* straight = std::get_if<Straight>(&record)) {
        return {.from = pen, .to = moved(pen, straight->dx, straight->dy)};
    }
    // Both callers handle style changes before they come here; std::get would throw on one.
    const auto& curved = std::get<Curved>(record);
    const Point control = moved(pen, curved.control_dx, curved.control_dy);
    // The end counts from the control point, not from the pen. From (0, 0), a control delta of
    // (10, 0) and an anchor delta of (0, 10) end at (10, 10).
    const Point to = moved(control, curved.anchor_dx, curved.anchor_dy);
    return {.kind = Seg::Kind::curve, .from = pen, .to = to, .control = control};
}

float distance(const Point& a, const Point& b) {
    const float dx = b.x - a.x, dy = b.y - a.y;
    return std::sqrt(dx * dx + dy * dy);
}

}  // namespace

std::vector<Group> prepare(const qv_gfx_formats::Shape& shape) {
    std::vector<Group> groups;
    // This first group makes groups.back() valid for every edge below, even when no record brings
    // new styles.
    groups.emplace_back(shape.styles.fills, shape.styles.lines);
    Point pen;
    std::size_t fill0 = 0, fill1 = 0, line = 0;  // counted from 1; 0 is none

    const auto append = [](std::vector<std::vector<Seg>>& edges, std::size_t style, const Seg& seg) {
        // A style number beyond the list drops the edge, as 0 does: with three fills, 3 goes to
        // edges[2] and 4 nowhere.
        if (style >= 1 && style <= edges.size()) edges[style - 1].push_back(seg);
    };
    for (const ShapeRecord& record : shape.records) {
        if (const auto* change = std::get_if<StyleChange>(&record)) {
            if (change->new_styles) {
                groups.emplace_back(change->new_styles->fills, change->new_styles->lines);
                // The old numbers would pick unrelated entries of the new lists. They must be
                // reset before the lines below, since the same record may already choose from the
                // new lists.
                fill0 = fill1 = line = 0;
            }
            if (change->move_to) pen = point(*change->move_to);
            // A record carries only what it changes, so the other selections stay.
            fill0 = change->fill_style0.value_or(fill0);
            fill1 = change->fill_style1.value_or(fill1);
            line = change->line_style.value_or(line);
            continue;
        }
        // Fill 1 lies on one side of the edge and fill 0 on the other, so it runs around them in opposite directions.
        const Seg seg = edge(pen, record);
        // The control point stays: a quadratic curve with its ends swapped runs through the same
        // points backwards.
        Seg reversed = seg;
        std::swap(reversed.from, reversed.to);
        append(groups.back().fill_edges, fill1, seg);
        append(groups.back().fill_edges, fill0, reversed);
        append(groups.back().line_edges, line, seg);
        pen = seg.to;
    }
    return groups;
}

std::vector<Seg> glyph(std::span<const ShapeRecord> records) {
    std::vector<Seg> outline;
    Point pen, start;
    const auto close = [&] {
        // A contour that already ends at its start gets no extra line.
        if (pen != start) outline.push_back({.from = pen, .to = start});
    };
    for (const ShapeRecord& record : records) {
        if (const auto* change = std::get_if<StyleChange>(&record)) {
            if (!change->move_to) continue;
            // Must come before the move, which overwrites both the pen and the start that the
            // closing line needs.
            close();
            pen = start = point(*change->move_to);
        } else {
            outline.push_back(edge(pen, record));
            pen = outline.back().to;
        }
    }
    close();
    return outline;
}

std::vector<Line> flatten(std::span<const Seg> edges, const Matrix& to_canvas) {
    std::vector<Line> lines;
    lines.reserve(edges.size());
    for (const Seg& seg : edges) {
        const Point p0 = to_canvas(seg.from), p2 = to_canvas(seg.to);
        if (seg.kind == Seg::Kind::straight) {
            lines.push_back({p0, p2});
            continue;
        }
        const Point p1 = to_canvas(seg.control);
        // The two legs to and from the control point are at least as long as the curve. Legs of 50
        // pixels each give sqrt(100) * 1.5 = 15 pieces; legs of 200 would give 30 and are held at
        // 24.
        const float wanted = std::sqrt(distance(p0, p1) + distance(p1, p2)) * 1.5f;
        const int pieces = std::clamp(qv_base::to_int<int>(wanted), 2, 24);
        Point from = p0;
        for (int piece = 1; piece <= pieces; ++piece) {
            // At the last piece t is exactly 1, which yields p2 itself, so the next edge joins
            // without a gap.
            const Point to = on_curve(p0, p1, p2, static_cast<float>(piece) / static_cast<float>(pieces));
            lines.push_back({from, to});
            from = to;
        }
    }
    return lines;
}

std::vector<Line> stroke(std::span<const Line> lines, float half_width) {
    std::vector<Line> outline;
    outline.reserve(lines.size() * 4);
    for (const auto& [p0, p1] : lines) {
        const float length = distance(p0, p1);
        // Without this a line of no length would divide by zero. It leaves no mark, not even a
        // dot.
        if (length < 1e-6f) continue;
        // The line's direction, turned by a quarter and half_width long: from (0, 0) to (10, 0)
        // with a half width of 1 it is (0, 1), and the rectangle spans y from -1 to 1.
        const float nx = -(p1.y - p0.y) / length * half_width, ny = (p1.x - p0.x) / length * half_width;
        const Point left0{p0.x + nx, p0.y + ny}, right0{p0.x - nx, p0.y - ny};
        const Point left1{p1.x + nx, p1.y + ny}, right1{p1.x - nx, p1.y - ny};
        outline.insert(outline.end(), {{left0, left1}, {left1, right1}, {right1, right0}, {right0, left0}});
    }
    return outline;
}

float half_pen_width(const qv_gfx_formats::LineStyle& style, float scale) {
    // Twenty twips are a pixel. A width of 60 at scale 2 gives 60 / 20 * 2 / 2 = 3; a width of 10
    // at scale 1 gives 0.25 and is raised to 0.5.
    return std::max(static_cast<float>(style.width) / 20 * scale / 2, 0.5f);
}

}  // namespace qv_hud::shape
