// make-demo-game FOLDER: writes a small game of our own in the game's formats, for the engine to play.

#include <exception>
#include <iostream>

#include "make-demo-game/content/content.hpp"
#include "qv-base/files.hpp"
#include "qv-system/system.hpp"

namespace {

// Later subjects may build on what earlier ones added.
constexpr void (*subjects[])(demo::Game&) = {
    demo::add_about,    demo::add_car,           demo::add_second_car,  demo::add_cameras,     demo::add_drivers,
    demo::add_level,    demo::add_powerplays,    demo::add_collision,   demo::add_textures,    demo::add_materials,
    demo::add_models,   demo::add_car_looks,     demo::add_liveries,    demo::add_trucks,      demo::add_sky,
    demo::add_lighting, demo::add_particles,     demo::add_scenery,     demo::add_modes,       demo::add_season,
    demo::add_sounds,   demo::add_engine_sounds, demo::add_menu_sounds, demo::add_music,       demo::add_texts,
    demo::add_hud,      demo::add_menu_movies,   demo::add_menu_map,    demo::add_menu_scenes, demo::add_menu_videos,
};

}  // namespace

// Returns 0 when the game is written, 1 when building or writing it throws, and 2 when the
// arguments are wrong.
int main(int argument_count, char** argument_values) {
    const auto arguments = qv_system::arguments(argument_count, argument_values);
    // A leading dash is refused, so that an option such as --help does not become the name of a
    // folder. A folder with such a name can still be given as ./-name.
    if (arguments.size() != 1 || arguments[0].starts_with('-')) {
        std::cerr << "usage: make-demo-game FOLDER\n";
        return 2;
    }
    try {
        demo::Game game;
        // The whole game is gathered in memory first, so a subject that throws leaves the disk
        // untouched. An error in write_game() can leave behind what was written before it.
        for (const auto add : subjects) add(game);
        demo::write_game(game, qv_base::path_from_utf8(arguments[0]));
    } catch (const std::exception& error) {
        std::cerr << "make-demo-game: " << error.what() << "\n";
        return 1;
    }
}
