// Tells how a level is lit, what its sectors are drawn with, and how far away.

#include <fmt/format.h>

#include <cstdio>

#include "qv-base/debug.hpp"
#include "qv-base/files.hpp"
#include "qv-base/text.hpp"
#include "qv-sandbox/game_files.hpp"
#include "qv-system/system.hpp"
#include "qv-world/rig.hpp"
#include "qv-world/sectors.hpp"

// Prints the light rig, the detail distances and the sector models of one level to stdout. The rig
// index found first is also handed to the sector layout and the model names, with 0 in its place
// when there is none. A level without a rig or without sectors is told in plain text and still
// ends with exit code 0, while a wrong number of arguments gives 2 and game files that do not open
// give 1.
int main(int count, char** values) {
    const auto arguments = qv_system::arguments(count, values);
    if (arguments.size() < 2 || arguments.size() > 3) {
        std::fputs("usage: level_look GAME-FOLDER LEVEL [SUBTRACK]\n", stderr);
        return 2;
    }
    const std::string& level = arguments[1];
    // An absent and an empty SUBTRACK both become "a", so there is a character to take. The view
    // points into `arguments`, which lives until main ends.
    std::string_view letter = arguments.size() == 3 && !arguments[2].empty() ? arguments[2] : std::string_view("a");
    const char32_t subtrack = qv_base::take_character(letter);
    const auto files = qv_sandbox::Files::open(qv_base::path_from_utf8(arguments[0]), level);
    if (!files) {
        std::fprintf(stderr, "%s\n", files.error().c_str());
        return 1;
    }
    const qv_level::RaceArchives archives = files->archives();

    const auto index = qv_world::Rig::index_requested(archives, level, subtrack);
    if (const auto rig = qv_world::Rig::load_requested(archives, level, subtrack)) {
        fmt::print("rig {} \"{}\"\n  {}\n  {}\n  sky {}, colour cubes {}, post-processing {}\n", *index, rig->name,
                   debug(rig->light), debug(rig->shadow), qv_base::debug(rig->sky), qv_base::debug(rig->cube_set),
                   qv_base::debug(rig->post_file));
    } else {
        fmt::print("no light rig\n");
    }
    const auto layout = qv_world::LevelSectors::load(archives, level, subtrack, index.value_or(0));
    if (!layout) {
        fmt::print("no sectors\n");
        return 0;
    }
    const auto& [near, middle, far, near_fade, far_fade] = layout->distances;
    fmt::print("detail up to {}, {} and {} m, fading over {} and {} m\n", near, middle, far, near_fade, far_fade);
    for (const auto& [path_hash, sector, detail] : layout->models) {
        const std::string& name = layout->info.sectors[sector].name;
        // A model that is not in the archive is only marked in its line, and the listing goes on.
        const bool is_there = qv_assets::ark::find(archives.static_sectors->entries(), path_hash) != nullptr;
        fmt::print("{:08x} {}{}\n", path_hash, qv_world::sectors::model_name(name, index.value_or(0), detail),
                   is_there ? "" : " is missing");
    }
}
