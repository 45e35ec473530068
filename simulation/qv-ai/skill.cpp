/*
 * Adjusts a driver's skill so that its gap to the player follows a script. On each tick the race
 * distance gives the script's progress, progress gives the target gap, and the difference from the
 * real gap raises or lowers the base skill. The neighbour rules then act on the result before it
 * is clamped to 0 to 1.
 */
#include "qv-ai/skill.hpp"

#include <algorithm>

#include "qv-ai/numbers.hpp"
#include "qv-ai/tweaks_gen.hpp"

namespace qv_ai {

namespace {

float scripted_skill(const DriverScript& script, const RaceProgress& race, const SkillSettings& settings, float gap,
                     float target_gap) {
    const DifficultySetting& difficulty = settings.difficulty;
    // Returns ahead of the neighbour rules too, so early in the race they have no effect.
    if (!(race.race_time >= difficulty.full_skill_time)) return 1;

    // Nobody becomes faster just before the finish.
    const float to_finish = static_cast<float>(race.lap_count) * race.lap_length - race.own_distance;
    const float no_increase = difficulty.no_increase_from, less_increase = difficulty.less_increase_from;
    float rise = mix(settings.amplitudes.initial_max, settings.amplitudes.final_max, script.progress);
    if (to_finish < no_increase) {
        rise = 0;
    } else if (to_finish < less_increase) {
        // Fades the rise linearly: with limits of 500 and 1500 m, half of it is left at 1000 m.
        rise *= (to_finish - no_increase) / (less_increase - no_increase);
    }
    const float fall = mix(settings.amplitudes.initial_min, settings.amplitudes.final_min, script.progress);

    // Positive when the driver is short of its target gap. At a scale of 200 m, being 100 m short
    // gives 0.5, so half of the rise is added.
    const float behind = std::clamp((target_gap - gap) / settings.gap_scale, -1.0f, 1.0f);
    const float raw = (behind > 0 ? rise : fall) * behind + script.base_skill;
    return std::clamp(skill::neighbour_rules(raw, race, difficulty), 0.0f, 1.0f);
}

// The skill on its way to `goal`, which it reaches at the distance `to`.
float approach(float skill, float goal, float distance, float from, float to) {
    if (distance < from) return skill;
    // Equal limits never reach the division, since the distance is then either below `from` or at
    // least `to`.
    return distance >= to ? goal : mix(skill, goal, (distance - from) / (to - from));
}

}  // namespace

Amplitudes Amplitudes::standard() {
    using tweaks_gen::number;
    // The order has to match the members of Amplitudes, which are filled by position.
    return {
        number("RaceSetup/DCB/AI Skill/01;Initial Range Min Limit"),
        number("RaceSetup/DCB/AI Skill/02;Initial Range Max Limit"),
        number("RaceSetup/DCB/AI Skill/03;Final Range Min Limit"),
        number("RaceSetup/DCB/AI Skill/04;Final Range Max Limit"),
    };
}

DriverScript::Result DriverScript::tick(const std::optional<RaceProgress>& race, const SkillSettings& settings) {
    Result result = {.skill = settings.start_skill};
    if (race) {
        const float laps = static_cast<float>(race->laps_done) + race->lap_fraction;
        // The script begins at the start line, even one that ends there.
        const float share = laps > 0 ? laps / static_cast<float>(race->lap_count) / settings.difficulty.script_end : 0;
        // Has to be written before scripted_skill runs, which reads it for the amplitudes. A lap
        // count of -1 gives a negative share, so the script stays at 0.
        progress = std::clamp(share, 0.0f, 1.0f);
        result.gap = race->own_distance - race->player_distance;
        result.target_gap = mix(initial_gap, final_gap, progress);
        result.skill = scripted_skill(*this, *race, settings, result.gap, result.target_gap);
    }
    // Comes last, so that progress and gaps are still reported for a driver with a fixed skill.
    if (mode != 0) result.skill = fixed_skill;
    return result;
}

float skill::neighbour_rules(float skill, const RaceProgress& race, const DifficultySetting& difficulty) {
    if (!difficulty.fail_safe) return skill;
    const float ahead = race.own_distance - race.player_distance;
    if (race.own_place == race.player_place + 1)
        return approach(skill, 1, -ahead, difficulty.next_behind_increased_from, difficulty.next_behind_maximum_from);
    if (race.player_place == race.own_place + 1)
        return approach(skill, 0, ahead, difficulty.next_ahead_reduced_from, difficulty.next_ahead_minimum_from);
    if (ahead > 0) return approach(skill, 0, ahead, difficulty.ahead_reduced_from, difficulty.ahead_minimum_from);
    return approach(skill, 1, -ahead, difficulty.behind_increased_from, difficulty.behind_maximum_from);
}

}  // namespace qv_ai
