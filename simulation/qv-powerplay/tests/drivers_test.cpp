/*
 * Checks how power is earned, how computer drivers choose to fire a power play, how a car's way
 * down the road is forecast, and how plays go off by themselves in front of the player. The inputs
 * are small and made by hand, and the expected numbers follow from 60 ticks a second. Bars,
 * AiLogic and Starter remember what happened in earlier calls, so within a test the order of the
 * calls is part of what is checked. The forecast and self-firing tests drive on the same kind of
 * road, made by straight_road; the AiLogic tests vary one ready-made driver and candidate.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "qv-powerplay/ai.hpp"
#include "qv-powerplay/bar.hpp"
#include "qv-powerplay/estimate.hpp"
#include "qv-powerplay/selffire.hpp"
#include "test_level.hpp"
#include "writers/params.hpp"

namespace qv_powerplay {
namespace {

using testing::ElementsAre;

// ---- The power bar

float earn(Bar& bar, const BarInput& input, int ticks, const Scoring& scoring = {}) {
    // The bar keeps its state between calls, so several calls with the same bar make up one
    // continuous drive.
    float earned = 0;
    for (int tick = 0; tick < ticks; ++tick) earned += bar.step(scoring, input);
    return earned;
}

TEST(Bar, PaysLongDriftsBetter) {
    // A tick covers one metre here, so 100 ticks of metre are a drift of 100 m.
    const BarInput metre = {.speed = 60, .drift_angle = 10, .moved = 1}, straight = {.speed = 60, .moved = 1};
    Bar one, two;
    EXPECT_NEAR(earn(one, metre, 100), 14.571f, 1e-2f);
    EXPECT_NEAR(earn(two, metre, 50) + earn(two, straight, 1) + earn(two, metre, 50), 11.06f, 1e-2f);
}

TEST(Bar, PaysJumps) {
    Bar bar;
    // The car is also at a drift angle and moving, but the second in the air pays exactly 25; a
    // drift paid on top would show in the sum.
    EXPECT_NEAR(earn(bar, {.speed = 60, .drift_angle = 10, .moved = 1, .airborne = true}, 60), 25, 1e-3f);
    // A car at 40 is below speed_min and gets nothing. At 75, halfway between the two speeds, a
    // second pays 17.5.
    const Scoring scoring = {.jump = {.speed_min = 50, .speed_max = 100}};
    EXPECT_NEAR(earn(bar, {.speed = 40, .airborne = true}, 60, scoring), 0, 1e-3f);
    EXPECT_NEAR(earn(bar, {.speed = 75, .airborne = true}, 60, scoring), 17.5f, 1e-3f);
}

TEST(Bar, PaysTheSlipstreamAfterAWhile) {
    const BarInput far = {.draft = 30, .speed = 100}, out = {.speed = 100}, slow = {.draft = 30, .speed = 50};
    Bar bar;
    // 175 ticks are just under 3 s, and that wait must pay exactly nothing.
    EXPECT_EQ(earn(bar, far, 175), 0);
    EXPECT_EQ(earn(bar, out, 8), 0);  // too short to lose it
    // The wait goes on from where it was before the 8 ticks outside. Had it begun anew, these 65
    // ticks would pay nothing either.
    EXPECT_NEAR(earn(bar, far, 65), 20, 1);
    // Being too slow counts like leaving the slipstream. 20 ticks are 0.33 s, longer than the
    // debounce time of 0.2 s, so the next 170 ticks are spent waiting again.
    EXPECT_EQ(earn(bar, slow, 20), 0);
    EXPECT_EQ(earn(bar, far, 170), 0);

    // Equal distances leave no range to interpolate over, where a plain division would be by zero.
    // With time_min at 0 there is no wait, so the whole second is paid.
    const Scoring same_distances = {.draft = {.distance_min = 5, .distance_max = 5, .time_min = 0}};
    EXPECT_NEAR(earn(bar, far, 60, same_distances), 5, 1e-3f);
}

TEST(Scoring, IsReadFromTheRaceSetup) {
    // Drafting has no 'Power enabled' and stays enabled, while the number 1 for Drifting counts as
    // off. A missing key and a value of the wrong type are thus different cases for a switch.
    const Scoring scoring = Scoring::from_params(
        "!directory: /RaceSetup/\n"
        "/RaceSetup/Scoring/Drifting:\n\t'Power enabled' = 1;\n\t'Drifting Power Per Meter' = 2;\n"
        "/RaceSetup/Scoring/Jumping:\n\t'Power enabled' = false;\n\t'Power per second (max)' = 30.5;\n"
        "/RaceSetup/Scoring/Drafting:\n\t'Debounce Time' = true;\n");
    EXPECT_TRUE(scoring.enabled);
    EXPECT_FALSE(scoring.drift.enabled);  // 1 is no yes
    EXPECT_EQ(scoring.drift.per_metre, 2);
    EXPECT_FALSE(scoring.jump.enabled);
    EXPECT_EQ(scoring.jump.rate_max, 30.5f);
    EXPECT_TRUE(scoring.draft.enabled);
    EXPECT_EQ(scoring.draft.debounce, 0.2f);  // true is no number
}

// ---- When computer's drivers decide

constexpr auto nobody_else = [](std::size_t) { return false; };

// Reaches car 0, which is the player that driver() names, so firing it makes sense unless a test
// changes reach.
Candidate candidate(std::size_t id, PlayFlags flags = {.ai_can_trigger = true}) {
    return {.name = "Tower", .id = id, .flags = flags, .reach = {0}};
}

// A skilled driver halfway through the race and 50 m from the player, so nothing but the chance
// holds him back. The key tells drivers apart in what AiLogic remembers about them.
AiDriverView driver(std::uint64_t key = 1) {
    return {.player = 0, .driver = key, .player_place = 1, .skill = 1, .progress = 0.5f, .player_distance = 50};
}

// The next test relies on the first number lying just under 0.24 and the second just over it.
// Another seed or generator breaks both tests.
TEST(AiLogic, DrawsTheSameNumbersInEveryRace) {
    qv_math::Random random = AiLogic({}, {}).random;
    EXPECT_NEAR(random.next(), 0.238411f, 1e-6f);
    EXPECT_NEAR(random.next(), 0.247085f, 1e-6f);
    EXPECT_NEAR(random.next(), 0.994530f, 1e-6f);
}

TEST(AiLogic, TriesItsLuckOnceInAWhile) {
    // At skill 1 the upper chance counts: 0.238411 is below 0.24 and fires, 0.247085 is not and
    // does not.
    AiLogic ai({}, {.ordinary = {0, 0.24f}});
    // The first number is below the chance: it fires at once, as nobody else could.
    EXPECT_EQ(ai.act(driver(), std::array{candidate(7)}, nobody_else), 7u);
    // The wish stays on record until took() reports that it was carried out.
    EXPECT_EQ(ai.wanted(1), 7u);
    ai.took(1);
    EXPECT_EQ(ai.wanted(1), std::nullopt);

    // All others wait after that (2 s for skilled drivers), and this one remembers his roll for longer.
    const auto ticks_until_roll = [&](const AiDriverView& view) {
        // A roll leaves an event, so with an empty list the first event marks the tick of the next
        // roll. The limit of 2000 ticks is above the longest wait expected, and ends the loop if
        // no roll comes.
        ai.events.clear();
        int ticks = 0;
        for (; ai.events.empty() && ticks < 2000; ++ticks) {
            ai.cool_down(view.dt);
            ai.act(view, std::array{candidate(7)}, nobody_else);
        }
        return ticks;
    };
    // 2 s at 60 ticks a second.
    EXPECT_NEAR(ticks_until_roll(driver(2)), 120, 1);
    EXPECT_NEAR(ticks_until_roll(driver(1)), 1200 - 0, 2);
}

TEST(AiLogic, TellsWhyItDoesNothing) {
    using enum AiEvent::Reason;
    // The limits belong to a scripted entry. A distance of 101 is past the 100 allowed, and a bar
    // of exactly 50 is already too full. The same far driver without the entry is free to roll.
    ChanceEntry shy = {.max_player_distance = 100, .max_player_bar = 50, .scripted = true};
    Candidate unreached = candidate(1), route = candidate(1, {.ai_can_trigger = true, .route_changing = true});
    // The player is car 0, so a reach of 5 alone misses him.
    unreached.reach = {5};
    AiDriverView early = driver(), far = driver(), rich = driver();
    early.progress = -0.1f;
    far.player_distance = 101;
    rich.player_bar = 50;
    const std::tuple<AiDriverView, Candidate, bool, std::optional<AiEvent::Reason>> cases[] = {
        {driver(), candidate(1, {}), false, NotForAi}, {early, candidate(1), false, OutsideWindow},
        {far, candidate(1), true, Scripted},           {rich, candidate(1), true, Scripted},
        {far, candidate(1), false, std::nullopt},      {driver(), unreached, false, PlayerNotReached},
        {driver(), route, false, std::nullopt},
    };
    for (const auto& [view, possible, is_scripted, reason] : cases) {
        // Chances and logic are made anew for every case, so that no wait and no reason already
        // told carries over. The entry's key is in small letters although the candidate is called
        // "Tower".
        Chances chances;
        if (is_scripted) chances.entries["tower"] = shy;
        AiLogic ai({}, chances);
        ai.explain = true;
        for (int tick = 0; tick < 2; ++tick) ai.act(view, std::array{possible}, nobody_else);
        // An event that holds no Reason, such as a roll, gives a null pointer here and stands for
        // std::nullopt in the table.
        const auto* told = std::get_if<AiEvent::Reason>(&ai.events.at(0).what);
        EXPECT_EQ(told ? std::optional(*told) : std::nullopt, reason);
        if (reason) {
            EXPECT_EQ(ai.events.size(), 1u);  // told once
        }
    }
}

TEST(AiLogic, WaitsWhereThePlayerCouldFire) {
    AiDriverView slow = driver();
    slow.skill = 0;
    qv_ai::DifficultySetting difficulty;
    difficulty.powerplays_from_skill_0 = 0;
    // A chance of 1 at both ends makes every roll succeed, so the measured time is nothing but the
    // wait.
    AiLogic ai(difficulty, {.ordinary = {1, 1}});
    // Starts at 1 because the call that fires ends the loop without being counted. The wait runs
    // inside act(), as cool_down() is not called here.
    int ticks = 1;
    while (!ai.act(slow, std::array{candidate(7)}, [](std::size_t id) { return id == 7; })) ++ticks;
    EXPECT_NEAR(ticks, 2.5f * 60, 2);
}

TEST(Chances, AreReadByName) {
    const Chances chances = Chances::parse(
        "!directory: /RaceSetupOverlay/\n"
        "/RaceSetupOverlay/AI/PowerplayChances:\n\t'Default Max Skill Chances for Shortcuts' = 0.5;\n"
        "/RaceSetupOverlay/AI/PowerplayChances/PP1_Tower:\n\t'Max Skill Chances' = 0.9;\n"
        "\t'Use scripted behaviour' = true;\n"
        "/RaceSetupOverlay/AI/PowerplayChances/PP2_Crane:\n\t'Use scripted behaviour' = 1;\n");
    // Names match whatever their case. The entry gives no min chance, which reads as -1.
    EXPECT_EQ(chances.pair("pp1_TOWER", {}).min, -1);
    EXPECT_EQ(chances.pair("pp1_TOWER", {}).max, 0.9f);
    EXPECT_TRUE(chances.entry("PP1_Tower")->scripted);
    EXPECT_FALSE(chances.entry("PP2_Crane")->scripted);
    // PP2_Crane has an entry but no chances in it, so its flags choose the default: 0.5 from the
    // text for a shortcut. If it changes the route as well, that flag wins and gives 0.1.
    EXPECT_EQ(chances.pair("PP2_Crane", {.open_shortcut = true}).max, 0.5f);
    EXPECT_EQ(chances.pair("PP2_Crane", {.route_changing = true, .open_shortcut = true}).max, 0.1f);
    EXPECT_EQ(chances.pair("unknown", {.repeatable = true}).max, 0.3f);
}

// ---- Where cars will be

// A straight road along z in links of 20 m, 10 m wide. Its left edge is at x = -5.
qv_ai::Lane straight_road(std::uint32_t links) {
    // Needs at least one link. There is one node more than links, the first link has no prev and
    // the last no next, and all four normals point into the link.
    qv_ai::Lane lane;
    for (std::uint32_t i = 0; i <= links; ++i)
        lane.nodes.push_back({.position = {0, 0, 20 * static_cast<float>(i)}, .width = 10});
    for (std::uint32_t i = 0; i < links; ++i) {
        qv_ai::Link& link = lane.links.emplace_back();
        if (i > 0) link.prev = {i - 1};
        if (i + 1 < links) link.next = {i + 1};
        link.start = i;
        link.end = i + 1;
        link.box = {{-5, -1, lane.nodes[i].position.z}, {5, 1, lane.nodes[i + 1].position.z}};
        link.start_normal = {0, 0, 1};
        link.end_normal = {0, 0, -1};
        link.left_normal = {1, 0, 0};
        link.right_normal = {-1, 0, 0};
        link.left_length = link.right_length = link.length = 20;
        link.start_distance = 20 * static_cast<float>(i);
    }
    lane.sections.push_back({.first = 0, .last = links - 1, .length = 20 * static_cast<float>(links)});
    return lane;
}

TEST(Estimate, CarsDriveOnAlongTheRoad) {
    const qv_ai::Lane lane = straight_road(10);
    const auto drive = [&](float seconds, float speed, float target) {
        // 0.25 is the place across the road, counted from the left edge: -5 + 0.25 * 10 = -2.5.
        return estimate::advance(lane, {{-2.5f, 0, 0}, 0}, 0.25f, seconds, speed, target);
    };
    EXPECT_NEAR(drive(3, 20, 20).position.z, 60, 1e-3f);
    EXPECT_NEAR(drive(3, 20, 20).position.x, -2.5f, 1e-3f);
    // Gaining 10 m/s in the first second covers 15 m, and 4.25 s at 20 m/s add 85 m, 100 m in all.
    EXPECT_NEAR(drive(5.25f, 10, 20).position.z, 100, 1e-2f);
    EXPECT_EQ(drive(0, 20, 20).link, 0u);
    EXPECT_EQ(drive(3, 0, 0).position.z, 0);
    // At the end of the road the result is the middle of its last edge, not the car's own place
    // across it.
    EXPECT_EQ(drive(99, 20, 20).position, (V3{0, 0, 200}));  // the road ends there
}

TEST(Estimate, FindsWhoIsInAZoneInTime) {
    const qv_ai::Lane lane = straight_road(10);
    const auto zone = [](float z, float from, float to) {
        // The zone spans 5 m to both sides of z, so the one at 40 reaches from 35 m to 45 m.
        return DangerZone{.from = from, .to = to, .transform = {.t = {0, 0, z}}, .half_extents = {5, 5, 5}};
    };
    const CarOnLane car = {.position = {0, 0, 0}, .speed = 20, .target_speed = 20};
    const auto reach = [&](std::vector<DangerZone> zones) { return estimate::estimate(lane, car, zones); };
    // From 20 m to 60 m it passes the zone's end at 45 m after 25 m of 40: 1.25 s.
    ASSERT_TRUE(reach({zone(40, 1, 3)}));
    // The time counts from the start of the danger, not from now.
    EXPECT_NEAR(reach({zone(40, 1, 3)})->time, 1.25f, 1e-3f);
    EXPECT_EQ(reach({zone(40, 1, 3)})->share, 1);
    EXPECT_FALSE(reach({zone(40, 2.5f, 3)}));  // it has passed by then
    // After 3 s the car is at 60 m, short of the zone's near side at 95 m.
    EXPECT_FALSE(reach({zone(100, 1, 3)}));
    EXPECT_EQ(reach({zone(40, 1, 2)})->time, 0);  // still in it when the danger is over
    // With two zones each begins half a second earlier; the longer stay wins.
    const auto longest = reach({zone(30, 1, 2), zone(40, 1, 3)});
    EXPECT_EQ(longest->zone, 1u);
    EXPECT_NEAR(longest->time, 1.75f, 1e-3f);
}

TEST(Estimate, SweepsASphere) {
    const V3 way = {10, 0, 0};
    const auto through = estimate::sweep_sphere({-5, 0, 0}, way, {}, 2);
    ASSERT_TRUE(through);
    // Shares of the way: the sphere's surface is met at x = -2, after 3 of 10 m, and left at x =
    // 2, after 7.
    EXPECT_NEAR(through->entry, 0.3f, 1e-4f);
    EXPECT_NEAR(*through->exit, 0.7f, 1e-4f);
    // A start inside the sphere gives a negative entry, the share by which the surface lies
    // behind.
    EXPECT_NEAR(estimate::sweep_sphere({1, 0, 0}, way, {}, 2)->entry, -0.3f, 1e-4f);
    // These miss in three ways: passing 3 m beside a radius of 2, moving away from it, and
    // stopping at x = -5 before reaching it.
    EXPECT_FALSE(estimate::sweep_sphere({-5, 3, 0}, way, {}, 2));
    EXPECT_FALSE(estimate::sweep_sphere({3, 0, 0}, way, {}, 2));
    EXPECT_FALSE(estimate::sweep_sphere({-15, 0, 0}, way, {}, 2));
}

// A power play whose danger lies 150 m down the road, 1 to 2 s after it starts.
TEST(SelfFire, GoesOffJustInFrontOfThePlayer) {
    const demo::powerplay::Effect danger = {
        .name = "danger",
        .type = 13,
        .start = 1,
        .end = 2,
        .more = {demo::powerplay::matrix("Transform", {}),
                 demo::XmlElement("HalfExtents", {{"X", "5"}, {"Y", "5"}, {"Z", "5"}})}};
    const auto library = TestLevel{.plays = {{.id = "Tower", .position = {0, 0, 150}, .timelines = {"plays/a"}}},
                                   .triggers = {{.id = "t", .powerplay = "Tower"}},
                                   .timelines = {{.id = "a", .effects = {danger}}}}
                             .library();
    const qv_ai::Lane lane = straight_road(20);
    Starter starter;
    // One start for each of the 20 links; together with the total of 400 m these must agree with
    // the lane.
    for (int link = 0; link < 20; ++link) starter.route.starts.push_back(20 * static_cast<float>(link));
    starter.route.total = 400;
    // "TOWER" finds the play "Tower" whatever the case, and a name without a play is dropped.
    const selffire::Request requests[] = {{.name = "TOWER", .repeat = true}, {.name = "unknown"}};
    starter.entries = selffire::build(*library, lane, starter.route, requests);
    ASSERT_EQ(starter.entries.size(), 1u);
    EXPECT_NEAR(starter.entries[0].zones.at(0).at, 150, 1e-3f);

    selffire::Again state = selffire::Again::NotYet;
    // Puts the player at z with 40 m/s and counts what goes off. It reads state by reference, so a
    // change of state takes effect at the next call, and the starter remembers what has gone off.
    const auto goes_off_at = [&](float z, float bar) {
        const SelfFireCar player = {{*lane.locate_point({0, 0, z}), {0, 0, z}, 40, 40}, bar, z};
        return selffire::step(starter, lane, player, [&](std::size_t) { return state; }).size();
    };
    starter.bar_max = 50;
    EXPECT_EQ(goes_off_at(40, 20), 0u);   // too far away
    EXPECT_EQ(goes_off_at(80, 20), 0u);   // 54 m in 1.35 s: not there in time
    EXPECT_EQ(goes_off_at(110, 60), 0u);  // the bar is too full
    EXPECT_EQ(goes_off_at(110, 20), 1u);
    EXPECT_EQ(goes_off_at(110, 20), 0u);
    state = selffire::Again::Now;
    // A repeat does not ask for the player to be near: 10 m is farther off than the 40 m refused
    // above.
    EXPECT_EQ(goes_off_at(10, 20), 1u);
    state = selffire::Again::Never;
    // Called for its effect alone: Never strikes the entry off for good, so Now brings nothing
    // back afterwards.
    goes_off_at(10, 20);
    state = selffire::Again::Now;
    EXPECT_EQ(goes_off_at(110, 20), 0u);
}

}  // namespace
}  // namespace qv_powerplay
