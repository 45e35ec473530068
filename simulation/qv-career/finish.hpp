#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "qv-career/career.hpp"

// One finished race, entered into the career, and what the results pages tell of it.
namespace qv_career::finish {

struct EventId {
    std::size_t episode = 0;
    std::size_t event = 0;

    bool operator==(const EventId&) const = default;
};

// The race that the player chose. The names count only when it is none of the season's events.
struct Race {
    std::optional<EventId> event;
    std::string track;
    std::string sub_track;  // "A"
    std::string game_mode;  // "QuickRace"
};

struct Row {
    std::uint32_t place = 0;
    std::uint32_t racer = 0;                 // 0 is the player
    std::int32_t points = 0;                 // that the place is worth in a championship
    std::optional<std::int32_t> score = {};  // in modes with scores
};

struct Standing {
    std::uint32_t driver = 0;     // 0 is the player
    std::uint32_t rank = 0;       // 0 is the leader
    std::int32_t points = 0;      // in all
    std::int32_t rank_delta = 0;  // negative for who moved up
    std::int32_t earned = 0;      // points, by this race
};

struct BoardResult {
    std::string name;
    std::optional<std::uint64_t> previous;  // the best value before
    std::uint64_t score = 0;                // this race's value; 0 for none
    bool improved = false;
};

struct Summary {
    std::optional<EventId> event;
    std::vector<Row> rows;                     // by finishing place
    std::optional<std::uint32_t> human_place;  // 0 is the first
    float time = 0;                            // s, the player's; negative for none
    bool points_mode = false;                  // the race was one for scores
    career::Reward reward;
    bool championship_written = false;
    std::vector<Standing> standings;   // the leader first; only after a championship event
    std::optional<BoardResult> board;  // none for a race without a leaderboard
    std::vector<std::string> new_cars;
    std::optional<std::uint32_t> opened_episode;
};

std::string board_for(const career::Career& career, const Race& race);

// Changes the career; the caller stores its profile.
Summary finish_race(career::Career& career, const Race& race, const career::Outcome& outcome);

std::string debug(const Summary& summary);

}  // namespace qv_career::finish
