#pragma once

#include <string>
#include <vector>

#include "make-demo-game/content/daytime.hpp"
#include "writers/models.hpp"
#include "writers/textures.hpp"

// What the menus show of the level.
namespace demo {

std::vector<ModelPart> level_parts(Daytime time);  // models.cpp: all that is drawn near by, with its shadows

const Bytes& road_texture();  // textures.cpp: in full size

// sky.cpp
ModelPart sky_dome(const std::string& material, int rows);  // a dome that is seen from inside
Picture sky_picture(Daytime time, std::uint32_t width, std::uint32_t height);
std::vector<ModelPart> mirrored_place();
textures::Texture mirrored_place_texture();

}  // namespace demo
