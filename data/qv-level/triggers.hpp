#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "qv-level/xml.hpp"

// The places of a subtrack that set off its power plays.
namespace qv_level::triggers {

struct TimelineRef {
    std::string id;
    std::uint32_t id_crc = 0;
};

struct Trigger {
    qv_math::V3 position;
    float scale = 0;
    std::uint32_t name_crc = 0;
    std::string id;  // the trigger's name
    std::uint32_t id_crc = 0;
    std::string trigger_type;
    bool enabled = false;  // at the start of the race
    bool auto_trigger = false;
    bool enable_for_owning_player = false;
    bool enable_for_opponents = false;
    bool dont_set_owner = false;
    bool not_active_on_last_lap = false;

    // The power play that it belongs to, and which of its timelines play.
    std::string powerplay_id;
    std::uint32_t powerplay_id_crc = 0;
    std::vector<TimelineRef> timelines;
};

read::Result<std::vector<Trigger>> parse(std::span<const std::uint8_t> file);
read::Result<Trigger> from_node(const xml::Node& node);

}  // namespace qv_level::triggers
