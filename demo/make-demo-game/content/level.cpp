#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/track.hpp"
#include "writers/places.hpp"

namespace demo {

namespace {

constexpr int grid_places = 8;

// Two columns, each car half a length behind the one beside it.
std::vector<Place> start_grid() {
    constexpr float first_row = 8, row_distance = 6, half_column_distance = 3.5f;  // m
    std::vector<Place> places;
    for (int i = 0; i < grid_places; ++i) {
        const float side = i % 2 == 0 ? -half_column_distance : half_column_distance;
        places.push_back({.name = "Entity_StartPosition" + std::to_string(i + 1),
                          .position = near_start(first_row + row_distance * static_cast<float>(i), side),
                          .heading = road()[start_line.link].heading,
                          .order = static_cast<float>(i + 1)});
    }
    return places;
}

// One sector holds the whole level.
std::vector<Sector> sectors() {
    constexpr float edge = ground_size / 2;
    return {{.name = "q1", .corners = {{{-edge, -edge}, {edge, -edge}, {edge, edge}, {-edge, edge}}}, .textures = {0}}};
}

}  // namespace

void add_level(Game& game) {
    const std::string level = first_level;
    game.archives[static_sector_archive(level)];
    game.archives[stream_sector_archive(level)];

    auto& archive = game.archives[level_archive(level)];
    const auto add = [&](const std::string& path, Bytes contents) {
        archive.push_back({path, std::move(contents), Packing::lzss});
    };
    add("sectors/" + level + ".sectorinfo", sector_info(sectors(), 1));
    add("subtracks/a/" + level + ".entities", entities(start_grid()));
    add("subtracks/a/sectorvisibility.xml", sector_visibility({{"q1", {}}}));

    const std::string route_folder = "event/racing/tracklogic/a/";
    add(route_folder + "track.lip", route::network(road()));
    add(route_folder + "track.linkorigins", route::link_origins(road()));
    add(route_folder + "track.logicinfo", route::logic_info(road()));
    add(route_folder + "track.checkpoints", route::start_line(road(), start_line));
    add(route_folder + "track.nis", route::section_switches({{0, "main", true}}));
}

}  // namespace demo
