#pragma once

#include <cstddef>
#include <string>

#include "writers/places.hpp"

// The squares in which the demo level is drawn and lit.
namespace demo::sectors {

inline constexpr std::size_t columns = 4;
inline constexpr std::size_t count = columns * columns;

std::string name(std::size_t sector);
Corners corners(std::size_t sector, float margin = 0);  // grown by so many metres to all sides
std::size_t at(float x, float z);

// How far away a sector's small things are seen, and the rest as it is near by; beyond that in simple forms. In m, with
// the last metres on which small things fade in.
inline constexpr float small_things_end = 220, small_things_fade = 50;
inline constexpr float full_forms_end = 650;
inline constexpr float simple_forms_end = 1500, simple_forms_fade = 100;

}  // namespace demo::sectors
