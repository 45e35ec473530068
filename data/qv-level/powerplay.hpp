#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "qv-level/moving.hpp"
#include "qv-level/xml.hpp"

// What happens in a level's power plays: who may set them off, and what moves, breaks and pushes when.
namespace qv_level::powerplay {

using qv_math::M4;

struct EventParam {
    std::string name;
    std::int32_t type = 0;
    std::variant<std::int32_t, float, std::uint32_t> value;  // the last one is the hash of a name
};

struct Event {
    std::vector<EventParam> params;
    std::string id_string;
    std::uint32_t id = 0;
};

// A timeline of a power play, and where in the power play it takes place.
struct TimelineUse {
    std::string name;  // the timeline's file
    std::string id;
    std::uint32_t id_crc = 0;
    M4 transform;
};

struct PowerplayDef {
    std::vector<Event> events;
    std::vector<TimelineUse> timelines;
    std::vector<moving::MovingNode> ambient;  // scenery that moves while nothing happens
    std::string name;
    std::string nice_name;
    std::string id;
    std::uint32_t id_crc = 0;
    bool repeatable = false;
    bool ai_can_trigger = false;
    bool route_changing = false;
    std::optional<std::int32_t> route_changer_icon_type;
    bool open_shortcut = false;
    bool totally_undriveable = false;
    std::int32_t master_material = 0;
    std::int32_t power_level = 0;  // how much of the power bar it takes
    std::int32_t rubberneck_restriction = 0;
    std::int32_t crash_is_messy = 0;
    std::int32_t contextual = 0;
    M4 world;
};

read::Result<std::vector<PowerplayDef>> parse_definitions(std::span<const std::uint8_t> file);

// One effect of a timeline.
struct Effect {
    std::string name;       // of a model, a further timeline or an area, as the type says
    std::int32_t type = 0;  // 4 a further timeline, 5 a model, 9 a push, 13 a box
    std::string event_id_string;
    std::uint32_t event_id = 0;
    M4 transform;
    float start = 0;  // s
    float end = 0;    // s
    float stretch = 1;

    // The whole element: what else it says depends on the type.
    std::vector<std::pair<std::string, std::string>> attributes;
    std::vector<xml::Node> elements;

    std::optional<std::string> model_path() const;  // of a model effect
};

struct Timeline {
    std::vector<Effect> effects;
    std::string id;
    float total_time = 0;  // s
    bool looping = false;
    std::uint32_t effect_count = 0;  // as the file says, whatever it holds
};

read::Result<Timeline> parse_timeline(std::span<const std::uint8_t> file);

// A model that stands in the level for a power play: until it is set off ("pre") or from then on.
struct PlacedModel {
    std::string name;
    std::uint32_t word = 0;
    M4 transform;
    std::uint32_t subtracks = 0;  // a bit for each letter
    bool pre = false;

    std::string stem() const;  // the name without ".cat"

    // Where its model may lie, the better place first.
    std::array<std::string, 2> candidate_paths(std::string_view folder) const;
};

read::Result<std::vector<PlacedModel>> parse_info(std::span<const std::uint8_t> file);

// What plays when something hits an object.
struct CollisionTimeline {
    std::string object;
    std::string name;
    bool activate_on_initial_collision = false;
    bool has_fixed_position = false;
    bool hide_component_on_break_off = false;
    std::int32_t parent_component = 0;
    bool single_use = false;
    float collision_magnitude = 0;
    bool use_contact_transform = false;
    M4 transform;
};

read::Result<std::vector<CollisionTimeline>> parse_collision_timelines(std::span<const std::uint8_t> file);

}  // namespace qv_level::powerplay
