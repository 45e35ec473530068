#pragma once

#include <array>
#include <cstdint>
#include <vector>

namespace qv_career::career {

// What a race hands to the career when it is over. Racer 0 is the player, racers 1 to 7 are the computer's drivers.
struct Outcome {
    // What the player did in the race. The career counts the same seven things for each episode, in this order.
    enum Stat : std::uint8_t {
        PowerplaysTriggered,
        Crashes,
        RouteChangersTriggered,
        DistanceDriven,
        NearMisses,
        AirTime,
        RivalsWrecked,
        StatCount,
    };
    using Stats = std::array<std::int32_t, StatCount>;

    std::vector<std::uint32_t> order;  // racers in finishing order
    std::vector<std::int32_t> scores;  // one per racer; empty where nobody scores
    float time = 0;                    // s, the player's; negative for none
    std::int32_t score = 0;            // the player's
    Stats stats{};

    bool operator==(const Outcome&) const = default;
};

}  // namespace qv_career::career
