#include "make-demo-game/content/content.hpp"

namespace demo {

void add_about(Game& game) {
    game.archives[resident_archive].push_back({"about.txt", to_bytes("The demo game: one car, and a town to come.\n")});
}

}  // namespace demo
