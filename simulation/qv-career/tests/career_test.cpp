/*
 * Plays small made-up seasons through `Career` and `finish_race` and checks what the profile, the
 * rewards and the summary say afterwards. The tests share a season and an outcome builder, and
 * change a copy of the season where they need other rules. Places and indices count from 0 and the
 * player is driver 0. State builds up within a test, so the order of the calls matters there.
 */
#include "qv-career/career.hpp"

#include <gmock/gmock.h>

#include <string>

#include "qv-base/fatal.hpp"
#include "qv-career/finish.hpp"

namespace qv_career {
namespace {

using career::Career;
using career::EventState;
using career::Outcome;
using career::Reward;
using finish::finish_race;
using profile::DriverPoints;
using testing::Each;
using testing::ElementsAre;
using testing::Field;
using testing::IsEmpty;
using testing::Optional;

// Two episodes of six events, the last of them for the championship. The second event is an elimination.
data::Season season() {
    // The numbers are chosen to meet: five wins at 500 credits make 2500, the price of "second",
    // and a sixth makes 3000, the price of "third". The sub-tracks run from "A" to "F", so event 1
    // of the first episode belongs to the board DAM_B_ELIMINATION.
    data::Season season;
    for (const char* track : {"Dam", "Harbour"}) {
        data::Episode episode;
        for (int i = 0; i < 6; ++i)
            episode.events.push_back({.game_mode = i == 1 ? "Elimination" : "QuickRace",
                                      .track = track,
                                      .sub_track = std::string(1, static_cast<char>('A' + i)),
                                      .kind = i == 5 ? data::Event::Championship : data::Event::Normal});
        season.episodes.push_back(episode);
    }
    season.event_rewards = {500, 300, 200, 100};
    season.championship_rewards = {10, 8, 6, 5, 4, 3, 2, 1};
    season.initial_cars = {"first"};
    season.basic_cars = {{"second", 2500}, {"third", 3000}};
    season.dlc_cars = {"extra"};
    return season;
}

// Drivers 1 to 7 keep their order and the player is put in between: place 2 gives 1, 2, 0, 3 and
// so on. The place must be from 0 to 7. The score of -1 stands for none.
Outcome outcome_with_player_at(std::size_t place) {
    Outcome outcome{.order = {1, 2, 3, 4, 5, 6, 7}, .time = 83.456f, .score = -1};
    outcome.order.insert(outcome.order.begin() + static_cast<std::ptrdiff_t>(place), 0);
    return outcome;
}

constexpr Outcome::Stats no_stats{};

// Credits are added up and not spent on cars: "third" costs 3000 and arrives with the sixth win,
// although "second" has already taken 2500 to unlock.
TEST(Career, MovesOnAsAChampionshipIsWon) {
    Career career(season(), {});
    for (std::size_t event = 0; event < 5; ++event)
        EXPECT_EQ(career.finish_event(0, event, outcome_with_player_at(0)), (Reward{500, 0}));
    EXPECT_THAT(career.unlocked_cars(), ElementsAre("first", "second"));
    // Winning the five ordinary events does not open the next episode; the championship event
    // does.
    EXPECT_EQ(career.event_state(1, 0).kind, EventState::Locked);

    const auto summary = finish_race(career, {.event = {{0, 5}}}, outcome_with_player_at(0));
    EXPECT_EQ(summary.reward, (Reward{500, 10}));
    EXPECT_TRUE(summary.championship_written);
    std::vector<std::int32_t> points, earned;
    for (const finish::Standing& standing : summary.standings) {
        points.push_back(standing.points);
        earned.push_back(standing.earned);
        // The player wins and the others follow by number, so nobody changes rank. As this is the
        // first championship, the points in all equal those just earned.
        EXPECT_EQ(standing.rank_delta, 0);
    }
    EXPECT_THAT(points, ElementsAre(10, 8, 6, 5, 4, 3, 2, 1));
    EXPECT_EQ(points, earned);
    EXPECT_THAT(summary.new_cars, ElementsAre("third"));
    EXPECT_THAT(summary.opened_episode, Optional(1u));
    EXPECT_EQ(career.event_state(1, 0).kind, EventState::Open);
    EXPECT_EQ(career.profile().episodes[1].play_order, 1);
}

// An event pays for the best place once: third place brings 200 credits, a later sixth place
// nothing, and second place the 100 that are missing to 300.
TEST(Career, KeepsTheBestOfEveryEvent) {
    Career career(season(), {});
    EXPECT_EQ(career.event_state(0, 0), (EventState{EventState::Open, -1}));
    EXPECT_EQ(career.record_result(0, 0, 2, 100, -1, {1, 2}), (Reward{200, 0}));
    EXPECT_EQ(career.record_result(0, 0, 5, 50, 90, {1, 2}), (Reward{0, 0}));
    EXPECT_EQ(career.record_result(0, 0, 1, 70, -1, no_stats), (Reward{100, 0}));
    // Each field keeps its own best, from different races: the place from the third, the score
    // from the first, the time from the second. The -1 passed as a time does not replace the 90.
    EXPECT_EQ(career.profile().episodes[0].events[0], (profile::EventResult{1, 100, 90, false}));
    EXPECT_EQ(career.event_state(0, 0), (EventState{EventState::Finished, 1}));
    // Counters are sums, not bests: the race that improved no place still adds its 2, so 2 + 2 + 0
    // = 4.
    EXPECT_EQ(career.profile().episodes[0].stats[1], 4);
    EXPECT_EQ(career.profile().totals[1], 4);

    // Refused results must leave no trace at all, so the whole profile is compared. The episode is
    // closed in one case, the event index is past 5 in the next, and the order lacks driver 0 in
    // the last.
    const profile::Profile before = career.profile();
    EXPECT_EQ(career.record_result(1, 0, 0, 1, 1, {1}), Reward{}) << "the episode is closed";
    EXPECT_EQ(career.record_result(0, 6, 0, 1, 1, {1}), Reward{});
    EXPECT_EQ(career.finish_event(0, 0, {.order = {1, 2}}), Reward{}) << "without the player";
    EXPECT_EQ(career.profile(), before);
}

// Places 0 to 2 count. Fourth place is worth 5 points in the reward, yet the total stays 0 and the
// next episode stays closed.
TEST(Career, CountsOnlyThePodiumOfAChampionship) {
    Career career(season(), {});
    // The place is told, but neither paid nor entered into the table.
    EXPECT_EQ(career.finish_event(0, 5, outcome_with_player_at(3)), (Reward{0, 5}));
    EXPECT_EQ(career.total_points(), 0);
    EXPECT_EQ(career.profile().episodes[1].play_order, -1);

    career.finish_event(0, 5, outcome_with_player_at(2));
    EXPECT_EQ(career.total_points(), 6);
    EXPECT_EQ(career.profile().episodes[1].play_order, 1);
    // The same place again changes nothing in the table, while a better one rewrites it for the
    // other drivers too: once the player wins, driver 1 drops from place 0 to place 1.
    const auto table = career.profile().championship;
    career.finish_event(0, 5, outcome_with_player_at(2));
    EXPECT_EQ(career.profile().championship, table);
    career.finish_event(0, 5, outcome_with_player_at(0));
    EXPECT_EQ(career.profile().championship[1][0], 1);

    // One second and one first place each: the lower number leads.
    career.record_championship(1, std::vector<std::uint32_t>{1, 0});
    // The player has 10 from the first episode and 8 from the second, driver 1 has 8 and 10, so
    // both stand at 18.
    EXPECT_EQ(career.profile().leaderboard[0], (DriverPoints{0, 18}));
    EXPECT_EQ(career.profile().leaderboard[1], (DriverPoints{1, 18}));
}

// A criterion on a counter, here crashes, does not hold an event back, while one without a counter
// is about credits. Second place pays 300, just what the one threshold asks for.
TEST(Career, OpensEventsByCreditsAlone) {
    data::Season with_criteria = season();
    with_criteria.thresholds = {300};
    with_criteria.episodes[0].events[1].unlock = {{Outcome::Crashes, 3}};
    with_criteria.episodes[0].events[2].unlock = {{std::nullopt, 1}};
    Career career(with_criteria, {});
    EXPECT_EQ(career.event_state(0, 1).kind, EventState::Open) << "no race counts crashes";
    EXPECT_EQ(career.event_state(0, 2).kind, EventState::Locked);
    career.record_result(0, 0, 1, 0, 0, no_stats);
    EXPECT_EQ(career.event_state(0, 2).kind, EventState::Open);
}

// The season brings 14 episodes and the profile 3, yet the career holds 12. Asking for episode 13
// is answered as locked and a result for it is ignored, so callers may pass such an index.
TEST(Career, HasTwelveEpisodesWhateverTheFilesSay) {
    data::Season endless = season();
    endless.episodes.resize(14, endless.episodes[0]);
    profile::Profile profile;
    profile.episodes.resize(3);
    // The largest value the field can hold; not being negative, it marks the episode as open.
    profile.episodes[2].play_order = 2147483647;
    Career career(endless, profile);
    EXPECT_EQ(career.profile().episodes.size(), 12u);
    EXPECT_EQ(career.event_state(2, 0).kind, EventState::Open);
    EXPECT_EQ(career.event_state(13, 0).kind, EventState::Locked);
    EXPECT_EQ(career.record_result(13, 0, 0, 0, 0, no_stats), Reward{});

    // Lets the test see a fatal error as an exception. Drivers go from 0 to 7, so 8 is the first
    // bad number.
    const qv_base::FatalThrows fatal_throws;
    EXPECT_THROW(career.driver_points(8), qv_base::FatalError);
}

// "elite" and "later" both ask for 10 championship points, which one win brings, but "later" needs
// two finished episodes. "extra" is there from the start because its flag is set in the profile.
TEST(Career, UnlocksEliteAndExtraCars) {
    data::Season with_cars = season();
    with_cars.elite_cars = {{"elite", 0, 10, 1}, {"later", 0, 10, 2}};
    profile::Profile profile;
    profile.dlc[0] = true;
    Career career(with_cars, profile);
    EXPECT_THAT(career.unlocked_cars(), ElementsAre("first", "extra"));
    career.finish_event(0, 5, outcome_with_player_at(0));
    EXPECT_THAT(career.unlocked_cars(), ElementsAre("first", "elite", "extra"));
}

// A race outside the career pays nothing and has no standings, but still counts for its board.
// "dam" finds "Dam_A_QuickRace", and the result carries the list's spelling.
TEST(FinishedRace, RecordsItsBoardWithoutAnEvent) {
    Career career(season(), {});
    career.boards.names = {"Dam_A_QuickRace"};
    const finish::Race race{.track = "dam", .sub_track = "A", .game_mode = "QuickRace"};
    const auto first = finish_race(career, race, outcome_with_player_at(4));
    EXPECT_EQ(first.reward, Reward{});
    EXPECT_THAT(first.standings, IsEmpty());
    EXPECT_EQ(first.opened_episode, std::nullopt);
    EXPECT_THAT(first.human_place, Optional(4u));
    ASSERT_TRUE(first.board);
    EXPECT_EQ(first.board->name, "Dam_A_QuickRace");
    EXPECT_EQ(first.board->previous, std::nullopt);
    // 83.456 s is 8345 whole hundredths, taken from 100000000.
    EXPECT_EQ(first.board->score, 99991655u);
    EXPECT_TRUE(first.board->improved);

    // An equal time is no improvement; the previous value is now the one from the first race.
    const auto second = finish_race(career, race, outcome_with_player_at(4));
    EXPECT_THAT(second.board->previous, Optional(99991655u));
    EXPECT_FALSE(second.board->improved);

    EXPECT_FALSE(finish_race(career, {.track = "moon"}, outcome_with_player_at(0)).board);
}

// A value of 0 means no result and takes no slot. The second outcome has a time, but its scores
// make it a race for points, so the score of -5 decides and yields 0.
TEST(FinishedRace, RecordsNothingWhereThereIsNothingToBeat) {
    Career career(season(), {});
    career.boards.names = {"DAM_A_QUICKRACE", "DAM_B_ELIMINATION"};
    Outcome without_time = outcome_with_player_at(0), without_score = outcome_with_player_at(0);
    without_time.time = -1;
    without_score.scores.resize(8);
    without_score.score = -5;
    for (const Outcome& outcome : {without_time, without_score}) {
        const auto summary = finish_race(career, {.event = {{0, 0}}}, outcome);
        EXPECT_EQ(summary.board->score, 0u);
        EXPECT_FALSE(summary.board->improved);
    }

    // Who is eliminated first has the shortest race.
    const finish::Race elimination{.event = {{0, 1}}};
    // A last place in an elimination leaves no time, neither on the board nor in the event;
    // otherwise going out early would beat winning. The winner's time is kept.
    EXPECT_EQ(finish_race(career, elimination, outcome_with_player_at(7)).board->score, 0u);
    EXPECT_LT(career.profile().episodes[0].events[1].time, 0);
    EXPECT_EQ(career.profile().records.used(), 0u);
    EXPECT_TRUE(finish_race(career, elimination, outcome_with_player_at(0)).board->improved);
    EXPECT_EQ(career.profile().episodes[0].events[1].time, 83.456f);
}

// Scores go by racer, not by place: racer 1 leads with the 900 at index 1. As the race has scores,
// the board takes the 700 points and not the 60 s.
TEST(FinishedRace, IsToldInFull) {
    Career career(season(), {});
    career.boards.names = {"DAM_F_QUICKRACE"};
    Outcome outcome{.order = {1, 0}, .scores = {700, 900}, .time = 60, .score = 700};
    const auto summary = finish_race(career, {.event = {{0, 5}}}, outcome);
    EXPECT_THAT(finish::debug(summary),
                testing::StartsWith(
                    "Summary { event: Some((0, 5)), rows: [Row { place: 0, racer: 1, points: 10, score: Some(900) }, "
                    "Row { place: 1, racer: 0, points: 8, score: Some(700) }], human_place: Some(1), time: 60.0, "
                    "points_mode: true, reward: Reward { credits: 300, points: 8 }, championship_written: true, "
                    "standings: [Standing { driver: 1, rank: 0, points: 10, "));
    EXPECT_THAT(finish::debug(summary),
                testing::EndsWith("board: Some(BoardResult { name: \"DAM_F_QUICKRACE\", previous: None, score: 700, "
                                  "improved: true }), new_cars: [], opened_episode: Some(1) }"));
    // A negative delta is a rise: driver 1 now stands at rank 0.
    EXPECT_EQ(summary.standings[0].rank_delta, -1);
}

// The player ends seventh, off the podium, so the table from the profile is shown as it was.
// Driver 99 passes through, -1 is shown as 0, and neither is credited with points from this race.
TEST(FinishedRace, ShowsStandingsThatNameUnknownDrivers) {
    profile::Profile profile;
    profile.leaderboard = {{99, 5}, {-1, 3}};
    Career career(season(), profile);
    const auto summary = finish_race(career, {.event = {{0, 5}}}, outcome_with_player_at(6));
    ASSERT_EQ(summary.standings.size(), 2u);
    EXPECT_EQ(summary.standings[0].driver, 99u);
    EXPECT_EQ(summary.standings[1].driver, 0u);
    EXPECT_THAT(summary.standings, Each(Field(&finish::Standing::earned, 0)));
}

}  // namespace
}  // namespace qv_career
