/*
 * Connects the names in difficulty texts with the fields of DifficultySetting and computes the
 * engine speed factor from the result. set() takes one entry at a time: it tries the speed curve
 * and the one switch, then looks the name up in a table of plain numbers, and last asks
 * numbered_field() for names that contain a place or slot. Each accepted entry overwrites what was
 * there, so the order of calls matters when a name repeats. engine_speed_factor() reads the curve
 * that these calls have built.
 */
#include "qv-ai/difficulty_gen.hpp"

#include <algorithm>
#include <utility>

#include "qv-ai/params.hpp"
#include "qv-assets/params_table.hpp"
#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"

namespace qv_ai {

namespace {

// One row of the table below. The pointer to member names a field without an object, so one
// constant table serves all settings; set() applies it to its own object.
struct Number {
    std::string_view key;
    float DifficultySetting::*field;
};

// Keys are compared whole and with case, so they must match the texts letter for letter, spelling
// such as "reevalute" and "it's" included. The search takes the first match, so a key must not
// appear twice. The rows for skill 0 and skill 1 do not keep one order, so check the field when
// editing. Names with a place or slot number belong in numbered_field() instead.
constexpr Number numbers[] = {
    {"Maximum distance from the player to allow an AI to trigger a powerplay (in meters)",
     &DifficultySetting::powerplay_reach},
    {"AI powerbar gain multiplier for skill 0", &DifficultySetting::power_gain_skill_0},
    {"AI powerbar gain multiplier for skill 1", &DifficultySetting::power_gain_skill_1},
    {"AI powerbar gain multiplier at start of race", &DifficultySetting::power_gain_at_start},
    {"AI powerbar gain multiplier at end of race", &DifficultySetting::power_gain_at_end},
    {"Chances of using a shortcut modifier per lap", &DifficultySetting::shortcut_chance},
    {"Chances of triggering a Powerplay on the player modifier per lap",
     &DifficultySetting::powerplay_on_player_chance},
    {"Chances of triggering a Powerplay on the AI modifier per lap", &DifficultySetting::powerplay_on_ai_chance},
    {"Chances of triggering a Route Changer near the player modifier per lap",
     &DifficultySetting::route_changer_near_chance},
    {"Chances of triggering a Route Changer far from the player modifier per lap",
     &DifficultySetting::route_changer_far_chance},
    {"Race percentage where to start considering triggering Route Changers for skill 0",
     &DifficultySetting::route_changers_from_skill_0},
    {"Race percentage where to start considering triggering Route Changers for skill 1",
     &DifficultySetting::route_changers_from_skill_1},
    {"Race percentage where to start considering triggering Shortcuts for skill 0",
     &DifficultySetting::shortcuts_from_skill_0},
    {"Race percentage where to start considering triggering Shortcuts for skill 1",
     &DifficultySetting::shortcuts_from_skill_1},
    {"Race percentage where to start considering triggering Powerplays for skill 0",
     &DifficultySetting::powerplays_from_skill_0},
    {"Race percentage where to start considering triggering Powerplays for skill 1",
     &DifficultySetting::powerplays_from_skill_1},
    {"Race percentage where to stop considering triggering Route Changers for skill 0",
     &DifficultySetting::route_changers_until_skill_0},
    {"Race percentage where to stop considering triggering Route Changers for skill 1",
     &DifficultySetting::route_changers_until_skill_1},
    {"Race percentage where to stop considering triggering Shortcuts for skill 0",
     &DifficultySetting::shortcuts_until_skill_0},
    {"Race percentage where to stop considering triggering Shortcuts for skill 1",
     &DifficultySetting::shortcuts_until_skill_1},
    {"Race percentage where to stop considering triggering Powerplays for skill 0",
     &DifficultySetting::powerplays_until_skill_0},
    {"Race percentage where to stop considering triggering Powerplays for skill 1",
     &DifficultySetting::powerplays_until_skill_1},
    {"Time (in seconds) to reevalute the path after a powerplay for skill 0", &DifficultySetting::replan_delay_skill_0},
    {"Time (in seconds) to reevalute the path after a powerplay for skill 1", &DifficultySetting::replan_delay_skill_1},
    {"Time (in seconds) to delay a powerplay triggering when a player can trigger it too for skill 0",
     &DifficultySetting::contested_powerplay_delay_skill_0},
    {"Time (in seconds) to delay a powerplay triggering when a player can trigger it too for skill 1",
     &DifficultySetting::contested_powerplay_delay_skill_1},
    {"Time (in seconds) to delay a powerplay triggering when a player cannot trigger it too for skill 0",
     &DifficultySetting::powerplay_delay_skill_0},
    {"Time (in seconds) to delay a powerplay triggering when a player cannot trigger it too for skill 1",
     &DifficultySetting::powerplay_delay_skill_1},
    {"Time (in seconds) to delay a shortcut triggering for skill 0", &DifficultySetting::shortcut_delay_skill_0},
    {"Time (in seconds) to delay a shortcut triggering for skill 1", &DifficultySetting::shortcut_delay_skill_1},
    {"Time (in seconds) to delay a route changer triggering for skill 0",
     &DifficultySetting::route_changer_delay_skill_0},
    {"Time (in seconds) to delay a route changer triggering for skill 1",
     &DifficultySetting::route_changer_delay_skill_1},
    {"Time (in seconds) after any AI triggers a powerplay for considering triggering another for skill 0",
     &DifficultySetting::powerplay_pause_skill_0},
    {"Time (in seconds) after any AI triggers a powerplay for considering triggering another for skill 1",
     &DifficultySetting::powerplay_pause_skill_1},
    {"Time (in seconds) after any AI triggers a shortcut for considering triggering another for skill 0",
     &DifficultySetting::shortcut_pause_skill_0},
    {"Time (in seconds) after any AI triggers a shortcut for considering triggering another for skill 1",
     &DifficultySetting::shortcut_pause_skill_1},
    {"Time (in seconds) after any AI triggers a Route Changer for considering triggering another for skill 0",
     &DifficultySetting::route_changer_pause_skill_0},
    {"Time (in seconds) after any AI triggers a Route Changer for considering triggering another for skill 1",
     &DifficultySetting::route_changer_pause_skill_1},
    {"Percentage of the race to consider the end of the script", &DifficultySetting::script_end},
    {"Distance to the end of the race to start reducing the max skill offset", &DifficultySetting::less_increase_from},
    {"Distance to the end of the race to have no skill increase", &DifficultySetting::no_increase_from},
    {"Distance for the AI just ahead of the player to start reducing it's skill",
     &DifficultySetting::next_ahead_reduced_from},
    {"Distance for the AI just ahead of the player to use the minimum skill",
     &DifficultySetting::next_ahead_minimum_from},
    {"Distance for the AI just behind the player to start increasing it's skill",
     &DifficultySetting::next_behind_increased_from},
    {"Distance for the AI just behind the player to use the maximum skill",
     &DifficultySetting::next_behind_maximum_from},
    {"Distance for any AI ahead of the player to start reducing it's skill", &DifficultySetting::ahead_reduced_from},
    {"Distance for any AI ahead of the player to force the minimum skill", &DifficultySetting::ahead_minimum_from},
    {"Distance for any AI behind the player to start increasing it's skill", &DifficultySetting::behind_increased_from},
    {"Distance for any AI behind the player to force the maximum skill", &DifficultySetting::behind_maximum_from},
    {"Chances of forcing a crash for skill 1 (deprecated)", &DifficultySetting::crash_chance_skill_1},
    {"Chances of forcing a crash for skill 0 (deprecated)", &DifficultySetting::crash_chance_skill_0},
    {"Chances of taking the popular route for skill 1", &DifficultySetting::popular_route_chance_skill_1},
    {"Chances of taking the popular route for skill 0", &DifficultySetting::popular_route_chance_skill_0},
    {"Max distance (expressed in percentage of the width of the track) to the racing line for skill 0",
     &DifficultySetting::line_distance_skill_0},
    {"Max distance (expressed in percentage of the width of the track) to the racing line for skill 1",
     &DifficultySetting::line_distance_skill_1},
    {"Time to set the AI players a skill of 1 at the beginning of the race", &DifficultySetting::full_skill_time},
    {"Maximum width percentage to offset from Racing Line", &DifficultySetting::widest_line_offset},
};

// Takes the number at the front off the text, with the blank behind it.
std::optional<std::uint32_t> take_number(std::string_view& text) {
    text = qv_base::trim_start(text);
    // Without a blank, find() gives npos, and the minimum makes the whole rest of the text the
    // number.
    const std::size_t blank = std::min(text.find(' '), text.size());
    const auto number = qv_base::parse_u32(text.substr(0, blank));
    // The word is removed even if it was no number. The minimum keeps the cut within the text when
    // the number ends it: "3 Initial Distance" leaves "Initial Distance", and "3" leaves nothing.
    text.remove_prefix(std::min(blank + 1, text.size()));
    return number;
}

// "Powerplay chances multiplier when player is in the 3 place", "Player 3 Initial Distance".
float* numbered_field(DifficultySetting& setting, std::string_view key) {
    // Both kinds of name are recognised by what stands before their number. No key of the table
    // begins with either text, so the two lookups cannot compete.
    constexpr std::string_view chance = "Powerplay chances multiplier when player is in the ", distance = "Player ";
    if (key.starts_with(chance)) {
        key.remove_prefix(chance.size());
        const auto place = take_number(key);
        // Places run from 1 to 8 and are stored from index 0, so the 3 place is element 2. The
        // test for 1 comes before the subtraction, which would wrap for 0.
        return place && *place >= 1 && *place <= 8 ? &setting.powerplay_chance_by_place[*place - 1] : nullptr;
    }
    if (key.starts_with(distance)) {
        key.remove_prefix(distance.size());
        const auto slot = take_number(key);
        // Slots, unlike places, run from 0 to 7 and are the index itself: "Player 3 Initial
        // Distance" is element 3.
        if (!slot || *slot > 7) return nullptr;
        if (key == "Initial Distance") return &setting.initial_distance[*slot];
        if (key == "Final Distance") return &setting.final_distance[*slot];
    }
    // Reached by names with neither beginning, and by a valid slot with another ending than the
    // two above.
    return nullptr;
}

}  // namespace

// Returns whether the entry was taken. On false nothing has changed, so a caller can go on with
// the next entry and report this one.
bool DifficultySetting::set(std::string_view key, const qv_assets::params::Value& value) {
    Curve& curve = speed_multiplier;
    if (key == "Speed multiplier") {
        auto samples = qv_assets::params::numbers(value);
        // The new samples come with the range and scale the curve has now. The two entries further
        // down likewise pass on what they do not set, so the three may come in any order.
        if (samples) curve = Curve(std::move(*samples), curve.x_max, curve.y_scale);
        // Still true after the move above, because moving out of an optional's value does not
        // empty the optional.
        return samples.has_value();
    }
    if (key == "Fail Safe mechanism enabled") {
        // Accepts only a real bool: a number such as 1 is refused and leaves the switch alone.
        const bool* enabled = std::get_if<bool>(&value);
        if (enabled) fail_safe = *enabled;
        return enabled;
    }

    // All names from here on need a number, so one test covers them. A known name with a value of
    // another kind is therefore refused just like an unknown name.
    const auto number = params::number(value);
    if (!number) return false;
    if (key == "Speed multiplier_AbscissaMax") {
        // The new curve is complete before it replaces the old one, so the old samples can be
        // moved instead of copied.
        curve = Curve(std::move(curve.samples), *number, curve.y_scale);
        return true;
    }
    if (key == "Speed multiplier_OrdinateScale") {
        curve.y_scale = *number;
        return true;
    }
    const auto known = std::ranges::find(numbers, key, &Number::key);
    // The table comes first; numbered_field() is asked only when it has no such key. Either way
    // the result points into this object, or is null for an unknown name.
    float* field = known != std::end(numbers) ? &(this->*known->field) : numbered_field(*this, key);
    if (field) *field = *number;
    return field;
}

float DifficultySetting::speed_multiplier_at(float skill) const {
    return speed_multiplier.eval(skill);
}

// The first rule that applies wins. An override is returned as it is, without a clamp and even
// when the curve is off; a curve that is off gives the neutral factor 1.
float DifficultySetting::engine_speed_factor(std::optional<float> skill, bool curve_off,
                                             std::optional<float> override_factor) const {
    if (override_factor) return *override_factor;
    if (curve_off) return 1;
    // A missing skill counts as 1, the upper end. Others are held to 0 to 1 before the lookup, so
    // a skill of 1.3 gives the same factor as 1.
    return speed_multiplier_at(std::clamp(skill.value_or(1), 0.0f, 1.0f));
}

}  // namespace qv_ai
