/*
 * Checks, down to the byte, which colours fills give and how they are laid on a canvas. A fill
 * definition goes through paint::from_fill, which may give no paint at all; a paint then goes into
 * paint::composite together with a tile of coverage, a look and masks, and the canvas hands out
 * the result as overlay pictures. The fill tests read single rows through painted_row, so an
 * expected list reads like the row itself, from left to right.
 */
#include "qv-hud/paint.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing.hpp"

namespace qv_hud {
namespace {

using qv_gfx_formats::BitmapFill;
using qv_gfx_formats::Gradient;
using testing::ElementsAre;
using testing::ElementsAreArray;

// Red, green, blue and alpha of a row of pixels that was painted all over, as bytes.
std::vector<std::vector<int>> painted_row(int width, const std::optional<Paint>& paint, const Look& look = {},
                                          Masks masks = {}) {
    // The tile covers each pixel fully, so the bytes show the paint and no edges. Without a paint
    // the canvas stays untouched and each pixel reads 0, 0, 0, 0. Only the over picture is read,
    // so what a look with an adding blend mode paints would not show up here.
    Canvas canvas(width, 1);
    const auto tile = raster::cover(width, 1, box(0, 0, static_cast<float>(width), 1));
    if (paint) paint::composite(canvas, *tile, *paint, look, masks);
    const auto& rgba = canvas.to_overlay().over.rgba;
    std::vector<std::vector<int>> pixels;
    for (auto byte = rgba.begin(); byte != rgba.end(); byte += 4) pixels.emplace_back(byte, byte + 4);
    return pixels;
}

std::vector<int> reds_of_row(int width, const std::optional<Paint>& paint) {
    std::vector<int> reds;
    for (const auto& pixel : painted_row(width, paint)) reds.push_back(pixel[0]);
    return reds;
}

TEST(Gradients, RunFromStopToStop) {
    // The middle pixel of seven lies in the middle of the gradient, each pixel is an eighth of it, and it is moved by
    // 70 twips: half of the row.
    Gradient gradient{.matrix = {.scale = std::array{8 * 20 / 32768.0F, 1.0F}, .translate_x = 70},
                      .stops = {{{0, 0, 0, 255}, 0}, {{255, 0, 0, 255}, 255}}};
    const Matrix twips = Matrix{}.with_unit(1 / 20.0F);
    const auto reds = [&] { return reds_of_row(7, paint::from_fill(gradient, twips, {}, {})); };
    // Pixel i is sampled at its centre, which is (i + 0.5 - 3.5) / 8 + 0.5 = (i + 1) / 8 of the
    // way. The first gets 255 / 8 = 32, the fourth 127.5, rounded to 128.
    EXPECT_THAT(reds(), ElementsAre(32, 64, 96, 128, 159, 191, 223));
    gradient.kind = Gradient::Kind::radial;
    // The radius is half the gradient's width, 4 pixels, and pixel 3 is the centre. The first
    // pixel is thus 3 / 4 of the way out: 191.
    EXPECT_THAT(reds(), ElementsAre(191, 128, 64, 0, 64, 128, 191));
    gradient.stops.front().ratio = 128;
    // Within the first stop its colour goes on unchanged. The outermost pixels are at 191.25 of
    // 255, which is (191.25 - 128) / 127 of the way between the stops: 127.
    EXPECT_THAT(reds(), ElementsAre(127, 0, 0, 0, 0, 0, 127));
    gradient.kind = Gradient::Kind::focal;  // the focal point is not looked at
    EXPECT_THAT(reds(), ElementsAre(127, 0, 0, 0, 0, 0, 127));

    // With no width there is no way back from a pixel to a place in the gradient, so there is no
    // paint.
    gradient.matrix.scale = std::array{0.0F, 1.0F};
    EXPECT_FALSE(paint::from_fill(gradient, twips, {}, {}));
    gradient.matrix.scale.reset();
    gradient.stops.clear();
    EXPECT_THAT(painted_row(1, paint::from_fill(gradient, twips, {}, {})), ElementsAre(ElementsAre(0, 0, 0, 0)));
}

TEST(BitmapFills, GoOnBeyondTheirBorders) {
    const Bitmaps bitmaps{{5, {std::make_shared<Image>(Image{{10, 0, 0, 255, 50, 0, 0, 255}, 2, 1})}}};
    const auto reds = [&](bool smoothed, bool repeating) {
        // The image starts at pixel 2. Pixels 0 and 1 lie before it, 4 and 5 behind it: they show
        // the nearest border pixel or, when repeating, the image again.
        const BitmapFill fill{5, {.translate_x = 2}, smoothed, repeating};
        return reds_of_row(6, paint::from_fill(fill, {}, bitmaps, {}));
    };
    EXPECT_THAT(reds(false, false), ElementsAre(10, 10, 10, 50, 50, 50));
    EXPECT_THAT(reds(false, true), ElementsAre(10, 50, 10, 50, 10, 50));
    // Smoothing changes nothing here, since the centres of canvas pixels fall on those of image
    // pixels.
    EXPECT_THAT(reds(true, false), ElementsAre(10, 10, 10, 50, 50, 50));

    const BitmapFill half_size{5, {.scale = std::array{2.0F, 2.0F}}, true, false};  // each pixel twice as large
    // The canvas centres fall on 0.25, 0.75, 1.25 and 1.75 in the image, whose own pixel centres
    // are 0.5 and 1.5. The second pixel is a quarter of the way from 10 to 50, which is 20; the
    // outer two keep the border colour.
    EXPECT_THAT(painted_row(4, paint::from_fill(half_size, {}, bitmaps, {})),
                ElementsAre(ElementsAre(10, 0, 0, 255), ElementsAre(20, 0, 0, 255), ElementsAre(40, 0, 0, 255),
                            ElementsAre(50, 0, 0, 255)));
}

TEST(BitmapFills, OfMissingOrBrokenImagesShowThePlaceholderOrNothing) {
    // Sizes that are empty or do not fit their bytes: 2 by 1 would need eight bytes, and -1 by -1
    // multiplies to one pixel, so its four bytes fit unless the signs are looked at.
    const std::vector<Image> broken{
        {{}, 0, 0}, {{1, 2, 3, 4}, 1, 0}, {{1, 2, 3, 4}, 0, 1}, {{1, 2, 3, 4}, 2, 1}, {{1, 2, 3, 4}, -1, -1}};
    Bitmaps bitmaps;
    for (const Image& image : broken) bitmaps.emplace(bitmaps.size(), Bitmap{std::make_shared<Image>(image)});
    for (std::uint16_t id = 0; id <= broken.size(); ++id) {  // the last is missing
        EXPECT_FALSE(paint::from_fill(BitmapFill{id, {}, false, true}, {}, bitmaps, {})) << id;
        const auto placeholder = paint::from_fill(BitmapFill{id, {}, false, true}, {}, bitmaps, Color{1, 0, 1, 1});
        EXPECT_EQ(std::get<Color>(placeholder.value()), (Color{1, 0, 1, 1})) << id;
    }
}

TEST(Compositing, AppliesTheNodesColoursAndMasks) {
    const Paint paint = paint::from_fill(qv_gfx_formats::Rgba{100, 200, 40, 255}, {}, {}, {}).value();
    const Look look{.mult = {0.5F, 2, 1}, .add = {10, 0, -50}, .alpha = 0.6F};
    // Red is 100 * 0.5 + 10 = 60, green 400 is cut to 255 and blue -10 to 0. Only then comes
    // alpha, by which the stored colours are multiplied: 60 * 0.6 = 36 and 255 * 0.6 = 153.
    EXPECT_THAT(painted_row(1, paint, look), ElementsAre(ElementsAre(36, 153, 0, 153)));

    Mask left, middle;
    left.add(raster::cover(4, 1, box(0, 0, 2.5F, 1)).value());
    middle.add(raster::cover(4, 1, box(0.5F, 0, 3, 1)).value());
    // They let through 1, 1, 0.5, 0 and 0.5, 1, 1, 0 of the four pixels; a pixel shows only what
    // passes both.
    const std::array<const Mask*, 2> masks{&left, &middle};
    std::vector<int> alphas;
    for (const auto& pixel : painted_row(4, paint, {}, masks)) alphas.push_back(pixel[3]);
    EXPECT_THAT(alphas, ElementsAre(128, 255, 128, 0));
}

TEST(Compositing, PaintsTheSameWithColoursWorkedOutInAdvance) {
    const auto image = std::make_shared<Image>(Image{{10, 0, 90, 255, 50, 0, 0, 100}, 2, 1});
    const std::vector<Paint> paints{
        Color{1, 0.5F, 0, 1}, BitmapPaint{{0.3F, 0.1F, 0, 1, 0, 0}, image, true, true},
        GradientPaint{{4000, 500, 2000, 3000, -16000, 0}, {{{1, 0, 0, 1}, 20}, {{0, 0, 1, 0.2F}, 200}}, true}};
    const Tile tile = raster::cover(9, 9, closed({{2, 1}, {8.5F, 4}, {3, 7.5F}})).value();
    const Look look{.mult = {0.5F, 1, 1}, .alpha = 0.9F};
    Mask mask;
    mask.add(raster::cover(9, 9, box(4, 0, 9, 9)).value());
    const std::array<const Mask*, 1> masks{&mask};
    for (const Paint& paint : paints) {
        Canvas canvas(9, 9), with_kept_colors(9, 9);
        paint::composite(canvas, tile, paint, look, masks);
        paint::composite(with_kept_colors, tile, paint::for_tile(tile, paint), look, masks);
        EXPECT_THAT(with_kept_colors.normal(), ElementsAreArray(canvas.normal())) << "paint " << paint.index();
        // Two empty canvases would be equal too. The pixel in row 4, column 5 lies inside both the
        // triangle and the mask, so something must be there.
        EXPECT_GT(canvas.normal()[4 * 9 + 5][3], 0);
    }
}

TEST(Compositing, LaysACanvasOverAnother) {
    Canvas small(2, 1);
    small.put(0, {1, 0, 0}, 0.5F, blend_normal);
    small.put(1, {0, 1, 0}, 1, blend_normal);
    Canvas canvas(4, 2);
    Mask mask;
    mask.add(raster::cover(4, 2, box(0, 0, 3, 2)).value());
    const std::array<const Mask*, 1> masks{&mask};
    paint::composite(canvas, small, 1, 1, {.alpha = 0.8F, .blend = blend_add}, {});
    // The mask is placed on the large canvas and ends at x = 3, just where the green pixel of the
    // small one lands.
    paint::composite(canvas, small, 2, 0, {.alpha = 0.8F}, masks);
    const auto& [over, add] = canvas.to_overlay();
    std::vector<int> expected_over(32), expected_add(32);
    // Each pixel has four bytes, so byte 8 is the red of (2, 0): 0.5 * 0.8 * 255 = 102. In the
    // other picture bytes 20 and 25 are the red of (1, 1) and the green of (2, 1); adding leaves
    // alpha at 0.
    expected_over[8] = expected_over[11] = 102;  // what the mask leaves
    expected_add[20] = 102;
    expected_add[25] = 204;
    EXPECT_THAT(over.rgba, ElementsAreArray(expected_over));
    EXPECT_THAT(add.rgba, ElementsAreArray(expected_add));
}

}  // namespace
}  // namespace qv_hud
