// make-demo-game FOLDER: writes a small game of our own in the game's formats, for the engine to play.

#include <exception>
#include <iostream>

#include "make-demo-game/content/content.hpp"

namespace {

// Later subjects may build on what earlier ones added.
constexpr void (*subjects[])(demo::Game&) = {
    demo::add_about,
    demo::add_car,
    demo::add_level,
    demo::add_powerplays,
    demo::add_collision,
    demo::add_textures,
    demo::add_models,
    demo::add_scenery,
};

}  // namespace

int main(int argument_count, char** arguments) {
    if (argument_count != 2) {
        std::cerr << "usage: make-demo-game FOLDER\n";
        return 2;
    }
    try {
        demo::Game game;
        for (const auto add : subjects) add(game);
        demo::write_game(game, arguments[1]);
    } catch (const std::exception& error) {
        std::cerr << "make-demo-game: " << error.what() << "\n";
        return 1;
    }
}
