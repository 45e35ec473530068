#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "qv-level/xml.hpp"

// The objects that stand in a level only on one of its subtracks: barriers, ramps, signs.
namespace qv_level::tl {

struct Instance {
    std::string name;
    qv_math::M4 transform;
};

read::Result<std::vector<Instance>> parse(std::span<const std::uint8_t> file);

}  // namespace qv_level::tl
