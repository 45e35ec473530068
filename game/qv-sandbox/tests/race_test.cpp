#include "qv-sandbox/race.hpp"

#include <gmock/gmock.h>

#include <bit>
#include <map>
#include <numbers>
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

// A way round of 2000 m, 400 by 600 m with a node every 50 m, and a road of 400 m that cuts it in half. Where they
// part, the way round is the first one.
struct ForkedRoad {
    static constexpr std::uint32_t around = 40, fork = 6, join = 26, pieces = 9;  // of the short road
    static constexpr std::uint32_t way_round = 1, shortcut = 2;                   // sections
    static constexpr float step = 50, saved = 600;                                // m
    qv_level::track::Lip roads;
    std::vector<float> origins;

    // A lap counts the way round, or the other.
    explicit ForkedRoad(bool counts_way_round) {
        const V3 corners[] = {{0, 0, 0}, {0, 0, 600}, {400, 0, 600}, {400, 0, 0}, {0, 0, 0}};
        std::vector<demo::RoadNode> nodes;
        for (std::size_t side = 0; side < 4; ++side) {
            const V3 way = corners[side + 1] - corners[side];
            for (float on = 0; on < length(way); on += step) {
                const V3 place = corners[side] + way * (on / length(way));
                nodes.push_back({.position = {place.x, 0, place.z}, .heading = std::atan2(way.x, way.z), .width = 20});
            }
        }
        demo::RoadSection from_join = {.start = join * step - (counts_way_round ? 0 : saved)};
        demo::RoadSection round = {.start = fork * step}, across = {.nodes = {fork}, .start = fork * step};
        for (std::uint32_t i = join; i <= around + fork; ++i) from_join.nodes.push_back(i % around);
        for (std::uint32_t i = fork; i <= join; ++i) round.nodes.push_back(i);
        for (std::uint32_t i = 1; i < pieces; ++i) {
            across.nodes.push_back(static_cast<std::uint32_t>(nodes.size()));
            nodes.push_back({.position = {400.0f * static_cast<float>(i) / pieces, 0, 300},
                             .heading = std::numbers::pi_v<float> / 2,
                             .width = 20});
        }
        across.nodes.push_back(join);
        const demo::Roads all(nodes, {from_join, round, across});
        roads = qv_level::track::parse_lip(demo::route::network(all)).value();
        const auto words = qv_level::track::parse_link_origins(demo::route::link_origins(all)).value();
        for (const std::uint32_t word : words) origins.push_back(std::bit_cast<float>(word));
    }

    // The start line lies in the middle of the link from this node of the way round.
    Track track(float lap, const std::set<std::uint32_t>& closed = {}, std::uint32_t line_node = around - 1) const {
        const V3 from = roads.nodes[line_node].position, to = roads.nodes[(line_node + 1) % around].position;
        const qv_level::track::Checkpoint line = {.position = (from + to) * 0.5f,
                                                  .normal = direction_or(to - from, {}),
                                                  .axes = {{{0, 0, 1}, {0, 1, 0}}},
                                                  .size = {0, 10, 5},
                                                  .link = roads.nodes[line_node].links_out[0],
                                                  .hit_fraction = 0.5f};
        return Track(line, lap, origins, roads, closed);
    }
};

TEST(Track, LeadsOnceRoundWhereRoadsFork) {
    const ForkedRoad road(false);
    const struct {
        std::set<std::uint32_t> closed;
        float distance;
        V3 position;
    } cases[] = {
        {{}, 0, {25, 0, 0}},
        {{}, 425, {0, 0, 550}},   // a quarter of the first way, which is longer than the lap counts
        {{}, 1225, {200, 0, 0}},  // and on behind it
        {{ForkedRoad::way_round}, 425, {100, 0, 300}},
        {{ForkedRoad::way_round}, 1225, {200, 0, 0}},
    };
    for (const auto& [closed, distance, position] : cases) {
        const V3 place = road.track(1400, closed).at(distance)->position;
        EXPECT_LT(length(place - position), 0.01f) << closed.size() << " closed, " << distance << " m";
    }
}

// The shortcut runs beside this start line and has a point that is nearer behind it.
TEST(Track, BeginsOnAnOpenRoad) {
    const Track track = ForkedRoad(true).track(2000, {ForkedRoad::shortcut}, ForkedRoad::fork + 2);
    EXPECT_LT(length(track.at(0)->position - V3{0, 0, 425}), 0.01f);
}

TEST(Race, ALapOverAShortcutCounts) {
    const Track track = ForkedRoad(true).track(2000);
    Race race{.laps = 3, .phase = Race::Phase::Running};
    V3 place = {40, 0, 0};
    race.update(track, place);
    for (std::uint32_t lap = 0; lap < 3; ++lap) {
        EXPECT_EQ(race.laps_done, lap);
        for (const V3& corner : {V3{0, 0, 0}, V3{0, 0, 300}, V3{400, 0, 300}, V3{400, 0, 0}, V3{20, 0, 0}}) {
            for (; length(corner - place) > 1; place += direction_or(corner - place, {})) race.update(track, place);
        }
    }
    EXPECT_EQ(race.phase, Race::Phase::Finished);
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
