#pragma once

#include <array>
#include <optional>
#include <string_view>

#include "qv-assets/params.hpp"
#include "qv-math/curve.hpp"

namespace qv_ai {

using qv_math::Curve;

// How strong the AI drivers of a race are. "skill_0" and "skill_1" are the values for drivers of skill 0 and of skill
// 1; parts and chances run from 0 to 1.
struct DifficultySetting {
    Curve speed_multiplier = {{1, 1, 1, 1, 1, 1, 1, 1, 1, 1}, 1, 1};  // by skill

    // How likely AI cars trigger power plays, by the player's place.
    std::array<float, 8> powerplay_chance_by_place = {1, 0.9f, 0.75f, 0.55f, 0.4f, 0.25f, 0.1f, 0};

    // Metres that an AI car should be ahead of the player at the start and at the end of the race, by its place on the
    // grid.
    std::array<float, 8> initial_distance = {};
    std::array<float, 8> final_distance = {};

    // From the player, in metres: farther away AI cars trigger no power play.
    float powerplay_reach = 75;

    // What AI cars gain for their power bar.
    float power_gain_skill_0 = 1;
    float power_gain_skill_1 = 1;
    float power_gain_at_start = 1;
    float power_gain_at_end = 1;

    // Chances, changed by these much per lap.
    float shortcut_chance = 0.1f;
    float powerplay_on_player_chance = 0.1f;
    float powerplay_on_ai_chance = 0.1f;
    float route_changer_near_chance = 0.1f;
    float route_changer_far_chance = 0.05f;

    // The part of the race in which AI cars think of route changers, shortcuts and power plays.
    float route_changers_from_skill_0 = 1;
    float route_changers_from_skill_1 = 0.5f;
    float shortcuts_from_skill_0 = 0.2f;
    float shortcuts_from_skill_1 = 0;
    float powerplays_from_skill_0 = 0.2f;
    float powerplays_from_skill_1 = 0;
    float route_changers_until_skill_0 = 0.9f;
    float route_changers_until_skill_1 = 0.98f;
    float shortcuts_until_skill_0 = 0.8f;
    float shortcuts_until_skill_1 = 0.95f;
    float powerplays_until_skill_0 = 0.8f;
    float powerplays_until_skill_1 = 0.95f;

    // Seconds after a power play until the route is planned anew.
    float replan_delay_skill_0 = 3;
    float replan_delay_skill_1 = 0;

    // Seconds that AI cars wait before they trigger something; contested is what a player can trigger too.
    float contested_powerplay_delay_skill_0 = 2.5f;
    float contested_powerplay_delay_skill_1 = 0;
    float powerplay_delay_skill_0 = 0;
    float powerplay_delay_skill_1 = 0;
    float shortcut_delay_skill_0 = 0;
    float shortcut_delay_skill_1 = 0;
    float route_changer_delay_skill_0 = 0;
    float route_changer_delay_skill_1 = 0;

    // Seconds after any AI car has triggered something until another one may.
    float powerplay_pause_skill_0 = 10;
    float powerplay_pause_skill_1 = 2;
    float shortcut_pause_skill_0 = 20;
    float shortcut_pause_skill_1 = 10;
    float route_changer_pause_skill_0 = 20;
    float route_changer_pause_skill_1 = 10;

    // The part of the race at whose end the skill script has reached its final values.
    float script_end = 0.9f;

    // Metres to the finish from which on skills rise less, and then no more.
    float less_increase_from = 800;
    float no_increase_from = 300;

    // Metres between the player and the cars next to him in the race: where skills begin to change, and are 0 or 1.
    float next_ahead_reduced_from = 250;
    float next_ahead_minimum_from = 350;
    float next_behind_increased_from = 250;
    float next_behind_maximum_from = 350;

    // The same for all other cars.
    float ahead_reduced_from = 500;
    float ahead_minimum_from = 700;
    float behind_increased_from = 500;
    float behind_maximum_from = 700;

    // Chances of a forced crash (no longer used) and of the popular route.
    float crash_chance_skill_1 = 0;
    float crash_chance_skill_0 = 0.7f;
    float popular_route_chance_skill_1 = 0;
    float popular_route_chance_skill_0 = 1;

    // How far from the racing line drivers stray, as a part of the road's width.
    float line_distance_skill_0 = 0.75f;
    float line_distance_skill_1 = 0;

    // Seconds from the start of the race in which all have skill 1.
    float full_skill_time = 10;

    // As a part of the road's width.
    float widest_line_offset = 0.75f;

    bool fail_safe = true;  // skills change when a car is far from the player

    // Takes a value of a difficulty text. False when the text's name or the kind of the value is none of these.
    bool set(std::string_view key, const qv_assets::params::Value& value);

    float speed_multiplier_at(float skill) const;

    // What an AI car's engine speed is multiplied with.
    float engine_speed_factor(std::optional<float> skill, bool curve_off = false,
                              std::optional<float> override_factor = {}) const;
};

}  // namespace qv_ai
