#pragma once

#include <cstdint>

// How much of the world a camera sees.
namespace qv_engine::view {

struct Extents {
    float width = 0, height = 0;  // m at a distance of 1 m
};

enum class Keep {
    Vertical,    // the field of view is the picture's height, whatever its shape
    Horizontal,  // the width is that of a 16:9 picture on every screen, and the height follows
};

float aspect(std::uint32_t width, std::uint32_t height);
Extents extents(float vertical_fov, float aspect, Keep keep);  // fov in radians
float angle(float extent);                                     // that an extent covers, in radians

}  // namespace qv_engine::view
