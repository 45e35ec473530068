#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "writers/route.hpp"

namespace demo {

// A named place of a subtrack. Cars start at those whose names begin with "Entity_StartPosition", by their order.
struct Place {
    std::string name;
    Point position;
    float heading = 0;  // as RoadNode has it
    float order = 0;
};
Bytes entities(const std::vector<Place>& places);

using Corners = std::array<std::array<float, 2>, 4>;  // x and z, around the ground

// A piece of the level that is drawn as a whole. "q1" has the models "q1_rig0md.model", whose first group is for middle
// distances and is joined by the others close by, and "q1_rig0l.model" for far away.
struct Sector {
    std::string name;                     // "q" and a number
    Corners corners;                      // who is within them is in the sector
    std::vector<std::uint32_t> textures;  // numbers of stream textures
    std::uint32_t models = 2;             // under each light rig
    std::size_t light_rigs = 1;
    std::optional<Corners> extent = {};  // around what is drawn; none when nothing reaches out of the sector
};
Bytes sector_info(const std::vector<Sector>& sectors, std::uint32_t texture_count);

// From each sector, those that are not seen in full: "off", "low" or "mid".
using SectorVisibility = std::map<std::string, std::map<std::string, std::string>>;
Bytes sector_visibility(const SectorVisibility& rows);

}  // namespace demo
