#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qv-career/data.hpp"
#include "qv-career/outcome.hpp"
#include "qv-career/profile.hpp"
#include "qv-career/records.hpp"

namespace qv_career::career {

// What one race earned.
struct Reward {
    std::int32_t credits = 0;
    std::int32_t points = 0;  // of the championship

    bool operator==(const Reward&) const = default;
};

struct EventState {
    enum Kind : std::uint8_t { Locked = 0, Open = 1, Finished = 2 };

    Kind kind = Locked;
    std::int32_t position = -1;  // the best one of a finished event; 0 is the first place

    bool operator==(const EventState&) const = default;
};

// The player's way through the season. Credits, points and cars are never stored: they follow from the results in the
// profile each time somebody asks.
class Career {
public:
    // Opens the first episode of a new profile.
    Career(data::Season season, profile::Profile profile);

    const data::Season& season() const { return season_; }
    const profile::Profile& profile() const { return profile_; }
    records::Boards boards;  // empty until they are read

    // Events that do not exist are locked, and so are those of episodes that the profile has no room for.
    EventState event_state(std::size_t episode, std::size_t event) const;

    // Enters a finished race. A locked event records and earns nothing.
    Reward finish_event(std::size_t episode, std::size_t event, const Outcome& outcome);
    Reward record_result(std::size_t episode, std::size_t event, std::int32_t position, std::int32_t score, float time,
                         const Outcome::Stats& stats);
    // Returns whether the table changed: only a place on the podium that is better than before counts.
    bool record_championship(std::size_t episode, std::span<const std::uint32_t> order);
    bool record_board(std::string_view name, std::uint64_t value);  // as records::Records::update

    std::int32_t total_credits() const;
    std::int32_t driver_points(std::size_t driver) const;
    std::int32_t total_points() const { return driver_points(0); }
    std::size_t finished_episodes() const;  // those whose last event ended on the podium
    std::vector<std::string> unlocked_cars() const;
    std::int32_t championship_reward(std::size_t position) const;  // points; 0 behind the last place that earns any

    // Opens the next episode when every open one is finished.
    void assign_play_order();

private:
    bool is_met(const data::UnlockCriterion& criterion, const profile::EpisodeProgress& episode) const;
    std::int32_t event_credits(std::size_t episode, std::size_t event) const;

    data::Season season_;
    profile::Profile profile_;
};

// The player's place in a finishing order, if any.
std::optional<std::uint32_t> place_of_player(std::span<const std::uint32_t> order);

// The time to remember of a race, negative for none. Who is eliminated first has the shortest race, so in that mode
// only the winner's time counts.
float best_time(const Outcome& outcome, std::string_view game_mode);

}  // namespace qv_career::career
