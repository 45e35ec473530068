/*
 * Checks how a finished race becomes calls on the results movie. season_race supplies the context,
 * calls turns a Summary and a page number into an ordered list of Call values, and the tests
 * compare that list, or parts of it, with literal expectations. Page 0 holds the race results and
 * page 1 the championship. The last test goes further and plays a page into a movie that knows
 * none of the functions.
 */
#include "qv-frontend/results.hpp"

#include <gmock/gmock.h>

#include "small_game.hpp"

namespace qv_frontend::results {
namespace {

using qv_career::finish::Summary;
using testing::Contains;
using testing::ElementsAre;

Context season_race() {
    const demo::dictionary::Texts texts = {{"TEXT_POSITION_1_SUFFIX", "ST"}, {"TEXT_POSITION_2_SUFFIX", "ND"}};
    return {.episode = 1,
            .episode_name = {"HIGH", "", "NOON"},
            .dict = std::make_shared<const Dict>(*Dict::parse(demo::dictionary::write(texts))),
            .player = "Zoë",
            .track = "DOCKS",
            .mode = "RACE"};
}

TEST(RaceResults, WriteTimesAndPlaces) {
    // Hundredths split into minutes, seconds and hundredths: 8345 is 83 seconds and 45, hence
    // 01:23:45. Minutes grow past two digits instead of rolling into hours.
    for (const auto& [hundredths, text] :
         {std::pair(7u, "00:00:07"), std::pair(8345u, "01:23:45"), std::pair(600'000u, "100:00:00")})
        EXPECT_EQ(race_time(hundredths), text);
    EXPECT_EQ(position_string(*season_race().dict, 0), "1ST");
    // Places count from 0. season_race has no suffix for third place, so the key itself is shown.
    EXPECT_EQ(position_string(*season_race().dict, 2), "3TEXT_POSITION_3_SUFFIX");
}

TEST(RaceResults, ListWhoCameInWithThePlayersTime) {
    // The 83.45 seconds belong to the player, racer 0; racer 3 shows as RACER 4 with an empty
    // time.
    const Summary summary{.rows = {{.place = 0, .racer = 3}, {.place = 1, .racer = 0}}, .time = 83.45f};
    EXPECT_THAT(
        calls(summary, season_race(), 0),
        ElementsAre(Call{"HideAll"}, Call{"ShowEpisodeName", {2, "HIGH", "", "NOON"}}, Call{"HideChampionshipData"},
                    Call{"HideChampionshipDeltaData"}, Call{"SetStaticData", {"HIGH NOON", "DOCKS", 1}},
                    Call{"SetResultsData", {"TEXT_EVENT_RESULTS", "TEXT_TIME", false}},
                    Call{"SetResultsRow", {1, "1ST", "RACER 4", "", 0, -1, -1}}, Call{"SetRowVisibilty", {1, true}},
                    Call{"SetResultsRow", {2, "2ND", "ZOË", "01:23:45", 1, -1, -1}}, Call{"SetRowVisibilty", {2, true}},
                    Call{"ShowResultsData"}, Call{"TransitionIn"}));
}

TEST(RaceResults, ListPointsWhereTheyCount) {
    const Summary summary{.rows = {{.racer = 0, .score = 12'500}, {.place = 1, .racer = 1}}, .points_mode = true};
    Context quick_race = season_race();
    // Without an episode the title falls back to the mode, RACE.
    quick_race.episode.reset();
    quick_race.episode_name = {};
    const std::vector<Call> page = calls(summary, quick_race, 0);
    EXPECT_THAT(page, Contains(Call{"HideEpisodeName"}));
    EXPECT_THAT(page, Contains(Call{"SetStaticData", {"RACE", "DOCKS", 1}}));
    EXPECT_THAT(page, Contains(Call{"SetResultsData", {"TEXT_EVENT_RESULTS", "TEXT_LOBBY_POINTS", false}}));
    EXPECT_THAT(page, Contains(Call{"SetResultsRow", {1, "1ST", "ZOË", "12,500", 1, -1, -1}}));
    EXPECT_THAT(page, Contains(Call{"SetResultsRow", {2, "2ND", "RACER 2", "", 0, -1, -1}}));
}

TEST(RaceResults, ShowTheChampionshipOnAPageOfItsOwn) {
    const Summary summary{.standings = {{.driver = 0, .rank = 0, .points = 18, .rank_delta = -2, .earned = 10}}};
    EXPECT_THAT(
        calls(summary, season_race(), 1),
        ElementsAre(Call{"HideAll"}, Call{"ShowEpisodeName", {2, "HIGH", "", "NOON"}}, Call{"HideResultsData"},
                    Call{"SetStaticData", {"HIGH NOON", "DOCKS", 1}},
                    Call{"SetChampionshipData", {1, "1ST", "ZOË", 18, 1, -2, 10}}, Call{"SetRowVisibilty", {1, true}},
                    Call{"ShowChampionshipData"}, Call{"ShowChampionshipDeltaData"}));
}

TEST(RaceResults, RememberWhatTheMovieRefuses) {
    const Files files = small_game();
    const auto assets = Assets::load(files, 0);
    ASSERT_TRUE(assets);
    auto shown = Results::create(*assets, files, Summary{}, season_race());
    ASSERT_TRUE(shown);
    EXPECT_FALSE(shown->next_page());
    // An empty Summary still makes eight calls: the twelve of the two-row race page less
    // SetResultsRow and SetRowVisibilty for each row. The movie is one bare frame, so each call is
    // refused.
    ASSERT_EQ(shown->failures().size(), 8u);
    EXPECT_TRUE(shown->failures()[0].starts_with("HideAll: ")) << shown->failures()[0];
}

}  // namespace
}  // namespace qv_frontend::results
