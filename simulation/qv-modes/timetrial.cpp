/*
 * Reads a track's time trial settings from its overlay, draws the times of seven opponents and
 * places the player among them. Slot 0 of a time table is the player's and holds -1, so ranking
 * has to leave it out.
 */
#include "qv-modes/timetrial.hpp"

#include <algorithm>
#include <compare>
#include <numeric>

#include "qv-base/text.hpp"

namespace qv_modes {

static constexpr std::string_view section = "RaceSetupOverlay/DCB/TimeTrial";

std::string timetrial::overlay_path(std::string_view track, std::string_view sub_track, std::uint32_t number) {
    return "gamelogic/tracks/" + qv_base::ascii_lower(track) + "/params/racesetupoverlay_" +
           qv_base::ascii_lower(sub_track) + (number >= 2 ? std::to_string(number) : "") + ".params";
}

std::optional<float> timetrial::randomness(const setup::Setup& overlay) {
    return overlay.num(section, "001;Time trial max randomness (in seconds)");
}

std::optional<float> timetrial::time_to_beat(const setup::Setup& overlay) {
    return overlay.num(section, "002;Time to beat in Season Mode (in seconds)");
}

std::optional<qv_math::Curve> timetrial::spread_curve(const setup::Setup& overlay) {
    return overlay.curve(section, "000;Time difference for last AI vs DCB");
}

timetrial::TimeTable timetrial::ai_times(float base, float spread, float randomness, qv_math::ModeRandom& random) {
    TimeTable times = {-1, base};
    for (std::size_t k = 2; k < times.size(); ++k) {
        const float share = static_cast<float>(2 * k - 1) / 14;
        // The middle of each step is used: with a spread of 14 the shares add 3, 5 and so on up to
        // 13 s. Each slot takes a draw even at zero randomness, which keeps the generator in step.
        times[k] = base + spread * share + randomness * random.next();
    }
    return times;
}

std::size_t timetrial::place(float time, const TimeTable& times) {
    // Starts after slot 0, whose -1 would count as a faster rival. Only strictly faster times
    // count, so a tie favours the player.
    return static_cast<std::size_t>(std::count_if(times.begin() + 1, times.end(), [&](float ai) { return ai < time; }));
}

std::vector<std::uint32_t> timetrial::order(float time, const TimeTable& times) {
    std::vector<std::uint32_t> order(times.size() - 1);
    std::iota(order.begin(), order.end(), 1);
    // Random additions can put the times out of sequence. A total order keeps the comparison valid
    // even for NaN.
    std::ranges::stable_sort(
        order, [&](std::uint32_t a, std::uint32_t b) { return std::strong_order(times[a], times[b]) < 0; });
    order.insert(order.begin() + static_cast<std::ptrdiff_t>(place(time, times)), 0);
    return order;
}

}  // namespace qv_modes
