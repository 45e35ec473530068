#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "writers/movie.hpp"

namespace demo {

// A movie described as a tree of things with places. They get their numbers by themselves, and lie in the order of
// their lists, the first at the back.
//
//   MovieSheet sheet;
//   sheet.use_font("gfxfontlib.gfx", "Bold");
//   const auto plate = sheet.shape({{ink, {{{0, 0}, {200, 0}, {200, 50}, {0, 50}}}}});
//   const auto lap = sheet.clip({at(0, 0, plate), at(10, 5, sheet.text({.width = 180, .size = 24}), "lap_txt")});
//   const Bytes file = sheet.movie({}, {at(40, 600, lap, "lap")}, "function SetLap(n) { lap.lap_txt.text = n; }");
class MovieSheet {
public:
    using Thing = std::uint16_t;

    void use_font(std::string_view from, std::string_view name);  // for the texts that follow

    Thing shape(const std::vector<ShapePart>& parts);
    Thing text(TextField field);
    Thing picture(std::uint16_t width, std::uint16_t height, std::string_view file);  // for shapes to be filled with
    Thing clip(const std::vector<Placement>& things, std::string_view label = "");    // of its only frame

    // A thing that stands still, and moves when it is told to play from "On": its pose is asked for along the way, from
    // 0 to 1, where it comes to rest again. In it the thing is called "it".
    Thing moving(Thing thing, int frames, const std::function<Placement(double way)>& pose);

    Bytes movie(const Stage& stage, const std::vector<Placement>& things, std::string_view script);

private:
    MovieTags characters_;
    Thing last_ = 0;
    Thing font_ = 0;
};

// The thing at this place; `how` tells what else is to be said of it.
Placement at(double x, double y, MovieSheet::Thing thing, std::string_view name = "", Placement how = {});

}  // namespace demo
