/*
 * Puts one short text into the resident archive, behind the entries already there.
 */
#include "make-demo-game/content/content.hpp"

namespace demo {

void add_about(Game& game) {
    game.archives[resident_archive].push_back(
        {"about.txt", to_bytes("The demo game: a car, and a road to drive it on.\n")});
}

}  // namespace demo
