#include "qv-sandbox/race.hpp"

#include <gmock/gmock.h>

#include <map>
#include <string>

#include "square_loop.hpp"

namespace qv_sandbox {
namespace {

using testing::ElementsAre;

TEST(Track, GivesThePlaceAtADistance) {
    const Track track = square_loop();
    const struct {
        float distance;
        V3 position, direction;
    } cases[] = {
        {0, {0, 0, 25}, {0, 0, 1}},     {-10, {0, 0, 15}, {0, 0, 1}},  {100, {25, 0, 100}, {1, 0, 0}},
        {500, {25, 0, 100}, {1, 0, 0}}, {-410, {0, 0, 15}, {0, 0, 1}}, {390, {0, 0, 15}, {0, 0, 1}},
    };
    for (const auto& [distance, position, direction] : cases) {
        const auto place = track.at(distance);
        ASSERT_TRUE(place);
        EXPECT_LT(length(place->position - position), 0.001f) << distance;
        EXPECT_LT(length(place->direction - direction), 0.001f) << distance;
    }
}

// A racer that moves along the middle of the road.
struct Runner {
    const Track track = square_loop();
    Race race;
    float distance = -10;  // m from the start line

    void move(float way) {
        distance += way;
        race.update(track, track.at(distance)->position);
    }
};

// Starts 10 m behind the line and moves 1 m per tick from the start on.
TEST(Race, CountsLaps) {
    Runner runner{.race = {.laps = 2}};
    const Race& race = runner.race;
    const std::map<int, std::string> lines = {
        {1, "3 | pos 2/7 | race 0:00.000 | best -"},
        {61, "2 | pos 2/7 | race 0:00.000 | best -"},
        {181, "GO | pos 2/7 | race 0:00.017 | best -"},
        {680, "lap 2/2 0:01.500 | pos 2/7 | race 0:08.333 | best 0:06.833"},
        {990, "lap 2/2 0:00.000 | pos 2/7 | race 0:13.500 | best 0:06.667 | finished"},
    };
    for (int tick = 1; tick <= 1000; ++tick) {
        runner.move(tick > 180 ? 1 : 0);
        EXPECT_EQ(race.phase, tick < 180   ? Race::Phase::Waiting
                              : tick < 990 ? Race::Phase::Running
                                           : Race::Phase::Finished)
            << tick;
        const auto line = lines.find(tick);
        if (line != lines.end()) {
            EXPECT_EQ(race.hud(6, 2).line(), line->second);
        }
    }
    EXPECT_THAT(race.lap_ticks, ElementsAre(410, 400));
}

// The score follows the way that was driven, to and fro over the line, and once round the wrong way.
TEST(Race, ScoreFollowsTheWayAtTheLineToo) {
    Runner runner{.race = {.laps = 9}};
    for (int tick = 0; tick < 180; ++tick) runner.move(0);
    const struct {
        float until, step;
    } drives[] = {{30, 1}, {-450, -1}, {430, 1}, {370, -1}, {600, 1}, {480, -1}, {850, 1}};
    for (const auto& [until, step] : drives) {
        while (runner.distance != until) {
            runner.move(step);
            EXPECT_NEAR(runner.race.score(runner.track), runner.distance, 0.01f) << runner.distance;
        }
    }
    EXPECT_EQ(runner.race.laps_done, 2u);
    EXPECT_EQ(runner.race.place(runner.track, std::vector<float>{900, runner.race.score(runner.track), 700}), 2u);
}

TEST(Race, OnlyAForwardCrossingThroughTheGateEndsALap) {
    Runner runner{.race = {.laps = 9}};
    for (int tick = 0; tick < 180; ++tick) runner.move(0);
    const V3 behind = runner.track.at(-1)->position, ahead = runner.track.at(1)->position;
    const auto pass = [&](const V3& offset) {
        for (const V3& position : {behind, ahead}) runner.race.update(runner.track, position + offset);
    };
    runner.race.way = 0.6f * runner.track.length();  // a lap that has passed its middle
    pass({20, 0, 0});                                // beside the road
    EXPECT_FALSE(runner.race.crossed);
    runner.race.update(runner.track, behind);
    runner.race.side.reset();  // put back on the road beyond the line
    runner.race.update(runner.track, ahead);
    EXPECT_FALSE(runner.race.crossed);
    pass({});
    EXPECT_EQ(runner.race.laps_done, 1u);
    pass({});  // without having been round
    EXPECT_EQ(runner.race.laps_done, 1u);
}

TEST(Race, AFlyingStartMayPassTheLineBeforeItRuns) {
    Runner runner{.race = {.flying = true, .wait = 100}};
    for (int tick = 1; tick <= 100; ++tick) {
        runner.move(1);
        EXPECT_EQ(runner.race.phase, tick < 100 ? Race::Phase::Waiting : Race::Phase::Running);
    }
    EXPECT_TRUE(runner.race.crossed);
    EXPECT_EQ(runner.race.laps_done, 0u);
    EXPECT_NEAR(runner.race.score(runner.track), 90, 0.01f);
    EXPECT_FALSE(runner.race.hud(0, 1).go);

    Race at_once{.flying = true, .wait = 0};  // after an intro without length
    at_once.update(runner.track, {});
    EXPECT_EQ(at_once.phase, Race::Phase::Running);
}

}  // namespace
}  // namespace qv_sandbox
