#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "writers/bytes.hpp"
#include "writers/outline.hpp"
#include "writers/textures.hpp"

// Writes the user-interface movies of the head-up display and the menus.
//
//   MovieTags tags;
//   tags.import("gfxfontlib.gfx", {{1, "Bold"}})
//       .shape(2, {40, 40, 60, 255}, {{{0, 0}, {200, 0}, {200, 50}, {0, 50}}})
//       .text_field(3, {.width = 180, .height = 40, .font = 1, .size = 24, .text = "LAP 1"})
//       .place({.depth = 1, .character = 2})
//       .place({.depth = 2, .character = 3, .name = "lap_txt", .x = 10, .y = 5})
//       .run("function SetLap(lap) { lap_txt.text = 'LAP ' + lap; }")
//       .frame();
//   const Bytes file = movie({.width = 1280, .height = 720}, tags);
//
// Lengths are pixels unless they say otherwise; characters are numbered by the caller (movie_sheet.hpp
// does it by itself). Texts are UTF-8 here; movies store only the letters up to U+00FF.
namespace demo {

struct GradientFill {
    struct Stop {
        double at;  // 0 to 1 on the way
        Colour colour;
    };
    std::vector<Stop> stops;
    std::array<double, 2> from, to;  // for rings, from the centre to the edge
    bool rings = false;
};
struct PictureFill {
    std::uint16_t picture;
    std::array<double, 2> corner = {0, 0};  // where the picture's upper left corner lies
    double scale = 1;                       // pixels of the movie for one of the picture
    bool repeats = true;
    bool smooth = true;
};
struct PenLine {
    double width;
    Colour colour;
    bool closes = true;  // back to where it began
};
// Outlines and what is done with them. Lines lie over what is filled.
struct ShapePart {
    std::variant<Colour, GradientFill, PictureFill, PenLine> paint;
    std::vector<Outline> outlines;
};

struct TextField {
    double width = 100, height = 30;
    std::uint16_t font = 0;
    double size = 12;
    Colour colour{255, 255, 255, 255};
    enum Align : std::uint8_t { left, right, centre } align = left;
    bool wraps = false;
    std::string text;
};

struct Placement {
    // Turns, stretches and skews: x' = a x + c y, y' = b x + d y.
    struct Turn {
        double a = 1, b = 0, c = 0, d = 1;
    };
    struct Tint {
        std::array<double, 3> times{1, 1, 1};  // red, green, blue
        std::array<int, 3> plus{0, 0, 0};      // 255 is all of it
    };
    enum Blend : std::uint8_t { normal = 1, multiply = 3, add = 8, subtract = 9 };
    // Drawn with a shape or a text, around it; a blur takes its place.
    struct Effect {
        enum Kind : std::uint8_t { shadow, blur, glow } kind = glow;
        double radius = 4;
        Colour colour{0, 0, 0, 255};
        double strength = 1;
        double angle = 0, distance = 0;  // of a shadow; the angle in radians, from the right and clockwise
    };

    std::uint16_t depth = 1;
    std::optional<std::uint16_t> character;  // without one the clip at this depth is moved
    std::string name;
    double x = 0, y = 0;
    double scale = 1;
    std::optional<double> alpha;               // 0 to 1
    std::optional<std::uint16_t> masks_up_to;  // hides what lies outside it, up to this depth
    bool replaces = false;                     // the clip at this depth, whose name it takes over
    Turn turn = {};                            // before the scale
    std::optional<Tint> tint = {};
    Blend blend = normal;
    std::vector<Effect> effects = {};
};

class MovieTags {
public:
    using Names = std::vector<std::pair<std::uint16_t, std::string>>;

    MovieTags& shape(std::uint16_t id, Colour fill, const std::vector<Outline>& outlines);
    MovieTags& shape(std::uint16_t id, const std::vector<ShapePart>& parts);
    MovieTags& text_field(std::uint16_t id, const TextField& field);
    MovieTags& font(std::uint16_t id, std::string_view name, const OutlineFont& font);
    MovieTags& font(std::uint16_t id, std::string_view name);  // the demo's own, see display_font.hpp
    MovieTags& sprite(std::uint16_t id, const MovieTags& timeline);
    // A picture for shapes to show. The movie has only its name; the game finds the picture in a texture container.
    MovieTags& image(std::uint16_t id, std::uint16_t width, std::uint16_t height, std::string_view file);

    MovieTags& place(const Placement& placement);
    MovieTags& remove(std::uint16_t depth);
    MovieTags& label(std::string_view name);        // of the frame that the next frame() closes
    MovieTags& run(std::string_view source);        // in that frame; see script.hpp
    MovieTags& run_first(std::string_view source);  // before the movie's first frame
    MovieTags& frame();

    MovieTags& import(std::string_view from, const Names& names);
    MovieTags& export_as(const Names& names);

    MovieTags& tag(std::uint16_t code, const Bytes& body);

    const Bytes& bytes() const { return bytes_.bytes; }
    std::uint16_t frames() const { return frames_; }

private:
    ByteBuilder bytes_;
    std::uint16_t frames_ = 0;
};

struct Stage {
    double width = 1280, height = 720;
    double frames_per_second = 30;
};
Bytes movie(const Stage& stage, const MovieTags& tags);

}  // namespace demo
