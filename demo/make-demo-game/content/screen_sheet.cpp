/*
 * Draws the basic forms of the demo's screens as outlines around the origin or to the right of it,
 * filled with a colour, a gradient or a picture. The font and the flag are only asked for by name
 * here; the functions that make them use the same constants, so that both sides agree.
 */
#include "make-demo-game/content/screen_sheet.hpp"

#include <cmath>

#include "make-demo-game/content/paint.hpp"

namespace demo {

namespace {

constexpr const char* font_file = "gfxfontlib.gfx";
constexpr const char* font_name = "HelvNeueLTStd_77_Bold_Cnd";  // the engine's lists ask for it, too

constexpr const char* flag_name = "chequers";
// Eight pixels a field, 64 fields across and two down: 512 by 16 pixels.
constexpr std::uint16_t flag_field = 8, flag_width = 64 * flag_field, flag_height = 2 * flag_field;

}  // namespace

ScreenSheet::ScreenSheet() {
    use_font(font_file, font_name);
}

MovieSheet::Thing ScreenSheet::bar(double width, double height, const Colour& colour, double slope) {
    return bar(width, height, colour, colour, slope);
}

MovieSheet::Thing ScreenSheet::bar(double width, double height, const Colour& left, const Colour& right, double slope) {
    // The upper edge is moved to the right by this much, the lower one stays. At a height of 50
    // and a slope of 0.18 that is 9, so the form takes up its width plus 9.
    const double shift = slope * height;
    const std::vector<Outline> outline = {{{shift, 0}, {width + shift, 0}, {width, height}, {0, height}}};
    if (left == right) return shape({{left, outline}});
    return shape({{GradientFill{{{0, left}, {1, right}}, {0, 0}, {width + shift, 0}}, outline}});
}

MovieSheet::Thing ScreenSheet::band(double width, double height, const Colour& colour, double slope) {
    // Half the shift goes to each side, so that the middle of the band stays at x = 0 whatever the
    // slope.
    const double left = -width / 2, right = width / 2, shift = slope * height / 2;
    // The same colour without alpha, so that only the opacity changes along the way. A band 200
    // wide has its full colour from -40 to 40.
    const Colour none = look::faded(colour);
    return shape({{GradientFill{{{0, none}, {0.3, colour}, {0.7, colour}, {1, none}}, {left, 0}, {right, 0}},
                   {{{left + shift, 0}, {right + shift, 0}, {right - shift, height}, {left - shift, height}}}}});
}

MovieSheet::Thing ScreenSheet::chevron(double height, const Colour& colour) {
    // At a height of 100 the notch on the left reaches in to 42 and the tip lies at 76.
    const double depth = 0.42 * height, thickness = 0.34 * height;
    return shape({{colour,
                   {{{0, 0},
                     {thickness, 0},
                     {thickness + depth, height / 2},
                     {thickness, height},
                     {0, height},
                     {depth, height / 2}}}}});
}

MovieSheet::Thing ScreenSheet::chequers(int fields, double field_size) {
    // Fields of 4 give a scale of 0.5, so the picture is 256 wide and centred on x = 0. The
    // outline cuts out its middle: fewer than 64 fields lose the faded ends, and more would reach
    // past the picture, which does not repeat.
    const double scale = field_size / flag_field, right = fields * field_size / 2, height = 2 * field_size;
    const PictureFill flag = {.picture = picture(flag_width, flag_height, std::string(flag_name) + ".dds"),
                              .corner = {-flag_width * scale / 2, 0},
                              .scale = scale,
                              .repeats = false};
    return shape({{flag, {{{-right, 0}, {right, 0}, {right, height}, {-right, height}}}}});
}

textures::Texture chequers_texture() {
    return texture(flag_name,
                   Picture::paint(flag_width, flag_height,
                                  [](std::uint32_t x, std::uint32_t y) {
                                      // 0 in the middle and 1 at the left edge. At column 128 it
                                      // is 0.5, which leaves a white field an alpha of 0.75. The
                                      // other fields are fully transparent.
                                      const double side = std::abs(2.0 * x / flag_width - 1);
                                      const bool is_white = (x / flag_field + y / flag_field) % 2 == 0;
                                      return look::with_alpha(look::white, is_white ? 1 - side * side : 0);
                                  }),
                   Pixels::plain);
}

MovieSheet::Thing ScreenSheet::line(double width, double size, const Colour& colour, TextField::Align align,
                                    const std::string& text) {
    return MovieSheet::text(
        {.width = width, .height = 1.4 * size, .size = size, .colour = colour, .align = align, .text = text});
}

// Names go into the source as they are, so each has to be a valid function name. An empty list
// gives an empty string.
std::string without_effect(const std::vector<std::string>& names) {
    std::string source;
    for (const std::string& name : names) source += "function " + name + "() {}\n";
    return source;
}

Bytes font_library() {
    // The export refers to the font by the number 1 that it was given just before, so the two must
    // match.
    return movie({}, MovieTags().font(1, font_name).export_as({{1, font_name}}).frame());
}

void add_movie(Game& game, const std::string& path, Bytes movie) {
    game.archives[resident_archive].push_back({path, std::move(movie), Packing::lzss});
}

}  // namespace demo
