#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "writers/bytes.hpp"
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
// Lengths are pixels unless they say otherwise; characters are numbered by whoever describes the movie. Texts are
// ASCII, as movies have one byte for a letter.
namespace demo {

using Outline = std::vector<std::array<double, 2>>;  // closed by itself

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
    std::uint16_t depth = 1;
    std::optional<std::uint16_t> character;  // without one the clip at this depth is moved
    std::string name;
    double x = 0, y = 0;
    double scale = 1;
    std::optional<double> alpha;               // 0 to 1
    std::optional<std::uint16_t> masks_up_to;  // hides what lies outside it, up to this depth
    bool replaces = false;                     // the clip at this depth, whose name it takes over
};

class MovieTags {
public:
    using Names = std::vector<std::pair<std::uint16_t, std::string>>;

    MovieTags& shape(std::uint16_t id, Colour fill, const std::vector<Outline>& outlines);
    MovieTags& text_field(std::uint16_t id, const TextField& field);
    MovieTags& font(std::uint16_t id, std::string_view name);  // plain strokes: letters, digits, some signs
    MovieTags& sprite(std::uint16_t id, const MovieTags& timeline);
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
