/*
 * Builds small movies in memory with MovieTags, parses them and checks what Movie makes of them.
 * Most tests draw onto a canvas and compare pixels, which seen() turns into letters and count()
 * adds up; others look at script variables, render statistics or diagnostics. Several draw the
 * same movie more than once, because a Movie keeps state between renderings and reports through
 * has_changed() whether a new one is needed. The last tests feed it excessive, very detailed and
 * damaged input.
 */
#include "qv-hud/movie.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "writers/movie.hpp"

namespace qv_hud {
namespace {

using demo::MovieTags;
using demo::Placement;
using testing::ElementsAre;

constexpr demo::Colour red{255, 0, 0, 255}, blue{0, 0, 255, 255};

qv_gfx_formats::GfxFile parsed(const MovieTags& tags, double frames_per_second = 30) {
    // The stage is as large as the default canvas of seen(), so a stage pixel is a canvas pixel
    // there.
    const demo::Stage stage{.width = 40, .height = 40, .frames_per_second = frames_per_second};
    return qv_gfx_formats::GfxFile::parse(demo::movie(stage, tags)).value();
}

demo::Outline box(double x, double y, double width, double height) {
    return {{x, y}, {x + width, y}, {x + width, y + height}, {x, y + height}};
}

// A font whose only letter, "A", is a square of half an em.
const demo::OutlineFont squares{.glyphs = {{u'A', 0.5, {{{0, 0}, {0.5, 0}, {0.5, -0.5}, {0, -0.5}}}}},
                                .has_layout = false};

// What a movie of 40 x 40 pixels looks like, each pixel as letters: "." for nothing, "r" for red, "b" for blue, "?"
// for all between.
std::vector<std::string> seen(Movie& movie, int width = 40, int height = 40, const RenderOptions& options = {}) {
    Canvas canvas(width, height);
    movie.render(canvas, {}, options);
    std::vector<std::string> rows(height);
    for (std::size_t i = 0; i < canvas.normal().size(); ++i) {
        const Canvas::Pixel& pixel = canvas.normal()[i];
        // The comparison is exact: a pixel that an edge covers in part, or that is half
        // transparent, becomes "?". A count of "r" therefore demands full coverage.
        const char letter = pixel == Canvas::Pixel{}             ? '.'
                            : pixel == Canvas::Pixel{1, 0, 0, 1} ? 'r'
                            : pixel == Canvas::Pixel{0, 0, 1, 1} ? 'b'
                                                                 : '?';
        rows[i / width] += letter;
    }
    return rows;
}

std::ptrdiff_t count(const std::vector<std::string>& rows, char letter) {
    std::ptrdiff_t sum = 0;
    for (const std::string& row : rows) sum += std::ranges::count(row, letter);
    return sum;
}

TEST(Movies, DrawShapesWhereTheyArePlaced) {
    MovieTags tags;
    tags.shape(1, red, {box(0, 0, 10, 20)}).place({.character = 1, .x = 10, .y = -2}).frame();
    Movie movie(parsed(tags), {});
    const auto rows = seen(movie);
    // The box is 20 high but starts two rows above the canvas, which leaves 10 * 18 pixels.
    EXPECT_EQ(count(rows, 'r'), 180);
    EXPECT_EQ(count(rows, '.'), 40 * 40 - 180);
    // The last red row, as the box ends at y = 18.
    EXPECT_EQ(rows[17], std::string(10, '.') + std::string(10, 'r') + std::string(20, '.'));

    Canvas large(80, 80);
    // Doubled and moved by 5, the box starts at y = -2 * 2 + 5 = 1, so now all of it lies on the
    // canvas.
    EXPECT_EQ(movie.render(large, {2, 0, 0, 2, 5, 5}), (RenderStats{.nodes = 1}));
    EXPECT_EQ(std::ranges::count(large.normal(), Canvas::Pixel{1, 0, 0, 1}), 20 * 40);
}

TEST(Movies, RunAsTimePasses) {
    const MovieTags counting = MovieTags().run("var n = 0; function onEnterFrame() { n++; }").frame();
    Movie movie(parsed(counting), {});
    // A quarter of a second at 30 frames is 7.5 ticks. Seven run, and the half is kept for later.
    EXPECT_EQ(movie.advance(0.25), 7U);
    EXPECT_EQ(movie.vm.get_path("n"), qv_gfx_vm::Arg(7));
    // Each hundredth adds 0.3 of a tick: 0.5 + 0.3 is not enough, and the next one reaches 1.1.
    EXPECT_EQ(movie.advance(0.01), 0U);
    EXPECT_EQ(movie.advance(0.01), 1U);  // a sixtieth was left over

    Movie still(parsed(counting, 0), {});
    // A file that states no frame rate still runs, here at one tick a second.
    EXPECT_EQ(still.advance(2.5), 2U);
}

TEST(Movies, DrawLinesAtLeastOnePixelWide) {
    // Adds up the alpha down column 5, which the line crosses, and so measures its thickness in
    // pixels, however its edges fall between the rows.
    const auto rows_covered = [](double pen, float scale) {
        MovieTags tags;
        tags.shape(1, {{demo::PenLine{pen, red, false}, {{{0, 0}, {10, 0}}}}}).place({.character = 1, .y = 10}).frame();
        Movie movie(parsed(tags), {});
        Canvas canvas(20, 40);
        movie.render(canvas, {scale, 0, 0, scale, 0, 0});
        float sum = 0;
        for (int y = 0; y < 40; ++y) sum += canvas.normal()[5 + 20 * y][3];
        return sum;
    };
    // A pen of half a pixel is widened to one; one of 3 at scale 2 is drawn as it is, 6 pixels
    // wide.
    EXPECT_NEAR(rows_covered(0.5, 1), 1, 1e-5);
    EXPECT_NEAR(rows_covered(3, 2), 6, 1e-5);
}

// Two overlapping masks over a blue ground, and what else may serve as a mask.
TEST(Movies, ShowOnlyWhatMasksLetThrough) {
    const auto masked = [](std::uint16_t first, std::uint16_t second) {
        MovieTags tags;
        tags.shape(1, red, {box(0, 0, 20, 40)}).shape(2, red, {box(0, 0, 40, 10)}).text_field(3, {.text = "A"});
        tags.shape(4, blue, {box(0, 0, 40, 40)});
        // Both masks reach up to depth 9 and so cover the blue box at depth 3. What stays blue is
        // what both let through.
        tags.place({.depth = 1, .character = first, .masks_up_to = 9});
        tags.place({.depth = 2, .character = second, .masks_up_to = 9}).place({.depth = 3, .character = 4}).frame();
        Movie movie(parsed(tags), {});
        return count(seen(movie), 'b');
    };
    EXPECT_EQ(masked(1, 1), 20 * 40);
    // The left half and the upper ten rows overlap in 20 x 10 pixels.
    EXPECT_EQ(masked(1, 2), 20 * 10);
    // With the text field as the second mask nothing is let through.
    EXPECT_EQ(masked(1, 3), 0);
}

// A square of 4 pixels with a hard glow, half transparent as a whole: the glow does not show through the square.
TEST(Movies, FilterANodeByItself) {
    MovieTags tags;
    // The high strength saturates even the thin rim of the blur, so every pixel that the glow
    // reaches has its full colour.
    const Placement::Effect glow{.kind = Placement::Effect::glow, .radius = 3, .colour = blue, .strength = 100};
    tags.shape(1, red, {box(0, 0, 4, 4)});
    tags.place({.character = 1, .x = 8, .y = 8, .alpha = 0.5, .effects = {glow}}).frame();
    Movie movie(parsed(tags), {});
    const auto row_through_it = [&](int width, float scale) {
        const int height = static_cast<int>(20 * scale);
        Canvas canvas(width, height);
        movie.render(canvas, {scale, 0, 0, scale, 0, 0});
        std::string row;
        // The index starts the middle row of the canvas, which passes through the square at every
        // scale used here.
        for (const Canvas::Pixel& pixel : canvas.normal().subspan(width * height / 2, width))
            row += pixel == Canvas::Pixel{0.5F, 0, 0, 0.5F}   ? 'r'
                   : pixel == Canvas::Pixel{0, 0, 0.5F, 0.5F} ? 'b'
                                                              : '.';
        return row;
    };
    // The square covers the columns 8 to 11, and a window of three adds one column of glow on each
    // side.
    EXPECT_EQ(row_through_it(20, 1), ".......brrrrb.......");
    EXPECT_EQ(row_through_it(40, 2), "..............bbrrrrrrrrbbb.............");  // windows of six pixels lean left
    // The canvas ends inside the square, which must not change the part that is left.
    EXPECT_EQ(row_through_it(10, 1), ".......brr");
}

TEST(Movies, FollowDrawingsOfScripts) {
    const std::pair<std::string_view, char> cases[] = {
        // What lies at (2, 2) after a triangle from (0, 0) was drawn with such a start and such an end.
        {"beginFill(16711680); TRIANGLE", 'r'},
        {"clear(); beginFill(255, 100); TRIANGLE endFill(); lineTo(9, 9);", 'b'},
        {"beginFill(255, 50); TRIANGLE", '?'},
        {"beginFill(16711680); TRIANGLE clear();", '.'},
        {"beginFill(16711680); TRIANGLE endFill(); clear(); beginFill(255);", '.'},
        {"TRIANGLE", '.'},
        {"lineStyle(4); moveTo(20, 20); beginFill(255); moveTo(0, 0); curveTo(20, 0, 0, 20);", 'b'},
    };
    // The cases show that clear() drops earlier areas, that a fill needs a path and a path needs a
    // fill, and that a drawing which was never ended is still filled. The last one closes a curve
    // from (0, 0) to (0, 20) that bulges to the right around the point.
    for (const auto& [source, expected] : cases) {
        std::string script(source);
        // The last case has no triangle and is run as it stands.
        if (const auto at = script.find("TRIANGLE"); at != std::string::npos)
            script.replace(at, 8, "lineTo(10, 0); lineTo(0, 10);");
        Movie movie(parsed(MovieTags().run(script).frame()), {});
        EXPECT_EQ(seen(movie)[2][2], expected) << source;
    }
}

TEST(Movies, FindTheirPicturesByName) {
    // Directories are cut at either kind of slash, and only the last extension goes. A name that
    // is nothing but an extension leaves an empty stem.
    EXPECT_EQ(movie::stem("a/b\\c.d.png"), "c.d");
    EXPECT_EQ(movie::stem("plain"), "plain");
    EXPECT_EQ(movie::stem(".png"), "");

    MovieTags tags;
    tags.image(1, 1, 1, "textures\\Flag.tga").image(2, 1, 1, "missing.tga");
    tags.shape(3, {{demo::PictureFill{.picture = 1}, {box(0, 0, 40, 20)}}});
    tags.shape(4, {{demo::PictureFill{.picture = 2}, {box(0, 20, 40, 20)}}});
    Movie movie(parsed(tags.place({.depth = 1, .character = 3}).place({.depth = 2, .character = 4}).frame()), {});
    EXPECT_THAT(movie.external_stems(), ElementsAre("Flag", "missing"));
    // Until pictures are attached their fills draw nothing.
    EXPECT_EQ(count(seen(movie), '.'), 40 * 40);
    const auto source = [](std::string_view stem) {
        return stem == "Flag" ? std::make_shared<const Image>(Image{{255, 0, 0, 255}, 1, 1}) : nullptr;
    };
    // Counts the pictures that were found; the source returns null for "missing".
    EXPECT_EQ(movie.attach_bitmaps(source), 1U);
    // The placeholder colour fills only the area whose picture is still absent, the lower half.
    const auto rows = seen(movie, 40, 40, {.placeholder = Color{0, 0, 1, 1}});
    EXPECT_EQ(count(rows, 'r'), 40 * 20);
    EXPECT_EQ(count(rows, 'b'), 40 * 20);
    Canvas canvas(1, 1);
    // The fill without a picture is counted too, and so is the second shape, although it lies
    // outside a canvas of one pixel.
    EXPECT_EQ(movie.render(canvas, {}), (RenderStats{.bitmap_fills = 2, .nodes = 2}));
}

TEST(Movies, StretchPicturesToTheSizeThatTheyReckonWith) {
    MovieTags tags;
    tags.image(1, 30, 20, "flag.tga")
        .shape(2, {{demo::PictureFill{.picture = 1, .smooth = false}, {box(0, 0, 30, 20)}}});
    Movie movie(parsed(tags.place({.character = 2}).frame()), {});
    // The file says 30 x 20 but the image has 2 x 1 pixels, so each of them must cover 15 x 20.
    // Without smoothing the border between them is sharp.
    movie.attach_bitmaps([](std::string_view) {
        return std::make_shared<const Image>(Image{{255, 0, 0, 255, 0, 0, 255, 255}, 2, 1});
    });
    EXPECT_THAT(seen(movie),
                testing::Contains(std::string(15, 'r') + std::string(15, 'b') + std::string(10, '.')).Times(20));
}

// The movie's own font has no letters.
TEST(Movies, WriteWithTheLibrarysFonts) {
    // The library offers its font under the name "Outer", which the movie below imports for its
    // own character 1.
    const FontLib library(parsed(MovieTags().font(7, "Squares", squares).export_as({{7, "Outer"}}).frame()));
    MovieTags tags;
    tags.font(1, "Squares", {}).import("somewhere.gfx", {{1, "Outer"}});
    tags.text_field(2, {.width = 40, .font = 1, .size = 20, .colour = red, .text = "TEXT_LAP"});
    Movie movie(parsed(tags.place({.character = 2, .name = "field"}).run("var w = field.textWidth;").frame()), library);
    EXPECT_EQ(movie.vm.get_path("w"), qv_gfx_vm::Arg(80));  // eight letters of half an em

    Canvas canvas(40, 40);
    // Seven of the eight characters of TEXT_LAP are not in the font, which knows only "A".
    EXPECT_EQ(movie.render(canvas, {}), (RenderStats{.missing_glyphs = 7, .nodes = 1}));
    movie.set_localizer(std::make_shared<const Localizer>(
        [](std::string_view key) { return key == "TEXT_LAP" ? std::optional<std::string>("AAA") : std::nullopt; }));
    // No script has run since the rendering, but the new localizer changes what the field shows.
    EXPECT_TRUE(movie.has_changed());
    // Half an em at size 20 makes each letter a square of 10 x 10 pixels.
    EXPECT_EQ(count(seen(movie), 'r'), 3 * 10 * 10);
}

TEST(Movies, TellTheFirstFewFaultsOfTheirScriptsOnce) {
    Movie movie(parsed(MovieTags().run("missing(); function Fail() { missing(); }").frame()), {});
    // Reading the diagnostics also takes them, so the second call finds none.
    EXPECT_EQ(movie.new_diags().size(), 1U);
    EXPECT_TRUE(movie.new_diags().empty());
    std::size_t told = 0;
    for (int i = 0; i < 100; ++i) {
        // Each of these calls fails in the same way, so only a limit on the reports can end the
        // count.
        static_cast<void>(movie.vm.invoke("Fail"));
        told += movie.new_diags().size();
    }
    // With the one from the start that makes ten; further faults are not told.
    EXPECT_EQ(told, 9U);
}

TEST(Movies, TellEachFunctionThatTheyRefuseOnce) {
    Movie movie(parsed(MovieTags().frame()), {});
    // The second SetTime is refused as well but not reported again.
    for (const char* function : {"SetTime", "SetTime", "SetLap"}) movie.call(function, {});
    EXPECT_THAT(movie.new_diags(), ElementsAre("no function SetTime", "no function SetLap"));
}

// What is kept from one rendering to the next never shows.
TEST(Movies, LookTheSameWhetherDrawnAnewOrNot) {
    MovieTags tags;
    const Placement::Effect glow{.kind = Placement::Effect::glow, .radius = 3, .colour = blue};
    tags.shape(1, red, {box(0, 0, 9, 9)}).shape(2, blue, {box(0, 0, 20, 20)});
    // The scene has something for each way of drawing: a box between two pixels, a mask over
    // another box, and a half transparent node with a filter.
    tags.place({.depth = 1, .character = 2, .x = 3.5});
    tags.place({.depth = 2, .character = 1, .name = "mask", .scale = 2, .masks_up_to = 3});
    tags.place({.depth = 3, .character = 2, .x = 5, .y = 5});
    tags.place({.depth = 4, .character = 1, .name = "lit", .x = 20.5, .y = 20, .alpha = 0.7, .effects = {glow}});
    // Three of every four ticks each change one thing: the mask's position, the alpha of the
    // filtered node, or the script's own drawing. The fourth changes nothing.
    tags.run(
        "var t = 0; function onEnterFrame() { t++; if (t % 4 == 1) mask._x += 1; if (t % 4 == 2) lit._alpha -= 7;"
        " if (t % 4 == 3) { clear(); beginFill(255 * t, 60); lineTo(t, 0); lineTo(0, 30); } }");
    const auto file = parsed(tags.frame());
    Movie kept(file, {});
    Canvas canvas(40, 40);
    EXPECT_TRUE(kept.has_changed());
    for (int tick = 0; tick < 16; ++tick) {
        canvas.clear();
        kept.render(canvas, {});
        EXPECT_FALSE(kept.has_changed());
        // The other movie gets to the same tick without being drawn on the way, so it cannot
        // profit from earlier renderings. Any difference in pixels comes from something kept too
        // long.
        Movie fresh(file, {});
        for (int i = 0; i < tick; ++i) fresh.vm.tick();
        Canvas other(40, 40);
        fresh.render(other, {});
        EXPECT_TRUE(std::ranges::equal(canvas.normal(), other.normal())) << tick;
        kept.vm.tick();
        // After this tick t is tick + 1, so the quiet one, where t is a multiple of four, has tick
        // % 4 == 3.
        EXPECT_EQ(kept.has_changed(), tick % 4 != 3) << tick;
    }
}

// A few bytes of script can ask for more than fits into memory, or than can be drawn in a minute.
TEST(Movies, LeaveOutWhatNoScreenCouldShow) {
    const auto alpha_of = [](int areas, bool with_clips) {
        // The areas pile up either in one drawing or in a clip each, as both ways must have a
        // limit.
        const std::string clip = with_clips ? "createEmptyMovieClip('c' + i, i + 1)" : "this";
        Movie movie(parsed(MovieTags()
                               .run("for (var i = 0; i < " + std::to_string(areas) + "; i++) { var c = " + clip +
                                    "; c.beginFill(255, 1); c.moveTo(0, 0); c.lineTo(40, 0); c.lineTo(40, 40);"
                                    " c.lineTo(0, 40); c.endFill(); }")
                               .frame()),
                    {});
        Canvas canvas(40, 40);
        movie.render(canvas, {});
        return canvas.normal()[0][3];
    };
    for (const bool with_clips : {false, true}) {
        // Each layer lets 99 % through, so twenty of them give an alpha of about 0.18. So few must
        // all be drawn.
        EXPECT_NEAR(alpha_of(20, with_clips), 1 - std::pow(0.99, 20), 1e-3);
        // All 1000 layers would come to more than 0.99. An alpha below 0.9 means that fewer than
        // 230 were drawn.
        EXPECT_LT(alpha_of(1000, with_clips), 0.9) << with_clips;
    }
}

// Drawing programs turn pictures into shapes of hundreds of colours, each with spots all over them.
TEST(Movies, DrawEveryColourOfATracedPicture) {
    std::vector<demo::ShapePart> colours;
    for (int i = 0; i < 200; ++i) {
        // Fifty spots to a row, five pixels apart: number 199 lies at (245, 15). Each colour has a
        // second spot mirrored to the opposite corner, so the spots are small but the bounds of
        // the colours are large and overlap.
        const double x = i % 50 * 5, y = i / 50 * 5;
        colours.push_back({red, {box(x, y, 4, 4), box(395 - x, 395 - y, 4, 4)}});
    }
    Movie movie(parsed(MovieTags().shape(1, colours).place({.character = 1}).frame()), {});
    // Two spots of 4 x 4 pixels for each of 200 fills. The second rendering must not lose any
    // either.
    for (const char* time : {"first", "second"}) EXPECT_EQ(count(seen(movie, 400, 400), 'r'), 200 * 2 * 16) << time;
}

TEST(Movies, DrawWhateverADamagedFileStillSays) {
    const std::vector<Placement::Effect> effects{{.kind = Placement::Effect::shadow, .distance = 2},
                                                 {.kind = Placement::Effect::blur}};
    // The file uses many features at once, among them a gradient, a picture, lines, text, a mask,
    // filters and a blend mode, so that a damaged byte can reach the code for each.
    const demo::GradientFill fade{{{0, red}, {1, blue}}, {0, 0}, {20, 0}};
    MovieTags tags;
    tags.font(1, "Squares", squares).image(2, 1, 1, "flag.tga");
    tags.shape(3, {{fade, {box(0, 0, 20, 20)}},
                   {demo::PictureFill{.picture = 2}, {{{2, 2}, {9, 2, true}, {9, 9}}}},
                   {demo::PenLine{2, red}, {box(3, 3, 9, 9)}}});
    tags.text_field(4, {.font = 1, .size = 10, .text = "A A"}).place({.depth = 1, .character = 3, .masks_up_to = 2});
    tags.place({.depth = 2, .character = 3, .turn = {1, 0.2, 0.1, 1}, .effects = effects});
    tags.place({.depth = 3, .character = 4, .alpha = 0.5, .blend = Placement::add}).frame();
    demo::Bytes bytes = demo::movie({.width = 40, .height = 40}, tags);
    int drawn = 0;
    for (std::uint8_t& byte : bytes) {
        const std::uint8_t original = byte;
        // Each byte is tried with all bits set and with its lowest bit flipped, one byte at a
        // time; it is restored below before the next one is touched.
        for (const int value : {0xFF, original ^ 1}) {
            byte = static_cast<std::uint8_t>(value);
            const auto file = qv_gfx_formats::GfxFile::parse(bytes);
            // The parser may refuse a damaged file. Those that it accepts must be drawn without a
            // crash, whatever they look like.
            if (!file) continue;
            Movie movie(*file, {});
            movie.attach_bitmaps([](std::string_view) {
                return std::make_shared<const Image>(Image{{9, 9, 9, 9}, 1, 1});
            });
            Canvas canvas(24, 24);
            movie.render(canvas, {});
            ++drawn;
        }
        byte = original;
    }
    // Makes sure that enough damaged files got past the parser for the test to mean something.
    EXPECT_GT(drawn, 200);
}

}  // namespace
}  // namespace qv_hud
