#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

#include "qv-assets/params_table.hpp"

namespace qv_ai {

// The career's difficulty value (DCB): what a player begins with, and how a race's result changes it.
struct RaceSetupDcb {
    enum Mode : std::uint8_t { Helicopter, Race, Survival, TimeTrial };

    std::array<std::array<float, 8>, 4> increments = {};  // by mode and by place
    float easy, medium, hard, demo;                       // the difficulty choices
    float max_player_value = 0;
    float min_progress_on_restart = 0;  // of the race: a restart after less changes nothing

    RaceSetupDcb();
    static RaceSetupDcb from_params(const qv_assets::params::Table& text);
    static RaceSetupDcb parse(std::string_view text);

    std::optional<float> increment(Mode mode, std::size_t place) const;  // places from 1 to 8 have one
};

}  // namespace qv_ai
