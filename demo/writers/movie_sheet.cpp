/*
 * Gives things their numbers and depths, so that callers need not count. Shapes, texts, pictures
 * and clips are defined in the shared `characters_` under the next number, which is returned for
 * use in later placements. movie() puts a list of them on top of these definitions and adds the
 * script.
 */
#include "writers/movie_sheet.hpp"

namespace demo {
namespace {

void place(MovieTags& timeline, const std::vector<Placement>& things) {
    std::uint16_t depth = 0;
    for (Placement thing : things) {
        // The place in the list decides, whatever depth the caller has set.
        thing.depth = ++depth;
        timeline.place(thing);
    }
}

}  // namespace

Placement at(double x, double y, MovieSheet::Thing thing, std::string_view name, Placement how) {
    how.character = thing;
    how.name = name;
    how.x = x, how.y = y;
    return how;
}

void MovieSheet::use_font(std::string_view from, std::string_view name) {
    font_ = ++last_;
    characters_.import(from, {{font_, std::string(name)}});
}

MovieSheet::Thing MovieSheet::shape(const std::vector<ShapePart>& parts) {
    characters_.shape(++last_, parts);
    return last_;
}

MovieSheet::Thing MovieSheet::text(TextField field) {
    // The font chosen last, so use_font() has to come before.
    field.font = font_;
    characters_.text_field(++last_, field);
    return last_;
}

MovieSheet::Thing MovieSheet::picture(std::uint16_t width, std::uint16_t height, std::string_view file) {
    characters_.image(++last_, width, height, file);
    return last_;
}

MovieSheet::Thing MovieSheet::clip(const std::vector<Placement>& things, std::string_view label) {
    MovieTags timeline;
    if (!label.empty()) timeline.label(label);
    place(timeline, things);
    characters_.sprite(++last_, timeline.frame());
    return last_;
}

MovieSheet::Thing MovieSheet::moving(Thing thing, int frames, const std::function<Placement(double)>& pose) {
    // The first frame shows the end of the way, so the jump back to it after the last frame is not
    // seen.
    Placement rest = pose(1);
    rest.character = thing;
    rest.name = "it";
    MovieTags timeline;
    timeline.place(rest).run("stop();").frame().label("On");
    for (int frame = 1; frame <= frames; ++frame) {
        // With 5 frames the pose is asked for at 0, 0.25, 0.5, 0.75 and 1; `frames` has to be at
        // least 2. Poses name no character, so they move "it".
        timeline.place(pose(static_cast<double>(frame - 1) / (frames - 1)));
        if (frame == frames) timeline.run("gotoAndStop(1);");  // so that the next start leads forwards
        timeline.frame();
    }
    characters_.sprite(++last_, timeline);
    return last_;
}

Bytes MovieSheet::movie(const Stage& stage, const std::vector<Placement>& things, std::string_view script) {
    // A copy, so the sheet itself stays without placements.
    MovieTags tags = characters_;
    place(tags, things);
    return demo::movie(stage, tags.run(script).frame());
}

}  // namespace demo
