#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/track.hpp"
#include "writers/powerplay.hpp"
#include "writers/powerplay_bodies.hpp"
#include "writers/scenery.hpp"

namespace demo {

namespace {

constexpr const char* tank = "gas_tank";
constexpr const char* tank_timeline = "powerplays/gas_tank";

// A gas tank beside the far straight blows up and endangers the road next to it.
Point tank_position() {
    const RoadNode node = road_at(1400);
    return node.position + (road_width / 2 + 5) * left_of(node.heading);
}

constexpr Point reach = {15, 10, 15};  // of the blast to each side

powerplay::Timeline blast() {
    const auto& [x, y, z] = reach;
    const XmlElement half_extents("HalfExtents", {{"X", xml::number(x)}, {"Y", xml::number(y)}, {"Z", xml::number(z)}});
    return {.id = tank,
            .seconds = 3,
            .effects = {{.name = "blast", .type = 9, .start = 0.5f, .end = 1},
                        {.name = "danger",
                         .type = 13,
                         .start = 0,
                         .end = 1.5f,
                         .more = {powerplay::matrix("Transform", {}), half_extents}}}};
}

// The third part of a blast's name is what the timeline calls it.
Bytes bodies() {
    const EventBox trigger = {tank, tank_position(), {30, 10, 30}};
    const EventBox blast = {"area,gas_tank,blast", tank_position(), reach};
    return powerplay_bodies({trigger}, {{.box = blast, .center_impulse = 20000, .boundary_impulse = 5000}});
}

}  // namespace

void add_powerplays(Game& game) {
    const std::string level = first_level;
    const std::string folder = "environments/levels/" + level + "/";
    auto& archive = game.archives[powerplay_archive];
    archive.push_back(
        {folder + "subtracks/a/" + level + ".powerplays",
         powerplay::definitions(
             {{.id = tank, .title = "Gas tank", .position = tank_position(), .timelines = {tank_timeline}}})});
    archive.push_back({folder + level + "_powerplayinfo.dat", powerplay::placed_models({})});
    archive.push_back({std::string(tank_timeline) + ".xml", powerplay::timeline(blast())});
    archive.push_back(
        {folder + level + "_collision_tl.xml", powerplay::collision_timelines({{"barrel", tank_timeline, 10}})});

    auto& level_entries = game.archives[level_archive(level)];
    level_entries.push_back({"subtracks/a/" + level + ".hkpps", bodies(), Packing::lzss});
    level_entries.push_back(
        {level + ".highlighttags", highlight_tags({{"gas_tank_tag", "explosion", tank, tank_position()}})});
    level_entries.push_back({"subtracks/a/" + level + ".triggers", powerplay::triggers({{.id = "gas_tank_trigger",
                                                                                         .powerplay = tank,
                                                                                         .timelines = {tank_timeline},
                                                                                         .position = tank_position(),
                                                                                         .scale = 60}})});
}

}  // namespace demo
