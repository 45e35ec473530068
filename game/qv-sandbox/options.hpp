#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

namespace qv_sandbox {

enum class DrivingCamera : std::uint8_t { Chase, Bumper, Bonnet };

// The computer's drivers.
struct AiOptions {
    std::uint64_t count = 0;       // opponents; no more start than the grid has places
    std::uint64_t difficulty = 0;  // which of the game's difficulty files, 0 to 4
    float skill = 0.8f;            // 0 to 1, at the start
    float start_distance = 200;    // m

    bool autopilot = true;  // drives the player's car
    bool skill_scripts = true;
    bool close_groundless_branches = true;
    bool no_speed_multiplier = false;

    bool operator==(const AiOptions&) const = default;
};

// What an event's rules compare the player with, one value for each place. The first one is the player's own and means
// nothing.
using PlaceTable = std::array<float, 8>;

// Which power plays have left their remains in the level, as if they had been set off in an earlier race.
struct RestFilter {
    std::string name;                // a part of their names, in any case; empty: all of them
    bool frees_racing_line = false;  // takes what lies in its gaps away again

    bool operator==(const RestFilter&) const = default;
};

// What to race.
struct Options {
    static constexpr std::uint32_t no_lap_limit = 0xFFFFFFFF;

    std::string level = "downtown";  // in lower case: sounds and models are found by it
    std::string car = "musclecar_12";
    std::int32_t car_number = 1;           // as it stands on the doors
    std::optional<std::string> light_rig;  // none: the level's own
    std::optional<std::string> mode;       // an event's game mode, by its name in the season; none: a plain race
    std::optional<float> region;           // m: the level is built only so far around the start place, on every axis
    std::optional<AiOptions> ai;
    std::optional<RestFilter> rest;
    std::uint64_t slot = 1;  // on the start grid, from 1

    // Of the event, by its mode: a time trial's times in s, the scores of a survival, the scores of an air strike or
    // the times of an air revenge.
    std::optional<PlaceTable> time_trial_times, survival_places, heli_table;

    char32_t subtrack = U'a';
    std::uint32_t laps = 3;
    bool race_logic = false;  // laps and places; races with `ai` always have them
    bool intro = false;
    bool flying_start = false;
    DrivingCamera camera = DrivingCamera::Chase;

    bool operator==(const Options&) const = default;
};

}  // namespace qv_sandbox
