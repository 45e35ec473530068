#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace qv_sandbox::sim {

enum class DrivingCamera : std::uint8_t { Chase, Bumper, Bonnet };

// The computer's drivers.
struct AiSetup {
    std::uint64_t opponents = 0;
    std::uint32_t difficulty = 0;  // which of the game's difficulty files, 0 to 4
    float skill = 0.8f;
    float look_ahead = 200.0f;
    bool switches[3] = {true, true, true};
    std::uint8_t variant = 0;
};

// What to race.
struct Options {
    std::string level = "downtown";
    std::string car = "musclecar_12";
    std::optional<std::string> light_rig;
    std::optional<std::string> game_mode;
    char32_t subtrack = U'a';
    std::uint64_t slot = 1;  // on the start grid, from 1
    std::uint32_t laps = 3;
    std::optional<AiSetup> ai;
    bool race = false;  // without it the car drives freely
    bool intro = false;
    bool flying_start = false;
    DrivingCamera camera = DrivingCamera::Chase;
};

}  // namespace qv_sandbox::sim
