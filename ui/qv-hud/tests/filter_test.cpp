/*
 * Checks blurs, shadows and glows by what they make of a single red pixel. blur(), shadow() and
 * glow() pack their parameters into the bytes of a filter record, filtered() draws the pixel,
 * applies the records and returns the canvas as RGBA bytes, and channel() picks one of the four
 * channels. The last test is about margin(), and about records that must have no effect.
 */
#include "qv-hud/filter.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "writers/bytes.hpp"

namespace qv_hud {
namespace {

using qv_gfx_formats::Filter;
using testing::Each;
using testing::ElementsAre;
using testing::ElementsAreArray;

std::uint32_t fixed(double value) {
    // Fixed point with 16 bits of fraction: 1.5 becomes 98304. The step through a signed integer
    // is needed for negative values, as converting a negative double straight to an unsigned type
    // is undefined.
    return static_cast<std::uint32_t>(static_cast<std::int32_t>(value * 65536));
}

Filter blur(double x, double y, int passes) {
    // The number of passes sits in the upper five bits, so 31 is the largest that fits.
    return {1, demo::ByteBuilder().u32(fixed(x)).u32(fixed(y)).u8(static_cast<std::uint8_t>(passes << 3)).bytes};
}

enum Flags : std::uint8_t { inner = 0x80, knockout = 0x40, with_source = 0x20 };

// A green one of half the strength that its alpha says.
Filter shadow(double angle, double distance, std::uint8_t flags) {
    // The strength has 8 bits of fraction: 128 is a half, and the 512 of a glow is 2. Both blur
    // widths are zero, which keeps the shadow's edge hard.
    return {0, demo::ByteBuilder()
                   .u8(0)
                   .u8(255)
                   .u8(0)
                   .u8(255)
                   .u32(0)
                   .u32(0)
                   .u32(fixed(angle))
                   .u32(fixed(distance))
                   .u16(128)
                   .u8(flags)
                   .bytes};
}
Filter glow(double radius, std::uint8_t flags) {
    return {
        2,
        demo::ByteBuilder().u8(0).u8(255).u8(0).u8(255).u32(fixed(radius)).u32(fixed(radius)).u16(512).u8(flags).bytes};
}

// What the filters make of one red pixel in the middle of a canvas: its bytes.
std::vector<int> filtered(int width, int height, const std::vector<Filter>& filters, float scale = 1) {
    Canvas canvas(width, height);
    // This index is the middle only if width and height are both odd: 4 in 3 x 3, 2 in 5 x 1.
    canvas.put(width * height / 2, {1, 0, 0}, 1, blend_normal);
    filter::apply(canvas, filters, scale);
    const auto& rgba = canvas.to_overlay().over.rgba;
    return {rgba.begin(), rgba.end()};
}

std::vector<int> channel(const std::vector<int>& rgba, int channel) {
    std::vector<int> values;
    for (std::size_t i = channel; i < rgba.size(); i += 4) values.push_back(rgba[i]);
    return values;
}

TEST(Blur, AveragesOverItsWindow) {
    EXPECT_THAT(channel(filtered(3, 3, {blur(3, 3, 1)}), 3), Each(28));  // 255 / 9
    // Red equals alpha, since the colours are multiplied by their alpha.
    EXPECT_THAT(channel(filtered(3, 3, {blur(3, 3, 1)}), 0), Each(28));
    EXPECT_THAT(channel(filtered(5, 1, {blur(1.5, 0, 1)}, 2), 3), ElementsAre(0, 85, 85, 85, 0));  // scaled to 3
    // A window of two cannot lie evenly around a pixel, so the result leans to the right. Each
    // half is 127.5, rounded up.
    EXPECT_THAT(channel(filtered(5, 1, {blur(2, 0, 1)}), 3), ElementsAre(0, 0, 128, 128, 0));
    // Two passes of three weigh 1, 2, 3, 2 and 1 ninths of 255.
    EXPECT_THAT(channel(filtered(5, 1, {blur(3, 0, 2)}), 3), ElementsAre(28, 57, 85, 57, 28));
    EXPECT_THAT(channel(filtered(1, 5, {blur(0, 3, 0)}), 3), ElementsAre(0, 85, 85, 85, 0));  // at least one pass
    // A window below two pixels changes nothing, however many passes there are.
    EXPECT_THAT(channel(filtered(5, 1, {blur(1.4, 1.4, 9)}), 3), ElementsAre(0, 0, 255, 0, 0));
    EXPECT_THAT(channel(filtered(5, 1, {blur(51, 0, 1)}), 3), Each(5));  // wider than the canvas
    // The extreme width must fade the pixel out rather than overflow.
    EXPECT_THAT(channel(filtered(5, 1, {blur(32767, 0, 31)}, 1e9F), 3), Each(0));
}

TEST(Shadows, LieBelowBesideOrInsteadOfTheirContent) {
    // A quarter turn in radians. As y grows downwards, the positive angle points down and the
    // negative one up.
    constexpr double down = 1.5707963;
    const std::vector<int> red{255, 0, 0, 255}, half_green{0, 128, 0, 128}, none{0, 0, 0, 0};
    struct Case {
        std::vector<Filter> filters;
        std::vector<std::vector<int>> pixels;  // a column of three, the content in the middle
    };
    // With no flags only the shadow remains. Knockout cuts the content's area out of it, so at
    // distance 0 nothing is left. The inner shadow puts nothing outside the content, and one 30000
    // pixels away falls off the canvas. The glow gives 255 / 9 * 2, rounded to 57.
    const std::vector<Case> cases{
        {{shadow(down, 1, with_source)}, {none, red, half_green}},
        {{shadow(down, 1, 0)}, {none, none, half_green}},
        {{shadow(-down, 1, knockout)}, {half_green, none, none}},
        {{shadow(down, 0, knockout)}, {none, none, none}},
        {{shadow(down, 1, inner)}, {none, red, none}},
        {{shadow(down, 30000, with_source)}, {none, red, none}},
        {{glow(3, with_source)}, {{0, 57, 0, 57}, red, {0, 57, 0, 57}}},  // a ninth, twice as strong
    };
    for (std::size_t i = 0; i < cases.size(); ++i) {
        std::vector<int> expected;
        for (const auto& pixel : cases[i].pixels) expected.insert(expected.end(), pixel.begin(), pixel.end());
        EXPECT_THAT(filtered(1, 3, cases[i].filters), ElementsAreArray(expected)) << "case " << i;
    }
}

TEST(FilterMargins, HoldTheWidestFilter) {
    Filter short_blur = blur(9, 9, 1);
    // One byte short, the record is incomplete and must count as no filter.
    short_blur.bytes.pop_back();
    const Filter bevel{3, std::vector<std::uint8_t>(27)};
    EXPECT_EQ(filter::margin({}), 0);
    EXPECT_EQ(filter::margin(std::vector{short_blur, bevel}), 0);
    EXPECT_EQ(filter::margin(std::vector{blur(2, 4, 1), glow(2, 0)}), 8);
    // A negative distance needs room as well: the margin has to hold the ten pixels of the shadow.
    EXPECT_EQ(filter::margin(std::vector{blur(2, 4, 1), shadow(0, -10, inner)}), 12);
    // What has no margin has no effect either: the pixel stays as it was.
    EXPECT_THAT(channel(filtered(3, 1, {short_blur, bevel}), 0), ElementsAre(0, 255, 0));
}

}  // namespace
}  // namespace qv_hud
