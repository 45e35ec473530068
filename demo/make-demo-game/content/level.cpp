/*
 * Fills the level's archive with what describes the level apart from its looks: its sectors, what
 * can be seen from where, the starting grid and the routes. The helpers turn the layout in
 * `sectors` into lists and tables, and add_level() hands these and the roads to the writers. Each
 * result is stored under the path given to `add`, packed with lzss.
 */
#include <algorithm>

#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/daytime.hpp"
#include "make-demo-game/content/sectors.hpp"
#include "make-demo-game/content/track.hpp"
#include "writers/params.hpp"
#include "writers/places.hpp"

namespace demo {

namespace {

std::vector<Sector> sector_list() {
    constexpr float overhang = 60;  // m by which houses and ground may reach into the next sector
    std::vector<Sector> list;
    for (std::size_t sector = 0; sector < sectors::count; ++sector) {
        // The number of light rigs follows `daytimes`, from which add_lighting() also writes its
        // rigs, so both grow together.
        list.push_back({.name = sectors::name(sector),
                        .corners = sectors::corners(sector),
                        .textures = {0},
                        .light_rigs = std::size(daytimes),
                        .extent = sectors::corners(sector, overhang)});
    }
    return list;
}

// Small things are too far away to be seen from two sectors farther on.
SectorVisibility visibility() {
    // Indices are unsigned, so the smaller is taken from the larger; otherwise the difference
    // would wrap round to a huge number.
    const auto distance = [](std::size_t a, std::size_t b) { return a > b ? a - b : b - a; };
    SectorVisibility rows;
    for (std::size_t from = 0; from < sectors::count; ++from) {
        auto& row = rows[sectors::name(from)];
        for (std::size_t to = 0; to < sectors::count; ++to) {
            // The larger of the distances in rows and columns counts, so diagonal neighbours are 1
            // apart. With 4 columns, sectors 1 and 11 would lie in rows 0 and 2 and so be 2 apart.
            // Nearer sectors, and the sector itself, get no entry.
            const std::size_t apart = std::max(distance(from / sectors::columns, to / sectors::columns),
                                               distance(from % sectors::columns, to % sectors::columns));
            if (apart >= 2) row[sectors::name(to)] = "mid";
        }
    }
    return rows;
}

Bytes detail_distances() {
    return params::write("/EnvironmentQV", {{"LODs",
                                             {{"a; High LOD Draw Dist", sectors::small_things_end},
                                              {"b; Mid LOD Draw Dist", sectors::full_forms_end},
                                              {"c; Low LOD Draw Dist", sectors::simple_forms_end},
                                              {"e; High LOD Fade Range", sectors::small_things_fade},
                                              {"e; Low LOD Fade Range", sectors::simple_forms_fade}}}});
}

}  // namespace

void add_level(Game& game) {
    const std::string level = first_level;
    // Naming an archive is enough to create it, so both exist even if nothing else puts anything
    // into them.
    game.archives[static_sector_archive(level)];
    game.archives[stream_sector_archive(level)];

    auto& archive = game.archives[level_archive(level)];
    const auto add = [&](const std::string& path, Bytes contents) {
        archive.push_back({path, std::move(contents), Packing::lzss});
    };
    add("sectors/" + level + ".sectorinfo", sector_info(sector_list(), 1));
    add("subtracks/a/" + level + ".entities", entities(start_grid()));
    add("params/citylod.params", detail_distances());
    add("subtracks/a/sectorvisibility.xml", sector_visibility(visibility()));

    const std::string route_folder = "event/racing/tracklogic/a/";
    // The network and the link origins come from the same roads(), and the next two files from
    // road() alone.
    add(route_folder + "track.lip", route::network(roads()));
    add(route_folder + "track.linkorigins", route::link_origins(roads()));
    add(route_folder + "track.logicinfo", route::logic_info(road()));
    add(route_folder + "track.checkpoints", route::start_line(road(), start_line));
    add(route_folder + "track.nis", route::section_switches({{0, "main", true}}));
}

}  // namespace demo
