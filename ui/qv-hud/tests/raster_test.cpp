/*
 * Checks the way from outlines to pixels: lines become a tile of coverage, tiles are gathered in
 * masks, and colours put on a canvas come out as overlay pictures or are resolved onto what lies
 * below. Coverage is compared with areas worked out by a second, slower method, and blending with
 * bytes worked out by hand. The kept canvas is compared with a fresh one for each frame, with only
 * the areas it reports as changed copied over, as an uploader would do.
 */
#include "qv-hud/raster.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <random>

#include "testing.hpp"

namespace qv_hud {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::ElementsAreArray;

TEST(Coverage, IsTheShareOfEachPixelThatIsEnclosed) {
    const auto triangle = raster::cover(10, 10, closed({{0, 0}, {1, 0}, {0, 1}}));
    ASSERT_TRUE(triangle);
    // The tile is only as large as the shape's bounds on the canvas, here one pixel out of a
    // hundred.
    EXPECT_THAT(triangle->coverage, ElementsAre(0.5F));

    // A hole runs the other way round.
    const auto frame = raster::cover(10, 10, box(0, 0, 4, 4) + closed({{1, 1}, {1, 3}, {3, 3}, {3, 1}}));
    ASSERT_TRUE(frame);
    // The outline encloses 16 pixels and the hole takes away 2 by 2 of them. The two directions
    // cancel each other out there, so a hole that ran the same way as its frame would be filled.
    EXPECT_EQ(std::ranges::count(frame->coverage, 1.0F), 12);
    EXPECT_EQ(std::ranges::count(frame->coverage, 0.0F), 4);

    const auto twice = raster::cover(10, 10, box(0, 0, 4, 4) + box(2, 0, 6, 4));
    ASSERT_TRUE(twice);
    // The boxes overlap between x = 2 and x = 4. Being enclosed twice must not give more than full
    // coverage.
    EXPECT_THAT(twice->coverage, Each(1.0F));

    const auto from_outside = raster::cover(10, 10, box(-10, 2, 4, 6));
    ASSERT_TRUE(from_outside);
    // What lies left of the canvas is cut off, but it must still count for the pixels to its
    // right: the left edge is at -10, and the 4 by 4 pixels that remain are fully covered.
    EXPECT_EQ(from_outside->x, 0);
    EXPECT_EQ(from_outside->y, 2);
    EXPECT_EQ(from_outside->width, 4);
    EXPECT_THAT(from_outside->coverage, ElementsAreArray(std::vector<float>(16, 1)));
}

// The area of what is left of a polygon between `low` and `high`, along x and then along y: corner by corner, with no
// regard to speed.
double area_inside(std::vector<std::array<double, 2>> corners, std::array<int, 2> pixel) {
    for (int axis = 0; axis < 2; ++axis) {
        // Cuts at the lower side of the pixel first and then at the upper one. The sign turns the
        // comparison round, so that `inside` is positive on the side to be kept both times.
        for (const double side : {1.0, -1.0}) {
            const double limit = side > 0 ? pixel[axis] : pixel[axis] + 1;
            const auto inside = [&](const auto& p) { return side * (p[axis] - limit); };
            std::vector<std::array<double, 2>> kept;
            for (std::size_t i = 0; i < corners.size(); ++i) {
                const auto &a = corners[i], &b = corners[(i + 1) % corners.size()];
                if (inside(a) >= 0) kept.push_back(a);
                // An edge with both ends on the same side has no crossing. Past this line the two
                // distances differ in sign, so the division below is never by zero: with 1 and -3
                // the crossing is at t = 0.25.
                if ((inside(a) >= 0) == (inside(b) >= 0)) continue;
                const double t = inside(a) / (inside(a) - inside(b));
                kept.push_back({a[0] + (b[0] - a[0]) * t, a[1] + (b[1] - a[1]) * t});
            }
            corners = kept;
        }
    }
    // The shoelace formula gives twice the area, with a sign that depends on the direction of the
    // corners. If nothing was kept, the sum stays 0.
    double twice = 0;
    for (std::size_t i = 0; i < corners.size(); ++i) {
        const auto &a = corners[i], &b = corners[(i + 1) % corners.size()];
        twice += a[0] * b[1] - a[1] * b[0];
    }
    return std::abs(twice) / 2;
}

TEST(Coverage, IsExactForAnyTriangle) {
    // The fixed seed gives the same 200 triangles in each run, so a round named in a failure can
    // be repeated. The corners lie between 0 and 9.99 in steps of a hundredth, hence inside the
    // canvas.
    std::minstd_rand random(1);
    const auto place = [&] { return static_cast<float>(random() % 1000) / 100; };
    for (int round = 0; round < 200; ++round) {
        const std::vector<Point> corners{{place(), place()}, {place(), place()}, {place(), place()}};
        const auto tile = raster::cover(10, 10, closed(corners));
        ASSERT_TRUE(tile);
        for (int y = 0; y < tile->height; ++y) {
            for (int x = 0; x < tile->width; ++x) {
                const double area = area_inside(
                    {{corners[0].x, corners[0].y}, {corners[1].x, corners[1].y}, {corners[2].x, corners[2].y}},
                    {tile->x + x, tile->y + y});
                // A pixel has an area of 1, so its coverage is the enclosed area itself. Rows and
                // columns count from the corner of the tile, which has to be added to get the
                // place on the canvas.
                ASSERT_NEAR(tile->row(y)[x], area, 1e-4) << "round " << round << " at " << x << ", " << y;
            }
        }
    }
}

TEST(Coverage, EndsAtTheCanvas) {
    constexpr float infinity = std::numeric_limits<float>::infinity(), not_a_number = std::nanf("");
    // No lines at all, boxes that only touch the right or the upper border, and places that are
    // not finite: each gives no tile rather than an empty one.
    const std::vector<std::vector<Line>> nowhere{
        {}, box(10, 0, 12, 4), box(0, -4, 4, 0), box(0, 0, infinity, 4), box(not_a_number, 0, not_a_number, 4),
    };
    for (const auto& lines : nowhere) EXPECT_FALSE(raster::cover(10, 10, lines));

    // These corners are finite, but the outermost are 6e38 apart, more than a float can hold
    // (about 3.4e38). The shape encloses the whole canvas, so 10 by 10 pixels must be left.
    const auto huge =
        raster::cover(10, 10, closed({{-1e30F, -1e30F}, {3e38F, -1e30F}, {1e30F, 1e30F}, {-3e38F, 1e30F}}));
    ASSERT_TRUE(huge);
    EXPECT_EQ(huge->coverage.size(), 100U);
}

TEST(QuadraticCurves, GiveSoManyPoints) {
    std::vector<Point> points{{7, 7}};
    EXPECT_EQ(raster::quad({0, 0}, {2, 0}, {2, 2}, 2, points), (Point{2, 2}));
    // The start is not added, as it is the end of whatever came before, and points already there
    // are kept. Halfway lies 0.25 * (0, 0) + 0.5 * (2, 0) + 0.25 * (2, 2) = (1.5, 0.5).
    EXPECT_THAT(points, ElementsAre(Point{7, 7}, Point{1.5F, 0.5F}, Point{2, 2}));
}

TEST(Masks, ShowWhatLiesInsideAnyOfTheirShapes) {
    Mask mask;
    std::vector<float> row(6, 0.5F);
    mask.apply(0, 1, row);
    EXPECT_THAT(row, Each(0.0F));  // nothing lies inside no shape

    mask.add(raster::cover(8, 8, box(1, 0, 3, 2)).value());
    mask.add(raster::cover(8, 8, box(2.5F, 1, 4, 3)).value());
    row.assign(6, 0.5F);
    mask.apply(0, 1, row);
    // Row 1 crosses both boxes. Pixel 2 is full in the first and half covered by the second, and
    // still lets through no more than the whole of the 0.5 it is given.
    EXPECT_THAT(row, ElementsAre(0, 0.5F, 0.5F, 0.5F, 0, 0));
    row.assign(3, 1);
    mask.apply(2, 2, row);
    // Starts at pixel 2 of row 2, which only the second box reaches: it covers half of pixel 2 and
    // all of pixel 3.
    EXPECT_THAT(row, ElementsAre(0.5F, 1, 0));
}

TEST(CanvasLayers, BlendByTheirModes) {
    const auto shown = [](std::initializer_list<std::tuple<Canvas::Color, float, std::uint8_t>> puts) {
        Canvas canvas(1, 1);
        for (const auto& [color, alpha, blend] : puts) canvas.put(0, color, alpha, blend);
        const OverlayPictures& pictures = canvas.to_overlay();
        // The alpha of 7 is there to show that resolving makes the result opaque whatever was
        // below.
        std::vector<std::uint8_t> below{200, 100, 50, 7};
        canvas.resolve_onto(below);
        return std::vector{pictures.over.rgba, pictures.add.rgba, below};
    };
    using Pictures = std::vector<std::vector<std::uint8_t>>;
    const Canvas::Color white{1, 1, 1}, grey{0.5F, 0.5F, 0.5F}, red{1, 0, 0};
    const std::vector<std::uint8_t> nothing(4);
    EXPECT_EQ(shown({}), (Pictures{nothing, nothing, {200, 100, 50, 255}}));
    // An alpha of zero or less leaves no trace, in whichever mode.
    EXPECT_EQ(shown({{white, 0, 0}, {white, -1, 8}}), (Pictures{nothing, nothing, {200, 100, 50, 255}}));
    EXPECT_EQ(shown({{white, 1, 0}, {red, 1, 1}}), (Pictures{{255, 0, 0, 255}, nothing, {255, 0, 0, 255}}));
    // Half white twice leaves a quarter of what lies below.
    EXPECT_EQ(shown({{white, 0.5F, 0}, {white, 0.5F, 14}}),
              (Pictures{{191, 191, 191, 191}, nothing, {241, 216, 204, 255}}));
    // Red adds up to 0.6 + 0.8 * 0.5 = 1 and the others to 0.4, which is 102. Added to 200, 100
    // and 50 that gives 455, cut to 255, then 202 and 152.
    EXPECT_EQ(shown({{red, 0.6F, 8}, {grey, 0.8F, 8}}), (Pictures{nothing, {255, 102, 102, 0}, {255, 202, 152, 255}}));
    // Mode 9 takes 0.5 * 0.5 * 255 = 64 away and stops at 0. Like mode 3 below, which multiplies,
    // it needs the colours underneath, so neither picture holds anything of it.
    EXPECT_EQ(shown({{grey, 0.5F, 9}}), (Pictures{nothing, nothing, {136, 36, 0, 255}}));
    EXPECT_EQ(shown({{grey, 1, 3}}), (Pictures{nothing, nothing, {100, 50, 25, 255}}));
}

// What a player sees must not depend on what the canvas showed before.
TEST(KeptCanvas, ShowsWhatANewOneWouldAndTellsWhatChanged) {
    constexpr int width = 200, height = 50;
    const std::vector<float> half(60, 0.5F);
    const std::vector<std::function<void(Canvas&)>> frames{
        [&](Canvas& canvas) {
            canvas.put_row(3, 7, half, {1, 0, 0}, blend_normal);
        },
        [&](Canvas& canvas) {
            canvas.put_row(140, 40, half, {0, 1, 0}, blend_normal);
            canvas.put_row(20, 7, half, {0, 0, 1}, blend_add);
            canvas.put(width * height - 1, {1, 1, 1}, 1, blend_normal);
        },
        [&](Canvas& canvas) {
            canvas.put_row(0, 0, half, {0, 1, 1}, blend_add);
        },
        [](Canvas&) {},
    };
    Canvas kept(width, height);
    // The 99s stand for leftovers in memory: unless the first frame reports the untouched pixels
    // as changed too, some of them stay and the comparison fails.
    std::vector<std::uint8_t> over(width * height * 4, 99), add = over;  // as the GPU holds them
    const auto upload = [](const OverlayPicture& picture, std::vector<std::uint8_t>& to) {
        int pixels = 0;
        for (const qv_math::Area& area : picture.changed) {
            pixels += area.width * area.height;
            for (int y = area.y; y < area.y + area.height; ++y) {
                const auto first = (y * width + area.x) * 4;
                std::copy_n(picture.rgba.begin() + first, area.width * 4, to.begin() + first);
            }
        }
        return pixels;
    };
    for (std::size_t frame = 0; frame < frames.size(); ++frame) {
        kept.clear();
        frames[frame](kept);
        // Areas where the last frame showed something and this one does not have to be reported as
        // well, or the old pixels would stay. The last frame draws nothing and tests just that.
        const OverlayPictures& pictures = kept.to_overlay();
        const int changed = upload(pictures.over, over);
        upload(pictures.add, add);
        // Two arguments: whether fewer than half of the pixels changed, and whether this is a
        // later frame. The first frame must report at least 5000 of the 10000 pixels, the others
        // fewer.
        EXPECT_EQ(changed<width * height / 2, frame> 0);

        Canvas fresh(width, height);
        frames[frame](fresh);
        EXPECT_EQ(over, fresh.to_overlay().over.rgba) << "frame " << frame;
        EXPECT_EQ(add, fresh.to_overlay().add.rgba) << "frame " << frame;
    }
    // Nothing was drawn since the last call, so there is nothing to upload.
    EXPECT_TRUE(kept.to_overlay().over.changed.empty());
}

}  // namespace
}  // namespace qv_hud
