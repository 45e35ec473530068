#pragma once

#include "make-demo-game/game.hpp"

// The demo game's content, one subject per source file. A new subject is a new source with a function here, and takes
// its place in the list in main.cpp.
namespace demo {

void add_about(Game& game);
void add_car(Game& game);
void add_second_car(Game& game);
void add_cameras(Game& game);
void add_drivers(Game& game);
void add_level(Game& game);
void add_powerplays(Game& game);
void add_collision(Game& game);
void add_textures(Game& game);
void add_materials(Game& game);
void add_models(Game& game);
void add_car_looks(Game& game);
void add_liveries(Game& game);
void add_trucks(Game& game);
void add_sky(Game& game);
void add_lighting(Game& game);
void add_particles(Game& game);
void add_scenery(Game& game);
void add_modes(Game& game);
void add_season(Game& game);
void add_sounds(Game& game);
void add_engine_sounds(Game& game);
void add_menu_sounds(Game& game);
void add_music(Game& game);
void add_texts(Game& game);
void add_hud(Game& game);
void add_menu_movies(Game& game);
void add_menu_map(Game& game);
void add_menu_scenes(Game& game);
void add_menu_videos(Game& game);

}  // namespace demo
