/*
 * Drives the planner over small roads and checks the sections it puts on its route and the link it
 * believes the car is on. A test places the planner with init() from a point in the world, or with
 * jump() from a place on the lane, and then calls update() once per step with the car's state. The
 * planner carries its position, its route and any pending wish to replan from step to step, so the
 * number and order of updates matter. The random source is passed in, and choices between branches
 * depend on how many draws were taken before.
 */
#include "qv-ai/planner.hpp"

#include <gmock/gmock.h>

#include "roads.hpp"

using namespace qv_ai;
using testing::ElementsAre;

namespace {

std::vector<Index> route_of(const Planner& planner) {
    return {planner.route().begin(), planner.route().end()};
}

// A section of 30 m along z that branches into two copies of the next 200 m.
Lane branch() {
    // The sections get one link each, so links and sections share their numbers, and section 2
    // owns nodes 4 and 5. The two copies lie in the same place, which leaves weights, flags and
    // draws to decide between them.
    Lane lane;
    const auto stretch = [&](float from, float to) {
        roads::add_section(lane, {roads::node({0, 0, from}, 0, 12, 0.5f), roads::node({0, 0, to}, 0, 12, 0.5f)});
    };
    stretch(0, 30);
    stretch(30, 230);
    stretch(30, 230);
    lane.sections[0].next = {1, 2};
    return lane;
}

PlannerCar car_at(V3 position, V3 velocity = {0, 0, 20}) {
    return {.position = position, .velocity = velocity, .forward = {0, 0, 1}, .skill = 1};
}

TEST(Planner, ChoosesAmongEqualBranchesByItsDraws) {
    struct Case {
        const char* name;
        void (*change)(Lane&);
        Index choice;
    };
    for (const Case& c : std::initializer_list<Case>{
             {"0.23841 against 0.24708", [](Lane&) {}, 2},
             {"a bonus of 0.75, which takes a draw of its own",
              [](Lane& lane) {
                  lane.sections[1].flags = 1;
                  lane.sections[1].chance_low = lane.sections[1].chance_high = 1;
              },
              1},
             {"the other one is closed", [](Lane& lane) { lane.sections[2].weight = 0; }, 1},
             {"forced", [](Lane& lane) { lane.sections[1].flags = 0x10000; }, 1},
             {"barred", [](Lane& lane) { lane.sections[2].flags = 0x1000000; }, 1},
             {"both closed", [](Lane& lane) { lane.sections[1].weight = lane.sections[2].weight = 0; }, 1},
         }) {
        // Lane, planner and random source are made anew for each case. A change to the lane can't
        // leak into the next case, and the draws start from the same state. Without a change
        // section 2 wins, so a result of 1 shows that the change had its effect.
        Lane lane = branch();
        c.change(lane);
        Planner planner;
        Random random;
        planner.jump(lane, {0, 0.5f, 0}, random);
        EXPECT_THAT(route_of(planner), ElementsAre(0, c.choice)) << c.name;
    }
}

TEST(Planner, FollowsACarAndKeepsItsRouteLongEnough) {
    const Lane ring = roads::ring();
    Planner planner;
    Random random;
    planner.init(ring, {-80, 0, -145}, random);
    EXPECT_THAT(route_of(planner), ElementsAre(0));

    const float lap = ring.sections[0].length;
    // Half of the first 10 m link, which is the 5 m that the count of driven metres starts from
    // and the point given to init() above.
    LanePos position = {0, 0.5f, 0.5f};
    for (float driven = 5; driven < lap + 20; driven += 1) {
        const V3 point = ring.world(position);
        // The route names section 0 twice so that the place can move over the seam of the ring and
        // on into the next lap.
        ring.advance(position, 1, std::array<Index, 2>{0, 0});
        const V3 forward = ring.world(position) - point;
        planner.update(ring, {.position = point, .velocity = forward * 60, .forward = forward, .skill = 1}, random, 3,
                       0);
        ASSERT_TRUE(planner.valid_position(ring)) << driven;
        ASSERT_LT(length(ring.world(*planner.valid_position(ring)) - point), 1.5f) << driven;
        // The next section joins the route about 100 m before the end of the current one. The 10 m
        // between the two checks leave room for the exact step. The second check runs on to 20 m
        // past the seam, where the route must still hold both entries.
        if (driven < lap - 105) {
            EXPECT_THAT(route_of(planner), ElementsAre(0)) << driven;
        }
        if (driven > lap - 95) {
            EXPECT_THAT(route_of(planner), ElementsAre(0, 0)) << driven;
        }
    }
}

TEST(Planner, TakesTheRoadAtTheCarsHeight) {
    Lane lane = branch();
    for (Node& node : lane.nodes) node.position.y = 0;
    // The link boxes were made while the road was flat and reach 5 m up and down, so both heights
    // lie inside the boxes of both links. The choice has to come from the nodes' heights.
    lane.nodes[4].position.y = lane.nodes[5].position.y = 4;  // section 2 is a bridge over section 1
    Random random;
    for (const float height : {0.5f, 4.5f}) {
        Planner planner;
        planner.init(lane, {0, height, 100}, random);
        ASSERT_TRUE(planner.current());
        EXPECT_EQ(planner.current()->link, height < 2 ? 1u : 2u);
    }
}

TEST(Planner, HasNoRouteWhereThereIsNoRoad) {
    const Lane lane = branch();
    Planner planner;
    Random random;
    // The point is 500 m to the side of a road 12 m wide, so init() finds no link. The update
    // after it must cope with having no position.
    planner.init(lane, {500, 0, 0}, random);
    planner.update(lane, car_at({500, 0, 0}), random, 3, 0);
    EXPECT_TRUE(planner.route().empty());
    EXPECT_EQ(planner.valid_position(lane), std::nullopt);
}

// A car that flies over a bend, far from every link.
TEST(Planner, CoastsForASecondThenTakesTheNearestLink) {
    const Lane strip = roads::strip();
    Planner planner;
    Random random;
    planner.init(strip, {0, 0, 15}, random);
    planner.update(strip, car_at({0, 0, 15}), random, 3, 0);

    const V3 away = {60, 0, 95};
    // The planner moves its own position on by the car's speed: 29 steps of 1/30 s at 20 m/s are
    // 19.3 m, from z = 15 to 34.3. These steps stay just under one second.
    for (int step = 1; step <= 29; ++step) planner.update(strip, car_at(away), random, 3, 0);
    const auto coasted = planner.valid_position(strip);
    ASSERT_TRUE(coasted);
    EXPECT_NEAR(strip.world(*coasted).z, 15 + 20 * 29 / 30.0, 0.1);

    // Now the second is over, and z = 95 belongs to link 9, which spans 90 to 100 m.
    for (int step = 0; step < 3; ++step) planner.update(strip, car_at(away), random, 3, 0);
    EXPECT_EQ(planner.current()->link, 9u);

    Planner reversing;
    reversing.init(strip, {0, 0, 15}, random);
    // Coasting back for 20 steps would cover 13.3 m and end at z = 1.7 on link 0. Staying on link
    // 1 shows that the position was held.
    for (int step = 0; step < 20; ++step) reversing.update(strip, car_at(away, {0, 0, -20}), random, 3, 0);
    EXPECT_EQ(reversing.current()->link, 1u) << "nobody coasts backwards";
}

TEST(Planner, PlansAnewAfterTheDelayOfTheDriversSkill) {
    Lane lane = branch();
    Planner planner;
    Random random;
    planner.init(lane, {0, 0, 5}, random);
    ASSERT_THAT(route_of(planner), ElementsAre(0, 2));
    // Closing section 2 makes any new plan pick section 1, so the route tells whether the planner
    // has planned again.
    lane.sections[2].weight = 0;

    PlannerCar car = car_at({0, 0, 5}, {});
    car.skill = 0.5f;
    for (int step = 1; step <= 31; ++step) {
        // The wish is given in the first step alone, and the planner has to remember it. At a
        // skill of 0.5 the old route still stands after step 28 and the new one is there by step
        // 31.
        car.replan = step == 1;
        planner.update(lane, car, random, 2, 0);
        if (step == 28) {
            EXPECT_THAT(route_of(planner), ElementsAre(0, 2));
        }
    }
    EXPECT_THAT(route_of(planner), ElementsAre(0, 1));
}

}  // namespace
