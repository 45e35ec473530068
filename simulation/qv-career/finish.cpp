/*
 * Enters one finished race into the career and works out what changed for the results pages.
 * finish_race first takes a snapshot with note(), then lets the career record the leaderboard
 * value and the event, and at last compares the new state with the snapshot to find rank changes,
 * new cars and an opened episode. The career is changed in place, so anything to be compared has
 * to be in the snapshot before the first change. A race that is one of the season's events takes
 * its names from the season, another race brings its own.
 */
#include "qv-career/finish.hpp"

#include <algorithm>
#include <array>
#include <tuple>
#include <utility>

#include "qv-base/debug.hpp"

namespace qv_career {

using career::Career;
using career::EventState;
using career::Outcome;
using finish::BoardResult;
using finish::Race;
using finish::Row;
using finish::Standing;

namespace {

// What is compared with the career after the race.
struct Before {
    std::vector<std::string> cars;
    // By episode index.
    std::vector<bool> open_episodes;
    // By driver id, not by rank: each entry is the driver's place on the old leaderboard.
    std::array<std::uint32_t, profile::driver_count> ranks;
    // A full copy; any difference afterwards means that the race wrote a championship result.
    decltype(profile::Profile::championship) championship;
};

}  // namespace

// A play order of 0 or more marks an open episode, a negative one an episode that is still closed.
static std::vector<bool> open_episodes(const Career& career) {
    std::vector<bool> open;
    for (const profile::EpisodeProgress& episode : career.profile().episodes) open.push_back(episode.play_order >= 0);
    return open;
}

static Before note(const Career& career) {
    Before before{career.unlocked_cars(), open_episodes(career), {}, career.profile().championship};
    const std::vector<profile::DriverPoints>& leaderboard = career.profile().leaderboard;
    for (std::uint32_t driver = 0; driver < before.ranks.size(); ++driver) {
        const auto entry =
            std::ranges::find(leaderboard, static_cast<std::int32_t>(driver), &profile::DriverPoints::driver);
        // A driver missing from the leaderboard is ranked by id. With an empty leaderboard driver
        // 3 starts at rank 3, and if the race puts them at rank 1 their change is -2.
        before.ranks[driver] =
            entry == leaderboard.end() ? driver : static_cast<std::uint32_t>(entry - leaderboard.begin());
    }
    return before;
}

// Null for a race outside the season and also for an event id that the season does not hold;
// callers then fall back on the names in the race.
static const data::Event* season_event(const Career& career, const Race& race) {
    return race.event ? career.season().event(race.event->episode, race.event->event) : nullptr;
}

std::string finish::board_for(const Career& career, const Race& race) {
    if (const data::Event* event = season_event(career, race))
        return records::board_name(event->track, event->sub_track, event->game_mode);
    return records::board_name(race.track, race.sub_track, race.game_mode);
}

// What the race is worth on its leaderboard; 0 for nothing.
static std::uint64_t board_value(const Career& career, const Race& race, const Outcome& outcome) {
    // A race with scores is valued by points. Negative scores become 0 first, since the cast would
    // turn -5 into 18446744073709551611, an unbeatable record.
    if (!outcome.scores.empty()) return static_cast<std::uint64_t>(std::max(outcome.score, 0));
    const data::Event* event = season_event(career, race);
    // record_board takes the larger value for the better one, for times as well as for scores.
    return records::time_value(career::best_time(outcome, event ? event->game_mode : race.game_mode));
}

static std::optional<BoardResult> record_board(Career& career, const Race& race, const Outcome& outcome) {
    const std::string* name = career.boards.find(finish::board_for(career, race));
    // A race whose board the career does not list records nothing, and the summary then has no
    // board.
    if (!name) return std::nullopt;

    const records::Records& records = career.profile().records;
    // The previous best is read here, before record_board changes the career; `records` refers to
    // the live profile, so a later read could already see the new value.
    BoardResult result{*name, records.best(career.boards, *name), board_value(career, race, outcome)};
    const bool is_recorded = career.record_board(*name, result.score);
    // Only a strictly larger value improves: after a best of 500, another 500 does not count but
    // 501 does. A first value counts once it is recorded.
    result.improved = is_recorded && (!result.previous || *result.previous < result.score);
    return result;
}

static std::vector<Standing> standings(const Career& career, std::size_t episode, const Before& before,
                                       bool is_written) {
    std::vector<Standing> standings;
    for (const auto& [driver_id, points] : career.profile().leaderboard) {
        const auto driver = static_cast<std::uint32_t>(std::max(driver_id, 0));
        // The leaderboard is already in order, so the number of standings made so far is the rank.
        const auto rank = static_cast<std::uint32_t>(standings.size());
        Standing standing{.driver = driver, .rank = rank, .points = points};
        // A leaderboard from a profile file may name drivers who do not exist.
        if (driver < profile::driver_count) {
            // Both ranks are made signed before the subtraction: a move from rank 4 to rank 1
            // gives -3, where unsigned numbers would wrap. Drivers beyond driver_count skip this
            // block, which would index outside the arrays, and keep 0 for both values.
            standing.rank_delta = static_cast<std::int32_t>(rank) - static_cast<std::int32_t>(before.ranks[driver]);
            const std::int16_t place = career.profile().championship[driver][episode];
            // Without a new result the stored place comes from an earlier race, and its points
            // must not show as earned again. A negative place means that there is no result.
            if (is_written && place >= 0) standing.earned = career.championship_reward(static_cast<std::size_t>(place));
        }
        standings.push_back(standing);
    }
    return standings;
}

// The order lists racers from first to last, so the number of rows so far is the place. The points
// are filled in for races outside a championship too.
static std::vector<Row> rows(const Career& career, const Outcome& outcome) {
    std::vector<Row> rows;
    for (const std::uint32_t racer : outcome.order) {
        const auto place = static_cast<std::uint32_t>(rows.size());
        rows.push_back({place, racer, career.championship_reward(place)});
        // Scores are indexed by racer, not by place: with order 2, 0, 1 and scores 10, 20, 30 the
        // first row is racer 2 with 30. A racer without an entry keeps no score.
        if (racer < outcome.scores.size()) rows.back().score = outcome.scores[racer];
    }
    return rows;
}

finish::Summary finish::finish_race(Career& career, const Race& race, const Outcome& outcome) {
    // Must stay ahead of record_board and finish_event, which change the career.
    const Before before = note(career);
    Summary summary{.event = race.event,
                    .human_place = career::place_of_player(outcome.order),
                    .time = outcome.time,
                    .points_mode = !outcome.scores.empty()};

    summary.board = record_board(career, race, outcome);
    // A race outside the season leaves the reward at its default.
    if (race.event) summary.reward = career.finish_event(race.event->episode, race.event->event, outcome);
    // Compares whole tables, so writing the same place again leaves this false.
    summary.championship_written = career.profile().championship != before.championship;
    summary.rows = rows(career, outcome);

    const data::Event* event = season_event(career, race);
    // The state is asked for after finish_event, so it already takes this race into account.
    if (event && event->kind == data::Event::Championship &&
        career.event_state(race.event->episode, race.event->event).kind != EventState::Locked)
        summary.standings = standings(career, race.event->episode, before, summary.championship_written);

    // New cars are those that the snapshot lacks, in the career's own order.
    for (std::string& car : career.unlocked_cars())
        if (std::ranges::count(before.cars, car) == 0) summary.new_cars.push_back(std::move(car));
    const std::vector<bool> open = open_episodes(career);
    // Stops at the first newly opened episode, so only the lowest index is told even if several
    // open. The snapshot is read with the same index, which needs the number of episodes to stay
    // the same while the race is entered.
    for (std::uint32_t episode = 0; episode < open.size() && !summary.opened_episode; ++episode)
        if (open[episode] && !before.open_episodes[episode]) summary.opened_episode = episode;
    return summary;
}

namespace finish {

// These overloads sit in the namespace of their types, where argument-dependent lookup finds them
// for the lists and optionals in a Summary.
static std::string debug(const EventId& id) {
    return qv_base::debug(std::tuple(id.episode, id.event));
}

static std::string debug(const Row& row) {
    return qv_base::debug_record("Row", {{"place", qv_base::debug(row.place)},
                                         {"racer", qv_base::debug(row.racer)},
                                         {"points", qv_base::debug(row.points)},
                                         {"score", qv_base::debug(row.score)}});
}

static std::string debug(const Standing& standing) {
    return qv_base::debug_record("Standing", {{"driver", qv_base::debug(standing.driver)},
                                              {"rank", qv_base::debug(standing.rank)},
                                              {"points", qv_base::debug(standing.points)},
                                              {"rank_delta", qv_base::debug(standing.rank_delta)},
                                              {"earned", qv_base::debug(standing.earned)}});
}

static std::string debug(const BoardResult& board) {
    return qv_base::debug_record("BoardResult", {{"name", qv_base::debug(board.name)},
                                                 {"previous", qv_base::debug(board.previous)},
                                                 {"score", qv_base::debug(board.score)},
                                                 {"improved", qv_base::debug(board.improved)}});
}

std::string debug(const Summary& summary) {
    // Put together by hand, as there is no overload for rewards here; it is already text and goes
    // into the record below as it is.
    const std::string reward = qv_base::debug_record("Reward", {{"credits", qv_base::debug(summary.reward.credits)},
                                                                {"points", qv_base::debug(summary.reward.points)}});
    return qv_base::debug_record("Summary", {{"event", qv_base::debug(summary.event)},
                                             {"rows", qv_base::debug(summary.rows)},
                                             {"human_place", qv_base::debug(summary.human_place)},
                                             {"time", qv_base::debug(summary.time)},
                                             {"points_mode", qv_base::debug(summary.points_mode)},
                                             {"reward", reward},
                                             {"championship_written", qv_base::debug(summary.championship_written)},
                                             {"standings", qv_base::debug(summary.standings)},
                                             {"board", qv_base::debug(summary.board)},
                                             {"new_cars", qv_base::debug(summary.new_cars)},
                                             {"opened_episode", qv_base::debug(summary.opened_episode)}});
}

}  // namespace finish

}  // namespace qv_career
