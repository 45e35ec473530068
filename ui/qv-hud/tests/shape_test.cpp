/*
 * Checks how shape records become lines that can be rasterised. The records move a pen and choose
 * styles; shape::prepare sorts their edges by style, in a new group wherever new styles begin, and
 * shape::glyph makes closed outlines of them. Flattening then cuts curves into lines on the
 * canvas, and stroking turns lines into outlines with a width.
 */
#include "qv-hud/shape.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>

namespace qv_hud {
namespace {

using namespace qv_gfx_formats;
using testing::ElementsAre;
using testing::IsEmpty;

Seg straight(Point from, Point to) {
    return {.from = from, .to = to};
}

StyleChange move_to(std::int32_t x, std::int32_t y) {
    return {.move_to = StyleChange::Point{x, y}};
}

TEST(ShapeEdges, GoToTheStylesOnBothSidesAndAlongThem) {
    StyleChange first = move_to(10, 20);
    first.fill_style0 = 1;
    first.fill_style1 = 2;
    first.line_style = 1;
    StyleChange beyond;
    beyond.fill_style1 = 3;  // there are only two
    beyond.line_style = 0;
    StyleChange new_styles;
    new_styles.new_styles = std::make_shared<Styles>(Styles{{Rgba{}}, {}});
    StyleChange again;
    again.fill_style1 = 1;

    Shape shape;
    shape.styles = {{Rgba{}, Rgba{}}, {LineStyle{}}};
    // Styles count from 1, and 0 is none. The edge after `beyond` goes only to fill 1, since fill
    // 3 does not exist. New styles drop the choices made before, so the edge that follows them
    // goes nowhere, yet it moves the pen on to (22, 27).
    shape.records = {first,          Straight{5, 0}, Curved{0, 5, 5, 0}, beyond, Straight{1, 1}, new_styles,
                     Straight{1, 1}, again,          Straight{-2, 0}};
    const auto groups = shape::prepare(shape);

    const Seg line = straight({10, 20}, {15, 20}), back = straight({15, 20}, {10, 20});
    const Seg curve{Seg::Kind::curve, {15, 20}, {20, 25}, {15, 25}};
    const Seg curve_back{Seg::Kind::curve, {20, 25}, {15, 20}, {15, 25}};
    ASSERT_EQ(groups.size(), 2U);
    EXPECT_THAT(groups[0].fill_edges,
                ElementsAre(ElementsAre(back, curve_back, straight({21, 26}, {20, 25})), ElementsAre(line, curve)));
    EXPECT_THAT(groups[0].line_edges, ElementsAre(ElementsAre(line, curve)));
    EXPECT_THAT(groups[1].fill_edges, ElementsAre(ElementsAre(straight({22, 27}, {20, 27}))));
}

TEST(GlyphOutlines, AreClosedWhereTheFontLeavesThemOpen) {
    const std::vector<ShapeRecord> records{move_to(0, 0), Straight{4, 0}, Straight{0, 4}, StyleChange{.fill_style1 = 1},
                                           move_to(9, 9), Straight{1, 0}, Straight{-1, 0}};
    // The first outline gets a line from (4, 4) back to (0, 0). The second is back at its start by
    // itself and gets none.
    EXPECT_THAT(shape::glyph(records),
                ElementsAre(straight({0, 0}, {4, 0}), straight({4, 0}, {4, 4}), straight({4, 4}, {0, 0}),
                            straight({9, 9}, {10, 9}), straight({10, 9}, {9, 9})));
}

TEST(Flattening, CutsCurvesByTheirSizeOnTheCanvas) {
    const Seg curve{Seg::Kind::curve, {0, 0}, {1, 1}, {1, 0}};
    const auto pieces = [&](float scale) {
        return shape::flatten({&curve, 1}, Matrix{scale, 0, 0, scale, 0, 0}).size();
    };
    // The number of pieces is rounded down. Under the root stands twice the scale, so a scale of
    // 1000 would give 67 pieces without the limit.
    EXPECT_EQ(pieces(1.9F), 2U);   // 1.5 sqrt(3.8) = 2.9
    EXPECT_EQ(pieces(2.1F), 3U);   // 1.5 sqrt(4.2) = 3.1
    EXPECT_EQ(pieces(50), 15U);    // 1.5 sqrt(100)
    EXPECT_EQ(pieces(1000), 24U);  // never more

    const Matrix turned{0, 10, -10, 0, 5, 0};  // a quarter turn, ten times as large, moved
    const std::vector<Seg> edges{straight({1, 0}, {0, 0}), {Seg::Kind::curve, {0, 0}, {0.1F, 0.1F}, {0.1F, 0}}};
    const Point middle = turned({0.075F, 0.025F});
    const auto lines = shape::flatten(edges, turned);
    // One straight line and two pieces of the curve, whose size on the canvas is 1: 1.5 sqrt(2) =
    // 2.1. Its middle is 0.5 * (0.1, 0) + 0.25 * (0.1, 0.1) = (0.075, 0.025) before the turn.
    ASSERT_EQ(lines.size(), 3U);
    EXPECT_EQ(lines[0], (Line{{5, 10}, {5, 0}}));
    EXPECT_EQ(lines[1].from, (Point{5, 0}));
    EXPECT_NEAR(lines[1].to.x, middle.x, 1e-6);
    EXPECT_NEAR(lines[1].to.y, middle.y, 1e-6);
    EXPECT_EQ(lines[2].from, lines[1].to);
    EXPECT_EQ(lines[2].to, (Point{4, 1}));
}

TEST(Strokes, AreRectanglesAroundTheirLines) {
    const std::vector<Line> lines{{{2, 5}, {8, 5}}, {{3, 3}, {3, 3}}};  // the second has no length
    // The width goes to both sides, 5 - 1.5 and 5 + 1.5, and the ends are not lengthened. A line
    // without length has no direction to widen across, so it adds nothing.
    EXPECT_THAT(shape::stroke(lines, 1.5F), ElementsAre(Line{{2, 6.5F}, {8, 6.5F}}, Line{{8, 6.5F}, {8, 3.5F}},
                                                        Line{{8, 3.5F}, {2, 3.5F}}, Line{{2, 3.5F}, {2, 6.5F}}));
    EXPECT_THAT(shape::stroke({}, 1), IsEmpty());

    EXPECT_EQ(shape::half_pen_width({.width = 60}, 2), 3);     // 3 pixels, twice as large
    EXPECT_EQ(shape::half_pen_width({.width = 10}, 1), 0.5F);  // never thinner than a pixel
}

}  // namespace
}  // namespace qv_hud
