/*
 * Tests the computer's drivers in layers: the lane that lane_from_lip makes of a route network,
 * then one Pilot on the toy ring, then races of the demo game. The ring and the block of streets
 * pass through the demo writer and parse_lip, so those lanes come from bytes as a level's would.
 * Stuck singles out the respawn logic by letting a pilot think without driving its car. Each test
 * builds its own lane or race, while the demo game's archives are shared.
 */
#include "qv-sandbox/ai.hpp"

#include <gmock/gmock.h>

#include <cmath>
#include <numbers>

#include "qv-sandbox/lane.hpp"
#include "qv-sandbox/testing/demo_race.hpp"
#include "qv-sandbox/testing/race_records.hpp"
#include "qv-sandbox/testing/toy_ring.hpp"

namespace qv_sandbox {
namespace {

using qv_ai::Index;
using testing::ElementsAre;
using testing::Field;
using testing::HasSubstr;

constexpr float exact = 1e-3f;

qv_level::track::Lip ring() {
    return qv_level::track::parse_lip(demo::route::network(toy::ring())).value();
}

// Takes positions and unit normals alike, as it measures the length of their difference; `link`
// merely labels a failure.
void expect_near(const V3& a, const V3& b, Index link) {
    EXPECT_NEAR(length(a - b), 0, exact) << "link " << link;
}

// What the network says of its links must agree with where its nodes lie.
TEST(Lane, IsTheRouteNetwork) {
    const auto lane = lane::lane_from_lip(ring()).value();
    // The ring has 2 * (30 + 25) nodes and, being closed, as many links as nodes.
    ASSERT_EQ(lane.links.size(), 110u);
    float distance = 0;
    for (Index i = 0; i < lane.links.size(); ++i) {
        const qv_ai::Link& link = lane.links[i];
        const qv_ai::Node &start = lane.start(i), &end = lane.end(i);
        EXPECT_EQ(lane.links[link.next.front()].start, link.end);
        EXPECT_EQ(lane.links[link.prev.front()].end, link.start);
        // The normals at both ends point into the link: the start's along the road, the end's back
        // against it.
        expect_near(link.start_normal, start.orientation.rotate({0, 0, 1}), i);
        expect_near(link.end_normal, -end.orientation.rotate({0, 0, 1}), i);
        const V3 left = end.edge(-0.5f) - start.edge(-0.5f), right = end.edge(0.5f) - start.edge(0.5f);
        // Up crossed with the edge's direction gives a level normal. On the first straight, where
        // both edges run along +z, the left one is (1, 0, 0) and the right one, negated, (-1, 0,
        // 0).
        expect_near(link.left_normal, direction_or(cross({0, 1, 0}, left), {}), i);
        expect_near(link.right_normal, -direction_or(cross({0, 1, 0}, right), {}), i);
        EXPECT_NEAR(link.left_length, length(left), exact);
        EXPECT_NEAR(link.right_length, length(right), exact);
        // The tolerance is wider than for single lengths, because rounding errors add up over the
        // links before this one.
        EXPECT_NEAR(link.start_distance, distance, 0.01f);
        distance += link.length;
        EXPECT_TRUE(lane.locate_point(qv_math::mix(start.position, end.position, 0.5f) + V3{0, 2, 0}));
    }
    EXPECT_NEAR(lane.sections[0].length, distance, 0.01f);
    EXPECT_EQ(lane.nodes[0].racing_fraction, 0.5f);
}

TEST(Lane, RefusesWhatWouldLeadDriversAstray) {
    struct Case {
        void (*damage)(qv_level::track::Lip&);
        const char* error;
    };
    // The first three cases name an index beyond the last valid one: nodes end at 109, sections at
    // 0, links at 109. The fourth sends link 50 back to link 21, so whoever follows the links from
    // there goes round in a loop and never reaches the end of the section.
    for (const auto& [damage, error] : std::initializer_list<Case>{
             {[](auto& network) { network.links[3].record[0] = 110; }, "link 3 names node 110 of 110"},
             {[](auto& network) { network.links[3].record[51] = 1; }, "link 3 names section 1 of 1"},
             {[](auto& network) { network.sections[0].last_link = 999; }, "section 0 names link 999 of 110"},
             {[](auto& network) { network.links[50].next = network.links[20].next; }, "section 0 never ends"},
         }) {
        auto network = ring();
        damage(network);
        EXPECT_EQ(lane::lane_from_lip(network).error(), error);
    }
}

TEST(Lane, FindsHolesBelowTheRacingLine) {
    qv_physics::World world;
    // Half extents of 5, 1 and 5 m put the top of the box at y 0, below z 0 to 10.
    world.add_body({.shape = qv_physics::Box{{5, 1, 5}}, .transform = {{}, {0, -1, 5}}});  // the first 10 m
    const auto gaps = lane::racing_line_gaps(world, {{{0, 0, 0.5f}, {0, 0, 18.5f}}, {{40, 0, 0}, {40, 0, 0}}});
    // The gaps found on the first line are 3 m apart; the place before them, z 9.5, still has the
    // box below it. The second line has no length, and its two ends are both reported.
    EXPECT_THAT(gaps, ElementsAre(Field(&V3::z, 12.5f), Field(&V3::z, 15.5f), Field(&V3::z, 18.5f), Field(&V3::x, 40),
                                  Field(&V3::x, 40)));
}

// A road forks into two of four links each, and there is ground below one of them.
TEST(Ai, ClosesBranchesWithoutGroundWhereThereIsAnotherWay) {
    qv_ai::Lane fork;
    for (Index section = 0; section < 3; ++section) {
        for (int i = 0; i < 4; ++i) {
            const auto node = static_cast<Index>(fork.nodes.size());
            fork.nodes.push_back({.position = {100 * static_cast<float>(section), 0, 10 * static_cast<float>(i)}});
            // A link that starts and ends at the same node covers a single place, 10 m from the
            // next.
            fork.links.push_back({.start = node, .end = node, .section = section});
        }
        fork.sections.push_back({});
    }
    fork.sections[0].next = {1, 2};
    fork.sections[1].prev = fork.sections[2].prev = {0};
    const auto close_with_ground_at = [&](std::initializer_list<float> places) {
        qv_physics::World world;
        // Each box reaches 50 m along z and so lies below all four nodes of its section, but only
        // 10 m along x, far from the neighbours 100 m away.
        for (const float x : places)
            world.add_body({.shape = qv_physics::Box{{10, 1, 50}}, .transform = {{}, {x, -1, 0}}});
        // A copy, because closing a branch sets its weight to 0 in the lane.
        qv_ai::Lane lane = fork;
        const auto closed = Ai::close_groundless_branches(lane, world);
        for (const Index i : closed) EXPECT_EQ(lane.sections[i].weight, 0);
        return closed;
    };
    // Section 1 lies at x 100 and section 2 at x 200. A branch is closed if the other one has
    // ground; when both lack it, both stay open, since the road would otherwise lead nowhere.
    EXPECT_THAT(close_with_ground_at({0, 100}), ElementsAre(2));
    EXPECT_THAT(close_with_ground_at({0, 100, 200}), ElementsAre());
    EXPECT_THAT(close_with_ground_at({0}), ElementsAre()) << "there is no other way";
}

TEST(Pilot, DrivesLapsInBothDirections) {
    for (const bool reverse : {false, true}) {
        const toy::Result result = toy::drive({.reverse = reverse});
        // The first lap begins at a standstill and takes about 3 s longer. A later one of about
        // 1100 m in 29.4 s means 37.5 m/s on average.
        EXPECT_THAT(result.laps, ElementsAre(testing::FloatNear(32.3f, 0.3f), testing::FloatNear(29.4f, 0.3f),
                                             testing::FloatNear(29.4f, 0.3f)));
        EXPECT_GT(result.bend_speeds.least, 65);
        EXPECT_LT(result.bend_speeds.most, 69);
        // The road is 16 m wide, so the car's middle stays within 4 m of the road's.
        EXPECT_GT(result.lateral.least, 0.25f);
        EXPECT_LT(result.lateral.most, 0.75f);
    }
}

TEST(Pilot, PassesAParkedCar) {
    for (const bool reverse : {false, true})
        EXPECT_GT(toy::drive({.reverse = reverse, .parked = true}).distance, 2.8f) << reverse;
}

// A pilot whose car stands at a place whatever he does.
struct Stuck {
    AiShared shared;
    Pilot pilot{0.8f};
    toy::Car car;

    Stuck() {
        shared.lane = lane::lane_from_lip(ring()).value();
        // Away from the middle of the road, so that an order to x -80 shows that the car is put
        // back to the middle.
        car.position = shared.lane.world({3, 0.8f, 0});
    }
    // Thinks `steps` times while the car stays put, then asks once for an order.
    std::optional<RespawnOrder> after(int steps) {
        for (; steps > 0; --steps) pilot.think(shared, car.motion(), {}, {}, 0);
        return pilot.unstick(shared, car.position);
    }
};

TEST(Pilot, AsksToBePutBackWhenItIsStuck) {
    Stuck stuck;
    EXPECT_FALSE(stuck.after(58));
    // This move starts the watch anew. Without that, the 58 steps before and the 58 after would
    // add up to far more than it takes.
    stuck.car.position.z += 2.1f;
    EXPECT_FALSE(stuck.after(58)) << "it has moved in between";
    // Now 63 steps have passed since the move, which is enough where 58 were not.
    const auto order = stuck.after(5);
    ASSERT_TRUE(order);
    // The order is for 15 m further along the road, half a metre above it and facing the way of
    // the race.
    expect_near(order->position, {-80, 0.5f, stuck.car.position.z + 15}, 0);
    expect_near(order->orientation.rotate({0, 0, 1}), {0, 0, 1}, 0);
    EXPECT_FALSE(stuck.after(1)) << "it starts to watch anew";
}

TEST(Pilot, AsksToBePutBackWhenItsCarIsNowhere) {
    Stuck lost;
    // One step at a valid place gives the pilot something to remember; the order must start from
    // there, not from the NaN position.
    lost.after(1);
    const float z = lost.car.position.z;
    lost.car.position = {std::nanf(""), std::nanf(""), std::nanf("")};
    const auto order = lost.after(62);
    ASSERT_TRUE(order);
    expect_near(order->position, {-80, 0.5f, z + 15}, 0);
}

TEST(Pilot, PutsACarBackOnTheRoadFromAYardBesideIt) {
    // Four streets of 100 m around a block, with corners of 20 m radius.
    std::vector<demo::RoadNode> streets;
    for (int i = 0; i < 12; ++i) {
        // The heading grows by 45 degrees within a corner's three nodes but not from one corner to
        // the next: 0, 45, 90, then 90, 135, 180. The equal headings make the street between two
        // corners straight.
        const float heading = std::numbers::pi_v<float> / 4 * static_cast<float>(i - i / 3);
        const float x = i / 3 == 1 || i / 3 == 2 ? 50 : -50, z = i < 6 ? 50 : -50;
        streets.push_back(
            {.position = {x - 20 * std::cos(heading), 0, z + 20 * std::sin(heading)}, .heading = heading, .width = 12});
    }
    // Each yard is inside the block, 18 m from the middle of the nearest street, whose edge is 6 m
    // from its middle.
    for (const V3& yard : {V3{-52, 0, -44}, V3{52, 0, -48}, V3{40, 0, -52}}) {
        Stuck thrown;
        thrown.shared.lane = lane::lane_from_lip(*qv_level::track::parse_lip(demo::route::network(streets))).value();
        // The pilot first sees its car in the middle of a street, and then finds it in the yard.
        thrown.car.position = {-70, 0, 0};
        thrown.after(1);
        thrown.car.position = yard;
        const auto order = thrown.after(100);
        ASSERT_TRUE(order);
        EXPECT_TRUE(thrown.shared.lane.locate_point(order->position)) << order->position.x << ", " << order->position.z;
    }
}

TEST(Pilot, AsksToBePutBackWhenItHasFallenOffTheRoad) {
    // A fall is noticed after a single step, without the wait of a stuck car; the limit is between
    // 24 and 26 m.
    for (const auto& [depth, is_put_back] : {std::pair{24.0f, false}, {26.0f, true}}) {
        Stuck falling;
        falling.after(1);
        falling.car.position.y = -depth;
        const auto order = falling.after(1);
        ASSERT_EQ(order.has_value(), is_put_back) << depth;
        if (!order) continue;
        EXPECT_NEAR(order->position.y, 0.5f, exact);
    }
}

Options race_against(std::uint64_t opponents, std::uint64_t slot = 1) {
    Options options = {.slot = slot, .laps = 1, .race_logic = true};
    options.ai = AiOptions{.count = opponents};
    return options;
}

TEST(Ai, StartsFromThePlacesThatThePlayerLeaves) {
    const auto slots_of = [](const Options& options) {
        const Sim sim = demo_sim(options);
        std::vector<std::uint64_t> slots;
        for (const AiCar& car : sim.ai->cars) slots.push_back(car.slot);
        return slots;
    };
    // The option counts places from 1, the cars' slots count from 0: a player in place 2 leaves
    // slot 1 out. Place 0 is treated like place 1.
    EXPECT_THAT(slots_of(race_against(3, 2)), ElementsAre(0, 2, 3));
    EXPECT_THAT(slots_of(race_against(2, 0)), ElementsAre(1, 2));
    // There are eight places, so of 99 opponents seven remain.
    EXPECT_THAT(slots_of(race_against(99, 8)), ElementsAre(0, 1, 2, 3, 4, 5, 6));

    Options options = race_against(1);
    options.ai->difficulty = 5;
    EXPECT_EQ(Sim::create(demo_game().archives, options).error(), "difficulty file out of range");
}

TEST(Ai, PassesAPlayerWhoDoesNotStart) {
    for (const std::uint64_t slot : {1, 4}) {
        Options options = race_against(7, slot);
        // With no autopilot and no input the player's car stands, so a larger move would mean that
        // an opponent has pushed it.
        options.ai->autopilot = false;
        Sim sim = demo_sim(options);
        const V3 start = sim.car.origin(sim.level.world);
        while (sim.ticks() < 60 * 12) sim.tick({});
        EXPECT_LT(length(sim.car.origin(sim.level.world) - start), 0.5f) << "from place " << slot;
    }
}

TEST(Ai, KeepsToTheRoadOfTheDemoLevel) {
    Sim sim = demo_sim(race_against(7));
    const auto line = lane::open_racing_line(sim.ai->shared.lane);
    EXPECT_THAT(lane::racing_line_gaps(sim.level.world, line), ElementsAre());
    const auto left_of_island = static_cast<Index>(sim.ai->shared.lane.sections.size() - 1);
    std::uint64_t ticks = 0, beside_road = 0, on_the_left = 0;
    // A car that has not finished its lap after 7200 ticks has no lap time and fails the first
    // check.
    for (const RaceRecord& record : run_race(sim, 60 * 120)) {
        EXPECT_EQ(record.lap_ticks.size(), 1u);
        EXPECT_EQ(record.put_back, 0u);
        ticks += record.ticks;
        beside_road += record.beside_road;
        on_the_left += record.sections.contains(left_of_island);
    }
    // Counts cars, as each adds 0 or 1: some of the eight must have taken the left way, but not
    // all.
    EXPECT_GT(on_the_left, 0u);
    EXPECT_LT(on_the_left, 8u) << "some pass the island on the right";
    // Less than one tick in a hundred, summed over all cars, so a short slip by one of them is
    // allowed.
    EXPECT_LT(beside_road * 100, ticks);

    const auto standings = sim.ai->standings(*sim.track, {.finish = 1});
    EXPECT_EQ(standings.size(), 8u);
    EXPECT_EQ(standings[0].racer, 0u);
    EXPECT_TRUE(std::ranges::is_sorted(standings, {}, &Standing::finish));
}

}  // namespace
}  // namespace qv_sandbox
