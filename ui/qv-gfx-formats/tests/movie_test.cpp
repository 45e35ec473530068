/*
 * Checks the reading of whole movies, most of them made by the demo writer and read back through
 * GfxFile::parse. Sizes go in as pixels and come out as twips, so many expected numbers are 20
 * times those written. Where the writer makes no such form, tags are given as raw bytes. Other
 * tests pin the messages for broken files, the limit on nested sprites and the counts that
 * Coverage keeps of scripts.
 */
#include "writers/movie.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "qv-base/testing/damage.hpp"
#include "qv-gfx-formats/coverage.hpp"
#include "qv-gfx-formats/file.hpp"
#include "qv-gfx-formats/listing.hpp"
#include "writers/display_font.hpp"

namespace qv_gfx_formats {
namespace {

using demo::ByteBuilder;
using demo::Bytes;
using demo::MovieTags;
using testing::ElementsAre;
using testing::HasSubstr;

// An empty string means that the file was read, so a test can expect "" for success.
std::string error_of(const Bytes& file) {
    const auto movie = GfxFile::parse(file);
    return movie ? "" : movie.error().message;
}

Bytes movie_of(const MovieTags& tags) {
    return demo::movie({}, tags);
}

// A menu as the demo game has it: a font, a row with a shape and a text, rows attached by a script.
MovieTags menu() {
    MovieTags row;
    // The row's two characters are defined in the outer movie, by the shape and text field below;
    // a placement just names their numbers.
    row.place({.depth = 1, .character = 2, .scale = 1.5, .alpha = 0.5});
    row.place({.depth = 2, .character = 3, .name = "label", .x = 10, .y = -2}).frame();
    MovieTags tags;
    tags.font(1, "Plain").shape(2, {40, 60, 80, 255}, {{{0, 0}, {200, 0}, {200, 50}, {0, 50}}});
    tags.text_field(3, {.width = 180, .height = 40, .font = 1, .size = 24, .text = "Start"});
    tags.sprite(4, row).export_as({{4, "row"}}).image(5, 64, 32, "card.dds").import("fonts.gfx", {{9, "Bold"}});
    tags.label("open").run("for (var i = 0; i < 3; i++) _root.attachMovie('row', 'row' + i, i);").frame();
    return tags;
}

TEST(Movies, OfFifteenBytesHoldOneEndTag) {
    // The signature, a version of 8, a length of 15 in four bytes, an empty frame in one byte, a
    // rate in 256ths (0x1800 is 24.0), one frame, and an End tag of two bytes.
    const Bytes smallest = {'G', 'F', 'X', 8, 15, 0, 0, 0, 0x00, 0x00, 0x18, 1, 0, 0, 0};
    const auto movie = GfxFile::parse(smallest);
    ASSERT_TRUE(movie) << movie.error().message;
    ASSERT_EQ(movie->tags.size(), 1U);
    EXPECT_TRUE(movie->tags[0].as<End>());
    EXPECT_EQ(movie->frame_rate, 24.0F);
    EXPECT_EQ(movie->frame_count, 1);
    EXPECT_EQ(movie->frame_size, Rect{});

    // Each change gets past the check that stopped the one before: first the length is wrong, then
    // it is put right and the extra byte shows up behind the End tag. The signature is broken last
    // and is reported ahead of that byte.
    Bytes longer = smallest;
    longer.push_back(0);
    EXPECT_EQ(error_of(longer), "GFX length field differs from the file size");
    longer[4] = 16;
    EXPECT_EQ(error_of(longer), "1 bytes after the End tag");
    longer[0] = 'C';
    EXPECT_EQ(error_of(longer), "not a GFX file");
}

TEST(Movies, ReadBackAsTheyWereWritten) {
    const auto movie = GfxFile::parse(movie_of(menu()));
    ASSERT_TRUE(movie) << movie.error().message;
    // A stage of 1280 by 720 pixels.
    EXPECT_EQ(movie->frame_size, (Rect{0, 25600, 0, 14400}));

    const Font3& font = *movie->tags.at(0).as<Font3>();
    EXPECT_EQ(font.name, "Plain");
    EXPECT_EQ(font.codes.size(), demo::display_font().glyphs.size());
    // Codes and glyphs share their order, so the place of a code is that of its outline. Were the
    // letter missing, this would be the size of the list and at() would throw.
    const auto letter = static_cast<std::size_t>(std::ranges::find(font.codes, 'T') - font.codes.begin());
    EXPECT_EQ(font.glyphs.at(letter).size(), 10U);  // two strokes of a start and four edges
    EXPECT_GT(font.layout->advances.at(letter), 0);

    const Shape& shape = *movie->tags.at(1).as<Shape>();
    EXPECT_EQ(shape.bounds, (Rect{0, 4000, 0, 1000}));
    EXPECT_EQ(std::get<Rgba>(shape.styles.fills.at(0)), (Rgba{40, 60, 80, 255}));

    const EditText& field = *movie->tags.at(2).as<EditText>();
    EXPECT_EQ(field.font_id, 1);
    // 24 pixels of 20 twips.
    EXPECT_EQ(field.font_height, 480);
    EXPECT_EQ(field.initial_text, "Start");

    const Sprite& row = *movie->tags.at(3).as<Sprite>();
    const Place& background = *row.tags.at(0).as<Place>();
    EXPECT_THAT(*background.matrix->scale, ElementsAre(1.5F, 1.5F));
    // Factors are in 256ths: an alpha of 0.5 is 128, and 256 leaves a channel as it is.
    EXPECT_THAT(*background.color_transform->mult, ElementsAre(256, 256, 256, 128));
    const Place& label = *row.tags.at(1).as<Place>();
    EXPECT_EQ(label.name, "label");
    // The file has 10 pixels as 200 twips; the listing further down gives pixels again.
    EXPECT_EQ(label.matrix->translate_x, 200);
    EXPECT_EQ(label.matrix->translate_y, -40);
    EXPECT_EQ(movie->tags.at(4).as<ExportAssets>()->names, (NamedCharacters{{4, "row"}}));
    EXPECT_EQ(movie->tags.at(5).as<DefineExternalImage>()->target_width, 64);
    EXPECT_EQ(movie->tags.at(6).as<ImportAssets2>()->url, "fonts.gfx");
    EXPECT_THAT(listing::text(*movie), HasSubstr("  place at depth 2, character 3, name \"label\", x 10 y -2\n"));
}

TEST(Movies, ReadEveryKindOfPaint) {
    const demo::Outline square = {{0, 0}, {10, 0}, {10, 10}, {0, 10}};
    // The points marked true are control points. Two of them in a row imply a point on the outline
    // half way between, here at 5, 10.
    const demo::Outline drop = {{5, 0}, {10, 10, true}, {0, 10, true}};  // runs through the middle of its curves' ends
    const demo::GradientFill across = {{{0, {255, 0, 0, 255}}, {1, {0, 0, 255, 0}}}, {0, 5}, {10, 5}};
    const demo::GradientFill rings = {{{0.5, {9, 9, 9, 255}}}, {5, 5}, {5, 10}, true};
    const demo::PictureFill picture = {.picture = 7, .corner = {1, 2}, .scale = 2, .repeats = false};
    const auto movie = GfxFile::parse(movie_of(MovieTags().shape(
        1, {{across, {square}}, {rings, {drop}}, {picture, {square}}, {demo::PenLine{2, {1, 2, 3, 4}}, {square}}})));
    ASSERT_TRUE(movie) << movie.error().message;
    const Shape& shape = *movie->tags[0].as<Shape>();
    // The square reaches from 0 to 200 twips, and a line of 40 adds half its width on each side.
    EXPECT_EQ(shape.bounds, (Rect{-20, 220, -20, 220}));  // with the line's width

    // A gradient's own square is 32768 units wide, and lies around its middle.
    const auto& linear = std::get<Gradient>(shape.styles.fills.at(0));
    EXPECT_EQ(linear.kind, Gradient::Kind::linear);
    // The gradient runs from 0, 5 to 10, 5, so its square shrinks to 200 twips and its middle lies
    // at 5 pixels, or 100.
    EXPECT_NEAR(linear.matrix.scale->at(0) * 32768, 200, 1);
    EXPECT_EQ(linear.matrix.translate_x, 100);
    EXPECT_EQ(linear.stops.at(1).ratio, 255);
    const auto& radial = std::get<Gradient>(shape.styles.fills.at(1));
    EXPECT_EQ(radial.kind, Gradient::Kind::radial);
    // The radius is half the square, 16384 units, and comes to 5 pixels. As the axis points down,
    // the length shows in the rotation and not in the scale.
    EXPECT_NEAR(radial.matrix.rotate->at(0) * 16384, 100, 1);  // its first axis points down
    const auto& bitmap = std::get<BitmapFill>(shape.styles.fills.at(2));
    // This is fill type 0x41.
    EXPECT_TRUE(bitmap.smoothed && !bitmap.repeating);
    // One pixel of the picture covers two on the stage, and shapes are measured in twips: 2 * 20.
    EXPECT_THAT(*bitmap.matrix.scale, ElementsAre(40, 40));
    EXPECT_EQ(shape.styles.lines.at(0).width, 40);

    // The drop is two curves that meet half way, after the square's change of styles and four edges.
    const auto& first = std::get<Curved>(shape.records.at(6));
    // In twips, from 5, 0 to the control point 10, 10 is 100, 200, and from there to the implied
    // point 5, 10 is -100, 0.
    EXPECT_THAT((std::array{first.control_dx, first.control_dy, first.anchor_dx, first.anchor_dy}),
                ElementsAre(100, 200, -100, 0));
    const auto& second = std::get<Curved>(shape.records.at(7));
    // Back from the control point 0, 10 to the start at 5, 0.
    EXPECT_EQ(second.anchor_dy, -200);
}

TEST(Movies, ReadPlacementsThatTurnTintAndGlow) {
    const demo::Placement placement = {.character = 2,
                                       .scale = 2,
                                       .turn = {0, 1, -1, 0},
                                       .tint = demo::Placement::Tint{{1, 0.5, 0}, {0, 0, 255}},
                                       .blend = demo::Placement::add,
                                       .effects = {{.radius = 3}, {.kind = demo::Placement::Effect::shadow}}};
    const auto movie = GfxFile::parse(movie_of(MovieTags().place(placement)));
    ASSERT_TRUE(movie) << movie.error().message;
    const Place& placed = *movie->tags[0].as<Place>();
    // A quarter turn leaves nothing on the diagonal of the matrix; the scale of 2 moves to the
    // other two numbers.
    EXPECT_THAT(*placed.matrix->scale, ElementsAre(0, 0));
    EXPECT_THAT(*placed.matrix->rotate, ElementsAre(2, -2));
    // The tint names three channels, and alpha stays at a full 256.
    EXPECT_THAT(*placed.color_transform->mult, ElementsAre(256, 128, 0, 256));
    EXPECT_THAT(*placed.color_transform->add, ElementsAre(0, 0, 255, 0));
    EXPECT_EQ(placed.blend_mode, 8);
    // Filters and a blend mode are read in version 3 alone, so this also shows which version was
    // written.
    ASSERT_EQ(placed.filters.size(), 2U);
    EXPECT_EQ(placed.filters[0].bytes.at(6), 3);  // whole pixels, behind the colour and the fraction
    EXPECT_EQ(placed.filters[1].kind, 0);
}

TEST(Movies, TellWhereATagIsWrong) {
    const Bytes place(1, 0);
    // The place in a message is that of the tag's body, 0x2 for a first tag with a short header.
    // For the sprite the prefix comes twice, and the inner place counts from the sprite's own
    // stream. In the font the table of offsets starts at 7, so the stored 9 and 8 become 0x10 and
    // 0xf, an end before its start.
    const std::pair<MovieTags, std::string_view> cases[] = {
        {MovieTags().tag(28, {1, 0, 0}), "tag 28 at 0x2: tag 28: 1 unread bytes"},
        {MovieTags().tag(59, {1}), "tag 59 at 0x2: truncated: need 2 bytes at 0x0 of 0x1"},
        {MovieTags().tag(43, {'a', 0, 1, 1}), "tag 43 at 0x2: tag 43: 2 unread bytes"},
        {MovieTags().tag(71, {0, 0, 1, 0, 0}), "tag 71 at 0x2: ImportAssets2 reserved bytes are not 01 00"},
        {MovieTags().sprite(1, MovieTags().tag(28, {1})),
         "tag 39 at 0x2: tag 28 at 0x2: truncated: need 2 bytes at 0x0 of 0x1"},
        {MovieTags().tag(70, {0, 1, 1, 0, 1, 8}), "tag 70 at 0x2: filter type 8"},
        {MovieTags().tag(34, {1, 0, 0, 4, 0, 0}),
         "tag 34 at 0x2: button action offset does not point after the records"},
        {MovieTags().tag(75, {1, 0, 0, 0, 0, 1, 0, 9, 0, 8, 0}), "tag 75 at 0x2: font glyph 0: offsets 0x10..0xf"},
    };
    for (const auto& [tags, message] : cases) EXPECT_EQ(error_of(movie_of(tags)), message);
}

TEST(Movies, WithSpritesInSpritesWithoutEndAreRefused) {
    MovieTags tags;
    // Each round wraps all that was made so far in one more sprite, so the loop ends with 64
    // levels, the most that is accepted. One more is refused.
    for (int level = 0; level < 64; ++level) tags = MovieTags().sprite(1, tags);
    EXPECT_EQ(error_of(movie_of(tags)), "");
    EXPECT_THAT(error_of(movie_of(MovieTags().sprite(1, tags))), HasSubstr("sprites nested in more than 64 levels"));
}

TEST(Movies, ReadPlacementsAndButtonsOfEveryForm) {
    ByteBuilder place;  // with an image, a glow, a blend mode and a key press without actions
    // The first flags 0x82 stand for clip actions and a character, the second 0x13 for an image, a
    // blend mode and filters. The class name comes from the image flag together with the
    // character.
    place.u8(0x82).u8(0x13).u16(7).nul_text("Card").u16(5).u8(1).u8(2).fill(15, 3).u8(8);
    // After two unused bytes and the events of the whole list there is one event of length 1, its
    // key 13, and then the zero that ends the list.
    place.u16(0).u32(0x20000).u32(0x20000).u32(1).u8(13).u32(0);
    ByteBuilder button;  // a record that is shown when up, then actions to the end
    // The offset of 10 covers its own two bytes, a record of seven and the zero behind it. The
    // action's size of 0 makes it the last one, and its two bytes are two actions, the second
    // being End.
    button.u16(9).u8(1).u16(10).u8(1).u16(2).u16(3).u8(0).u8(0).u8(0).u16(0).u16(1).u8(6).u8(0);
    const auto movie = GfxFile::parse(movie_of(MovieTags().tag(70, place.bytes).tag(34, button.bytes)));
    ASSERT_TRUE(movie) << movie.error().message;

    const Place& placed = *movie->tags[0].as<Place>();
    EXPECT_EQ(placed.class_name, "Card");
    EXPECT_EQ(placed.filters, (std::vector<Filter>{{2, Bytes(15, 3)}}));
    EXPECT_EQ(placed.blend_mode, 8);
    EXPECT_EQ(placed.clip_actions.at(0).key_code, 13);
    EXPECT_TRUE(placed.clip_actions.at(0).actions.empty());
    const DefineButton2& made = *movie->tags[1].as<DefineButton2>();
    EXPECT_EQ(made.records.at(0).character_id, 2);
    EXPECT_EQ(made.actions.at(0).actions.size(), 2U);

    const auto blocks = movie->action_blocks();
    // The key press counts as a block although it has no actions.
    ASSERT_EQ(blocks.size(), 2U);
    EXPECT_EQ(blocks[0].first, BlockKind::ClipEvent);
    EXPECT_EQ(blocks[1].first, BlockKind::Button);
}

TEST(Movies, SurviveDamage) {
    // The menu is used because it mixes fonts, shapes, sprites, text and a script, so damage can
    // land in many kinds of tag.
    qv_base::expect_survives_damage(movie_of(menu()), GfxFile::parse);
}

TEST(Coverage, CountsWhatScriptsUse) {
    const auto request = [](std::string_view url) {
        ByteBuilder block;
        // The length is that of the address, its closing zero and the five bytes of "beep" with
        // its own: size + 6.
        block.u8(0x83).u16(static_cast<std::uint16_t>(url.size() + 6)).nul_text(url).nul_text("beep").u8(0);
        return block.bytes;
    };
    MovieTags tags;
    // The same command with and without its prefix has to be counted under one name. The third has
    // a prefix and nothing after it, which counts as the empty name.
    tags.tag(12, request("FSCommand:PlaySound")).tag(12, request("PlaySound")).tag(12, request("FSCommand:"));
    Coverage coverage;
    coverage.add(*GfxFile::parse(movie_of(tags)));
    EXPECT_EQ(coverage.blocks, 3U);
    EXPECT_EQ(coverage.commands, (std::map<std::string, std::uint64_t>{{"PlaySound", 2}, {"", 1}}));
    // Two requests ask for the same sound, and it is listed once.
    EXPECT_THAT(coverage.sounds, ElementsAre("beep"));
    EXPECT_EQ(coverage.unused_opcodes().size(), 98U);  // all but End and GetURL
    EXPECT_EQ(coverage.unused_opcodes().front(), "NextFrame");

    Coverage of_menu;
    of_menu.add(*GfxFile::parse(movie_of(menu())));
    // The script in the menu repeats names, and the compiled code has a single pool of constants
    // for them, which its pushes refer to by index.
    EXPECT_EQ(of_menu.constant_pools, 1U);
    EXPECT_TRUE(of_menu.constants.contains("attachMovie"));
    EXPECT_GT(of_menu.push_types.at("constant"), 3U);
}

}  // namespace
}  // namespace qv_gfx_formats
