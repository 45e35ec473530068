#pragma once

#include <cstdint>
#include <optional>

#include "qv-ai/difficulty_gen.hpp"

namespace qv_ai {

// How much a driver's skill may fall ("min") and rise ("max") to keep its gap, at the start and at the end of the race.
struct Amplitudes {
    float initial_min, initial_max, final_min, final_max;

    static Amplitudes standard();
};

// What all drivers of a race have in common.
struct SkillSettings {
    DifficultySetting difficulty;
    Amplitudes amplitudes = Amplitudes::standard();
    float gap_scale = 200;  // m from its target gap at which a driver's skill has changed all the way
    float start_skill = 1;
};

// How a driver and the player stand in the race.
struct RaceProgress {
    std::int32_t own_place = 1, player_place = 1;  // 1 leads
    float own_distance = 0, player_distance = 0;   // m along the whole race
    std::int32_t laps_done = 0;
    float lap_fraction = 0;      // of the current lap
    std::int32_t lap_count = 1;  // -1 where nothing but the rules ends the race: then nobody speeds up to keep a gap
    float lap_length = 0;        // m
    float race_time = 0;         // s
};

// Changes a driver's skill over the race, so that it keeps a gap to the player.
struct DriverScript {
    std::uint32_t mode = 0;  // 0 follows the script, everything else drives with the fixed skill
    float fixed_skill = 1;
    float initial_gap = 0, final_gap = 0;  // m ahead of the player
    float base_skill = 1;
    float progress = 0;  // of the script, 0 to 1; written by tick()

    struct Result {
        float skill = 0;
        float gap = 0;         // m ahead of the player
        float target_gap = 0;  // m
    };
    Result tick(const std::optional<RaceProgress>& race, const SkillSettings& settings);
};

namespace skill {

// Pulls the skill of cars that are far from the player to 0 or 1.
float neighbour_rules(float skill, const RaceProgress& race, const DifficultySetting& difficulty);

}  // namespace skill

}  // namespace qv_ai
