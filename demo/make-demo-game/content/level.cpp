#include "make-demo-game/content/content.hpp"

namespace demo {

// Nothing stands in the level yet; the engine opens its three archives all the same.
void add_level(Game& game) {
    game.archives[level_archive(first_level)];
    game.archives[static_sector_archive(first_level)];
    game.archives[stream_sector_archive(first_level)];
}

}  // namespace demo
