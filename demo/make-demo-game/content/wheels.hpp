#pragma once

#include "writers/models.hpp"

// The wheels of everything that drives.
namespace demo::wheels {

// Round the middle, with its axle along x and the rim on the side of +x; in so many corners.
std::vector<ModelPart> model(float radius, float half_width, int corners);

Bytes textures();  // the container with what they need

}  // namespace demo::wheels
