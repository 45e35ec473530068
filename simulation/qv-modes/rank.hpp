#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

// The places of the racers, by the criteria that a game mode lists.
namespace qv_modes::rank {

enum class Key : std::uint8_t {
    Disqualified,
    DistanceRaced,
    TotalRaceTime,
    Score,
    // These are known by name, but no race measures them: a criterion with one of them decides nothing.
    TrucksOvertaken,
    OpponentsWrecked,
    OpponentsWreckedByDirectHit,
    CurrentLapTime,
    BestLapTime,
    TugOfWar,
};
std::optional<Key> parse_key(std::string_view text);  // "Distance Raced"

struct Criterion {
    Key key;
    bool highest_first;

    bool operator==(const Criterion&) const = default;
};

struct RankStats {
    float progress = 0;  // m
    float time = 0;      // s
    float score = 0;
    bool eliminated = false;
};

// The number of racers ahead of this one. The first criterion in which two racers differ decides between them; where
// none does, the one with the lower number is ahead.
std::size_t rank_of(std::span<const Criterion> ranking, std::span<const RankStats> racers, std::size_t racer);

std::vector<std::uint32_t> order(std::span<const Criterion> ranking, std::span<const RankStats> racers);

}  // namespace qv_modes::rank
