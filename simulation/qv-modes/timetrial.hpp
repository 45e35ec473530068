#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv-math/curve.hpp"
#include "qv-math/random.hpp"
#include "qv-modes/setup.hpp"

// A time trial is driven alone, against seven times that are drawn before the start.
namespace qv_modes::timetrial {

// By racer, in seconds. The player's, at 0, is still to be driven and holds -1.
using TimeTable = std::array<float, 8>;

// The overlay of a track's subtrack. A subtrack may have several for one mode; the first has no number in its name.
std::string overlay_path(std::string_view track, std::string_view sub_track, std::uint32_t number);

std::optional<float> randomness(const setup::Setup& overlay);    // s, at most
std::optional<float> time_to_beat(const setup::Setup& overlay);  // s
std::optional<qv_math::Curve> spread_curve(
    const setup::Setup& overlay);  // s between the first and last time, by difficulty

// The best time is `base`. The others follow at even steps over `spread`, each up to `randomness` seconds later.
TimeTable ai_times(float base, float spread, float randomness, qv_math::ModeRandom& random);

// The number of times that are better; a tie goes to the player.
std::size_t place(float time, const TimeTable& times);
std::vector<std::uint32_t> order(float time, const TimeTable& times);  // of all racers, the first place first

}  // namespace qv_modes::timetrial
