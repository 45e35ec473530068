/*
 * Plays helicopter runs tick by tick against a simulated player and checks hits, points, places
 * and how the helicopter leaves. The runs are built from the demo game's parameter files, and the
 * player's motion is computed from elapsed time, so no physics is involved. A straight course gets
 * hit, a tight circle does not, and the tests choose between the two to steer a run to its end.
 * The loops also stop at a time limit, so a run that never ends fails its checks instead of
 * hanging.
 */
#include "qv-sandbox/heli.hpp"

#include <gtest/gtest.h>

#include <cmath>

#include "qv-sandbox/testing/demo_race.hpp"
#include "square_loop.hpp"

namespace qv_sandbox {
namespace {

constexpr float dt = 1.0f / 60;

heli::Run demo_run(bool revenge, const PlaceTable& table) {
    // value() throws when a file is missing or cannot be parsed, which fails the test at once.
    const auto setup = [](const std::string& path) {
        return qv_modes::setup::Setup::parse(archives::text(demo_game().archives, "gamelogic/" + path).value());
    };
    return heli::Run(revenge,
                     setup(revenge ? "gamemodes/helicopterrevenge.params" : "gamemodes/helicoptersurvival.params"),
                     setup("nemesis/helicoptertemplate.params"), table);
}

// A player at 50 m/s, 112 mph: straight ahead, or round and round.
struct Player {
    float radius = 0;  // m; 0: straight ahead
    float time = 0;

    heli::TickInput tick() {
        constexpr float speed = 50;
        // Time moves first, so the first input is already one tick into the run.
        time += dt;
        heli::TickInput input{.race_distance = speed * time, .mph = speed * 2.2374146f, .dt = dt};
        if (radius == 0) {
            input.position = {0, 0, speed * time};
            input.velocity = {0, 0, speed};
        } else {
            // Arc length over radius: at 25 m and 50 m/s the angle grows by 2 rad/s. The velocity
            // below is the derivative of the position, so the two always agree.
            const float angle = speed * time / radius;
            input.position = {radius * std::cos(angle), 0, radius * std::sin(angle)};
            input.velocity = {-speed * std::sin(angle), 0, speed * std::cos(angle)};
        }
        return input;
    }
};

TEST(HeliRun, HitsWhoKeepsHisCourseUntilHisLivesAreGone) {
    // One rival has 100 points, the others none.
    heli::Run run = demo_run(false, {0, 100});
    Player player;
    int respawns = 0;
    while (!run.player_out() && player.time < 120) {
        run.update(player.tick());
        respawns += run.respawn_request();
    }
    EXPECT_EQ(run.counters().hits, 3u);
    EXPECT_EQ(respawns, 3);
    EXPECT_EQ(run.outcome()->order[1], 0u);  // behind the one with points

    // The helicopter leaves.
    const Track track = square_loop();
    EXPECT_TRUE(run.pose(track));
    // Just over two seconds, 121 / 60.
    for (int i = 0; i < 121; ++i) run.update(player.tick());
    EXPECT_FALSE(run.pose(track));
}

// The demo gives 500 points for a fast clean wave, half as many again from the fourth in a row on.
TEST(HeliRun, ScoresWavesThatMiss) {
    heli::Run run = demo_run(false, {});
    Player player{.radius = 25};
    while (run.counters().waves < 5 && player.time < 120) run.update(player.tick());
    EXPECT_EQ(run.counters().hits, 0u);
    EXPECT_EQ(run.counters().perfect_waves, 5u);
    EXPECT_EQ(run.counters().dodged, run.counters().launched);
    // Waves one to three give 1500 and waves four and five another 1500, so 3000.
    EXPECT_EQ(run.session().score, 3 * 500 + 2 * 750);
    EXPECT_EQ(run.place(), 0u);
    EXPECT_NEAR(run.distance() - 50 * player.time, 85 - 50 * 0.35, 1);  // ahead by speed, less what it lags behind
}

TEST(HeliRun, ShowsTheLastPlaceWhenTheHelicopterGotAway) {
    heli::Run run = demo_run(true, {-1, 1000, 1000, 1000, 1000, 1000, 1000, 1000});
    Player player;
    run.update(player.tick());
    // The place is still first while the helicopter can be shot down; the 1000s count once the
    // player is out.
    EXPECT_EQ(run.place(), 0u);
    while (!run.player_out() && player.time < 120) run.update(player.tick());
    EXPECT_EQ(run.place(), 7u);
    EXPECT_EQ(run.outcome()->order[7], 0u);
}

TEST(HeliRun, IsShotDownInAnAirRevenge) {
    heli::Run run = demo_run(true, {-1, 1000, 1000, 1000, 1000, 1000, 1000, 1000});
    const Track track = square_loop();
    // The circle that missed every shot above keeps him alive long enough.
    Player player{.radius = 25};
    while (!run.session().destroyed && player.time < 300) run.update(player.tick());
    ASSERT_TRUE(run.session().destroyed);
    const float height = run.pose(track)->point({}).y;
    for (int i = 0; i < 60; ++i) run.update(player.tick());
    EXPECT_LT(run.pose(track)->point({}).y, height - 4);
    // With the 60 ticks before, the wreck has had 260 ticks, over four seconds, to disappear.
    for (int i = 0; i < 200; ++i) run.update(player.tick());
    EXPECT_FALSE(run.pose(track));
    EXPECT_EQ(run.outcome()->order[0], 0u);
}

}  // namespace
}  // namespace qv_sandbox
