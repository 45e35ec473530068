#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "qv-level/xml.hpp"

// The marks that point drivers to a level's power plays.
namespace qv_level::highlights {

struct HighlightTag {
    std::string icon;
    std::string id;
    std::uint32_t id_crc = 0;
    std::string relative_transform;
    std::string powerplay_id;  // of the power play that it marks
    std::uint32_t powerplay_crc = 0;
    qv_math::M4 transformation;
};

read::Result<std::vector<HighlightTag>> parse(std::span<const std::uint8_t> file);

}  // namespace qv_level::highlights
