/*
 * Places racers by a list of criteria. A name from the setup becomes a key, the key picks a
 * statistic, and is_ahead compares two racers criterion by criterion; both the rank and the full
 * order are built on that one comparison, so they agree.
 */
#include "qv-modes/rank.hpp"

#include <algorithm>
#include <array>
#include <numeric>

namespace qv_modes {

std::optional<rank::Key> rank::parse_key(std::string_view text) {
    // The index is cast to Key, so the names must stay in the order of the enum: "Distance Raced"
    // at 1 is Key::DistanceRaced.
    static constexpr std::array<std::string_view, 10> names = {
        "Disqualified",
        "Distance Raced",
        "Total Race Time",
        "Score",
        "Trucks Overtaken",
        "Opponents Wrecked",
        "Opponents Wrecked by Direct Hit",
        "Current Lap Time",
        "Best Lap Time",
        "Tug-of-War",
    };
    for (std::size_t i = 0; i < names.size(); ++i)
        if (names[i] == text) return static_cast<Key>(i);
    return std::nullopt;
}

static std::optional<float> statistic(rank::Key key, const rank::RankStats& racer) {
    switch (key) {
        case rank::Key::Disqualified:
            return racer.eliminated ? 1.0f : 0.0f;
        case rank::Key::DistanceRaced:
            return racer.progress;
        case rank::Key::TotalRaceTime:
            return racer.time;
        case rank::Key::Score:
            return racer.score;
        default:
            return std::nullopt;
    }
}

static bool is_ahead(std::span<const rank::Criterion> ranking, std::span<const rank::RankStats> racers,
                     std::size_t left, std::size_t right) {
    for (const auto& [key, highest_first] : ranking) {
        const auto a = statistic(key, racers[left]), b = statistic(key, racers[right]);
        // Whether there is a value depends on the key alone, so checking a covers b too.
        if (a && *a > *b) return highest_first;
        if (a && *a < *b) return !highest_first;
    }
    return left < right;
}

std::size_t rank::rank_of(std::span<const Criterion> ranking, std::span<const RankStats> racers, std::size_t racer) {
    std::size_t ahead = 0;
    for (std::size_t other = 0; other < racers.size(); ++other)
        if (other != racer && is_ahead(ranking, racers, other, racer)) ++ahead;
    return ahead;
}

std::vector<std::uint32_t> rank::order(std::span<const Criterion> ranking, std::span<const RankStats> racers) {
    std::vector<std::uint32_t> order(racers.size());
    std::iota(order.begin(), order.end(), 0);
    // Sorts racer numbers by rank, which gives the reverse mapping: ranks 2, 0, 1 become the order
    // 1, 2, 0.
    std::ranges::stable_sort(order, {}, [&](std::uint32_t racer) { return rank_of(ranking, racers, racer); });
    return order;
}

}  // namespace qv_modes
