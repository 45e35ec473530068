/*
 * Checks text from the font definition to the letters on a canvas. Fonts made of squares keep the
 * sums simple: each visible letter is four lines, and its width is a round share of the em. Laying
 * out a field gives the outline of its letters and the number of glyphs that were missing, and the
 * places helper reads from that outline where each letter stands. Keys are translated by a
 * localizer that the caller hands in.
 */
#include "qv-hud/text.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "writers/movie.hpp"

namespace qv_hud {
namespace {

using qv_gfx_formats::EditText;
using qv_gfx_formats::Font3;
using testing::ElementsAre;
using testing::Pair;

// A font whose letters "A" and "é" are squares of half an em, standing on the line.
Font3 square_font() {
    using namespace qv_gfx_formats;
    // An em is 20480 units, and y points down, so the letters rise from the line. The fourth side
    // is left out for the font data to close.
    const std::vector<ShapeRecord> square{Straight{10240, 0}, Straight{0, -10240}, Straight{-10240, 0}};
    Font3 font;
    // The length of 8 keeps the zero at the end in the name, which FontData has to cut off.
    font.name = std::string("Squares\0", 8);
    font.glyphs = {square, square, {}};
    font.codes = {'A', 0xE9, ' '};
    return font;
}

// One whose em holds a pixel for each percent at size 100: lines are 100 high, "A" 40 wide, spaces 10.
Fonts wide_fonts() {
    Font3 font = square_font();
    // Ascent and descent are 0.75 and 0.25 of an em, so a line is as high as the font size and
    // letters stand three quarters down.
    font.layout = {.ascent = 15360, .descent = 5120, .advances = {8192, 8192, 2048}};
    return {{1, std::make_shared<FontData>(font)}};
}

TEST(FontLibrary, DrawsALineOfText) {
    const auto file = qv_gfx_formats::GfxFile::parse(demo::movie(
        {}, demo::MovieTags()
                .font(1, "inner",
                      {.glyphs = {{u'A', 0.5, {{{0, 0}, {0.5, 0}, {0.5, -0.5}, {0, -0.5}}}}}, .has_layout = false})
                .export_as({{1, "Outer"}, {2, "Nothing"}})
                .frame()));
    ASSERT_TRUE(file);
    const FontLib fonts(*file);
    // The second export names an id without a font, so it is not listed. A font is found by its
    // exported name only, not by its own.
    EXPECT_THAT(fonts.names(), ElementsAre("Outer"));
    // Without a layout a letter is half an em wide, 10 at size 20, and one the font lacks takes
    // the same room.
    EXPECT_EQ(fonts.text_width("Outer", "A?", 20), 20);
    EXPECT_EQ(fonts.text_width("inner", "A?", 20), 0);

    Canvas canvas(40, 40);
    EXPECT_EQ(fonts.draw_text(canvas, "Outer", "AA", 2, 0, 20, {1, 0, 0, 1}), 20);
    EXPECT_EQ(fonts.draw_text(canvas, "inner", "AA", 0, 0, 20, {1, 1, 1, 1}), 0);
    int rows_outside = 0;
    const Canvas::Pixel red{1, 0, 0, 1};
    for (std::size_t i = 0; i < canvas.normal().size(); ++i) {
        // The ascent is 0.8 of an em, so the line is at 16 and the squares, 10 high, fill rows 6
        // to 15. Two of them make the 200 pixels below.
        if (canvas.normal()[i] == red) rows_outside += i / 40 < 6 || i / 40 > 15;
    }
    EXPECT_EQ(std::ranges::count(canvas.normal(), red), 200);
    EXPECT_EQ(rows_outside, 0);
}

TEST(Fonts, ComeFromTheirDefinition) {
    const FontData plain(square_font());
    EXPECT_EQ(plain.name, "Squares");
    EXPECT_EQ(plain.glyphs[0].size(), 4U);  // closed
    EXPECT_EQ(plain.advance('A'), 10240);
    EXPECT_EQ(plain.ascent, 16384);
    EXPECT_EQ(plain.descent, 4096);

    const auto fonts = wide_fonts();
    EXPECT_EQ(fonts.at(1)->advance(U'é'), 8192);
    EXPECT_EQ(fonts.at(1)->advance('B'), 10240);
    EXPECT_EQ(fonts.at(1)->descent, 5120);
}

TEST(TextFields, HoldLongCreditsButNotTextsWithoutEnd) {
    const auto edges = [](std::size_t letters) {
        return text::lay_out({.font_id = 1}, std::string(letters, 'A'), wide_fonts(), {}).outline.size();
    };
    EXPECT_EQ(edges(100'000), 100'000 * edges(1));
    // At four lines a letter the whole text would give 4,000,000, so it must have been cut short.
    EXPECT_LT(edges(1'000'000), 3'000'000u);
}

// Where the letters of a field stand: the left end of each on its line, in pixels.
std::vector<std::pair<int, int>> places(const EditText& field, std::string_view text) {
    std::vector<std::pair<int, int>> places;
    const auto laid = text::lay_out(field, text, wide_fonts(), {});
    // The first of a letter's four lines starts at its origin. Spaces have no lines and leave only
    // a gap between the places.
    for (std::size_t i = 0; i < laid.outline.size(); i += 4) {
        places.emplace_back(std::lround(laid.outline[i].from.x), std::lround(laid.outline[i].from.y));
    }
    return places;
}

TEST(TextFields, PlaceTheirLines) {
    // 100 pixels for text, which begins at (12, 22); letters stand 75 pixels below.
    const EditText plain{.bounds = {200, 200 + 104 * 20, 400, 4000}, .font_id = 1, .font_height = 2000};
    const auto aligned = [&](std::uint8_t align) {
        EditText field = plain;
        field.layout = {.align = align};
        return field;
    };
    EXPECT_THAT(places(plain, "AA"), ElementsAre(Pair(12, 97), Pair(52, 97)));
    // Each of the two characters ends a line, so the second letter is 200 lower, not 100.
    EXPECT_THAT(places(plain, "A\r\nA"), ElementsAre(Pair(12, 97), Pair(12, 297)));
    EXPECT_THAT(places(aligned(1), "A A"), ElementsAre(Pair(22, 97), Pair(72, 97)));
    // A line wider than the field stays centred: 120 in 100 starts 10 pixels further left, at 2.
    EXPECT_THAT(places(aligned(2), "A\nAAA"), ElementsAre(Pair(42, 97), Pair(2, 197), Pair(42, 197), Pair(82, 197)));
    EXPECT_THAT(places(aligned(3), "A"), ElementsAre(Pair(12, 97)));

    EditText spaced = plain;
    spaced.layout = {.align = 1, .left_margin = 100, .right_margin = 200, .indent = 60, .leading = -400};
    EXPECT_THAT(places(spaced, "A\nA"), ElementsAre(Pair(65, 97), Pair(62, 177)));

    EditText wrapping = plain;
    wrapping.flags1 = 0x40;
    // Two letters and a space take 90 of the 100 pixels and a third would need 140, so it wraps. A
    // word that is too wide by itself is not broken.
    EXPECT_THAT(places(wrapping, "A A A"), ElementsAre(Pair(12, 97), Pair(62, 97), Pair(12, 197)));
    EXPECT_THAT(places(wrapping, "AAA A"), ElementsAre(Pair(12, 97), Pair(52, 97), Pair(92, 97), Pair(12, 197)));
    EXPECT_THAT(places(plain, "A A A").size(), 3U);
}

TEST(TextFields, CountWhatTheirFontDoesNotHave) {
    const auto missing = [](const EditText& field, std::string_view text) {
        return text::lay_out(field, text, wide_fonts(), {}).missing_glyphs;
    };
    // B and ü are missing; the line break does not count. Without a font each character counts
    // once, even é with its two bytes.
    EXPECT_EQ(missing({.font_id = 1}, "Aé \nB ü"), 2U);
    EXPECT_EQ(missing({.font_id = 2}, "é A"), 3U);
    EXPECT_EQ(missing({}, "é A"), 3U);
    EXPECT_EQ(text::color({}), (Color{0, 0, 0, 1}));
}

TEST(TextFields, ShowKeysInThePlayersLanguage) {
    std::vector<std::string> asked;
    const Localizer localizer = [&](std::string_view key) -> std::optional<std::string> {
        asked.emplace_back(key);
        if (key == "TEXT_LAP") return "Runde";
        return std::nullopt;
    };
    EXPECT_EQ(text::localized("  TEXT_LAP\t", localizer), "Runde");
    // The key is looked up without the spaces around it and in either case, but a text that is not
    // found comes back just as it was.
    EXPECT_EQ(text::localized(" text_none ", localizer), " text_none ");
    EXPECT_EQ(text::localized("the_text_lap", localizer), "the_text_lap");
    EXPECT_EQ(text::localized("TEXT_LAP", {}), "TEXT_LAP");
    // Texts that do not begin like a key are never asked for.
    EXPECT_THAT(asked, ElementsAre("TEXT_LAP", "text_none"));
}

TEST(TextMetrics, MeasureTheWidestLineAndAllOfThem) {
    const auto measure = text::metrics(wide_fonts());
    EXPECT_THAT(measure(1, 50, "AA\nA"), Pair(40, 100));
    // An empty text is still one line high, while an unknown font measures nothing.
    EXPECT_THAT(measure(1, 50, ""), Pair(0, 50));
    EXPECT_THAT(measure(2, 50, "AA"), Pair(0, 0));
}

}  // namespace
}  // namespace qv_hud
