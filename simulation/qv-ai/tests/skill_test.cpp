/*
 * Checks how a driver's skill follows the race, along with the event queue, the choice of actions
 * and the kinds of player that may trigger power plays. A DriverScript compares the gap to the
 * player with a target that moves from an initial to a final gap, and raises or lowers a base
 * skill. The neighbour rules then work on a given skill from places and distance alone. The tests
 * start from one shared race state and change copies of it, so they don't affect each other.
 */
#include "qv-ai/skill.hpp"

#include <gtest/gtest.h>

#include "qv-ai/actions.hpp"
#include "qv-ai/player.hpp"
#include "qv-ai/queue.hpp"
#include "qv-base/fatal.hpp"

using namespace qv_ai;

namespace {

// Second of eight in the second lap, 100 m ahead of the player.
const RaceProgress second_lap = {.own_place = 2,
                                 .player_place = 4,
                                 .own_distance = 1100,
                                 .player_distance = 1000,
                                 .laps_done = 1,
                                 .lap_fraction = 0.1f,
                                 .lap_count = 3,
                                 .lap_length = 1000,
                                 .race_time = 30};
const DriverScript keeps_behind = {.initial_gap = 50, .final_gap = -50, .base_skill = 0.8f};
const SkillSettings usual;

TEST(DriverScript, SlowsDownAheadOfItsGap) {
    DriverScript script = keeps_behind;
    const auto result = script.tick(second_lap, usual);
    // The gap of 100 m is larger than the target, so the skill falls below its base of 0.8.
    EXPECT_NEAR(result.skill, 0.70086f, 1e-5f);
    EXPECT_EQ(result.gap, 100);
    // 1.1 of 3 laps are 0.3667 of the race. The script ends at 0.9 of it, so 0.3667 / 0.9 = 0.4074
    // of the way from 50 to -50 is done: 50 - 40.74 = 9.26.
    EXPECT_NEAR(result.target_gap, 9.2593f, 1e-4f);
}

TEST(DriverScript, RisesLessTowardsTheFinish) {
    // Far enough behind its gap to rise all the way: by 0.2 at the end of the script.
    for (const auto& [to_finish, skill] : {std::pair{900.0f, 0.7f}, {550.0f, 0.6f}, {250.0f, 0.5f}}) {
        RaceProgress race = second_lap;
        race.laps_done = 2;
        race.lap_fraction = 0.9f;
        // Three laps of 1000 m put the finish at 3000. The lap fraction stays the same in the
        // three cases, so the differences in skill come from this distance.
        race.own_distance = 3000 - to_finish;
        race.player_distance = race.own_distance + 240;
        DriverScript script = {.base_skill = 0.5f};
        EXPECT_NEAR(script.tick(race, usual).skill, skill, 1e-5f) << to_finish;

        // Without a number of laps there is no finish to measure from, and the skill stays at its
        // base.
        race.lap_count = -1;
        EXPECT_NEAR(script.tick(race, usual).skill, 0.5f, 1e-5f) << "only the rules end the race";
    }
}

TEST(DriverScript, MayEndWhereItBegins) {
    RaceProgress start = second_lap;
    start.laps_done = 0;
    start.lap_fraction = 0;
    DriverScript script = keeps_behind;
    SkillSettings at_once;
    // At the start both the progress and the script's end are 0, where a plain division would be 0
    // / 0. The target must then be the initial gap, and the final one as soon as there is
    // progress.
    at_once.difficulty.script_end = 0;
    EXPECT_EQ(script.tick(start, at_once).target_gap, 50);
    EXPECT_EQ(script.tick(second_lap, at_once).target_gap, -50);
}

TEST(DriverScript, KnowsWhenNotToFollowTheRace) {
    DriverScript script = keeps_behind;
    EXPECT_EQ(script.tick({}, usual).skill, 1);
    RaceProgress start = second_lap;
    // Early in the race the skill is 1 whatever the gap; 9.9 s still counts as early, the 30 s of
    // the shared state don't.
    start.race_time = 9.9f;
    EXPECT_EQ(script.tick(start, usual).skill, 1);
    // In this mode the fixed skill holds even without a race, where the other mode gives 1.
    script.mode = 1;
    script.fixed_skill = 0.4f;
    EXPECT_EQ(script.tick({}, usual).skill, 0.4f);
}

TEST(Skill, FollowsTheDistanceToThePlayer) {
    struct Case {
        int own_place, player_place;
        float ahead, skill;
    };
    for (const Case& c : std::initializer_list<Case>{
             {3, 2, -200, 0.5f},  // next behind
             {3, 2, -300, 0.75f},
             {3, 2, -350, 1},
             {1, 2, 300, 0.25f},  // next ahead
             {1, 2, 400, 0},
             {1, 4, 400, 0.5f},  // any ahead
             {1, 4, 600, 0.25f},
             {1, 4, 700, 0},
             {6, 4, -600, 0.75f},  // any behind
             {6, 4, -700, 1},
         }) {
        // The player's distance is left at 0, so the own distance is the gap. Drivers behind rise
        // towards 1 and drivers ahead fall towards 0: at -300 m the next one behind is halfway
        // from 0.5 to 1. Those farther off in place need larger gaps, so 400 m changes nothing for
        // the first when the player is fourth.
        const RaceProgress race = {.own_place = c.own_place, .player_place = c.player_place, .own_distance = c.ahead};
        EXPECT_NEAR(skill::neighbour_rules(0.5f, race, {}), c.skill, 1e-5f) << c.own_place << " " << c.ahead;
        DifficultySetting off;
        off.fail_safe = false;
        EXPECT_EQ(skill::neighbour_rules(0.5f, race, off), 0.5f);
    }
}

TEST(EventQueue, KeepsTheFirst512) {
    EventQueue queue;
    const EventQueue::Event first[] = {{1, 4}, {2, 3}, {3, 4}}, second[] = {{4, 4}};
    queue.collect_type4(first, second);
    // Events of type 4 are kept, the second number of each pair. The first list is taken from its
    // end, hence 3 before 1, and the second list follows.
    EXPECT_EQ(std::vector(queue.events().begin(), queue.events().end()), (std::vector<std::uint32_t>{3, 1, 4}));
    while (queue.events().size() < 512) ASSERT_TRUE(queue.push(0));
    EXPECT_FALSE(queue.overflow());
    // Filling the queue to the brim is no overflow yet. The first push that is refused sets the
    // mark and leaves the contents alone.
    EXPECT_FALSE(queue.push(0));
    EXPECT_TRUE(queue.overflow());
    EXPECT_EQ(queue.events().size(), 512u);
}

TEST(Actions, TakeTheFirstOfTheBest) {
    EXPECT_EQ(actions::select(std::vector<float>{-2, 0.5f, 0.5f, 0.1f}), 1u);
    // With nothing but negative scores there is no choice, just as with an empty list.
    EXPECT_EQ(actions::select(std::vector<float>{-1, -3}), std::nullopt);
    EXPECT_EQ(actions::select({}), std::nullopt);
}

TEST(Player, OfTwoKindsMayTriggerPowerPlays) {
    const bool expected[] = {true, false, false, true, false};
    for (std::size_t kind = 0; kind < 5; ++kind) EXPECT_EQ(player::has_powerplay(kind), expected[kind]);
}

}  // namespace
