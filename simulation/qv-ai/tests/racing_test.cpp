/*
 * Runs the follower, which lays a path of samples ahead of a car and returns a point to aim at and
 * a speed. Drive bundles a road, a car and one follower; its step() finds the car's place on the
 * road and asks the follower for a target, but never moves the car, so tests set the position
 * themselves. The follower keeps its path between steps and lays a new one when the car has left
 * it, which the count of plans makes visible. The strip serves for distances and for passing, the
 * ring for bends.
 */
#include "qv-ai/racing.hpp"

#include <gtest/gtest.h>

#include "roads.hpp"

using namespace qv_ai;

namespace {

constexpr std::array<V3, 3> upright = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};

struct Drive {
    Lane lane = roads::strip();
    Follower follower;
    FollowParams params = {.corner_speeds = {45, 50, 55}};
    // The car starts 5 m along the strip and 3 m left of the middle, which is on the racing line.
    FollowCar car = {.footprint = {-1, 1, -2, 2},
                     .position = {-3, 0, 5},
                     .forward = {0, 0, 1},
                     .mph = 50,
                     .skill = 1,
                     .top_mph = 100,
                     .race_distance = 500};
    std::vector<ObstacleSource> others;
    Index route[1] = {0};

    FollowTarget step() {
        // The result of locate_point() is used unchecked, so a test must keep the car inside the
        // box of some link.
        const LanePos position = lane.position_on(*lane.locate_point(car.position), car.position);
        return follower.update(lane, route, position, car, params, lane.desired_offset(position), {.cars = others});
    }
};

TEST(Follower, AimsAheadOnTheRacingLine) {
    Drive skilled;
    const FollowTarget target = skilled.step();
    // Distances from the car, hence the 5 taken off below. The samples start at index 1, and the
    // last one, at index 21, is 70 m ahead.
    const float expected[] = {3.28f, 6.29f, 9.80f, 13.40f};
    for (std::size_t i = 0; i < 4; ++i)
        EXPECT_NEAR(skilled.follower.samples()[i + 1].position.z - 5, expected[i], 0.01f) << i;
    EXPECT_NEAR(skilled.follower.samples()[21].position.z - 5, 70, 0.01f);
    EXPECT_EQ(skilled.follower.samples()[22].mph, 60) << "only 21 samples are laid";
    EXPECT_NEAR(target.aim.z - 5, 53.4f, 0.01f);
    EXPECT_NEAR(target.aim.x, -3, 0.01f);
    EXPECT_EQ(target.mph, 100);

    Drive beginner;
    beginner.car.skill = 0;
    const FollowTarget near = beginner.step();
    EXPECT_NEAR(near.aim.z - 5, 18.4f, 0.01f);
    // A skill of 0 raises the speed to 1.5 times the top speed of 100, while the aim comes much
    // closer.
    EXPECT_EQ(near.mph, 150);
}

TEST(Follower, PlansAnewOnceItHasLeftItsPath) {
    Drive drive;
    drive.step();
    // A copy, since the next plan overwrites the samples and the distances below are measured from
    // the first plan.
    const V3 first = drive.follower.samples()[1].position;
    // The order counts, because the number of plans adds up: 4.2 m behind the first sample still
    // keeps the path, 4.3 m gives it up.
    for (const auto& [behind, plans] : {std::pair{4.2f, 1u}, {4.3f, 2u}}) {
        drive.car.position = {first.x, 0, first.z - behind};
        drive.step();
        EXPECT_EQ(drive.follower.replan_count(), plans) << behind;
    }
    drive.car.position.z = drive.follower.samples()[1].position.z + 0.1f;
    drive.step();
    EXPECT_EQ(drive.follower.replan_count(), 3u) << "the first sample lies behind the car";
}

// Everything in a new follower lies there, too.
TEST(Follower, PlansItsFirstPathEvenAtTheOriginOfTheWorld) {
    Drive drive;
    for (Node& node : drive.lane.nodes) node.position.z -= 20;
    // The boxes hold coordinates of their own and must move along with the nodes. Otherwise z = -1
    // would lie in no box and step() would find no place for the car.
    for (Link& link : drive.lane.links) link.box.min.z -= 20, link.box.max.z -= 20;
    drive.car.position = {0, 0, -1};
    EXPECT_GT(drive.step().aim.z, 40);
}

TEST(Follower, StandsStillWithoutAPlaceOnTheRoad) {
    Drive drive;
    const FollowTarget target = drive.follower.update(drive.lane, drive.route, {}, drive.car, drive.params, 0, {});
    EXPECT_EQ(target.aim, V3(1, 1, 1));
    EXPECT_EQ(target.mph, 0);
    EXPECT_EQ(drive.follower.replan_count(), 0u);
}

TEST(Follower, PassesACarOnTheSideThatIsNearer) {
    for (const float side : {-1.0f, 1.0f}) {
        Drive drive;
        // The racing line moves to the middle, right through the other car, so that the driver's
        // own offset of 1 m decides the side.
        for (Node& node : drive.lane.nodes) node.racing_fraction = 0.5f;
        drive.car.position = {side, 0, 5};
        drive.others = {{.id = 4, .position = {0, 0, 45}, .axes = upright, .box = {{-1, 0, -2}, {1, 1, 2}}}};
        drive.step();
        ASSERT_TRUE(drive.follower.avoidance_offset());
        EXPECT_GT(*drive.follower.avoidance_offset() * side, 1);

        float beside = 100;  // m that the path keeps from the car
        for (const auto& point : drive.follower.path()) {
            if (std::abs(point.position.z - 45) < 6) beside = std::min(beside, point.position.x * side);
        }
        // Both cars are 2 m wide, so their sides would touch at 2 m between the middles.
        EXPECT_GT(beside, 2);

        drive.car.no_obstacles = true;
        // This takes the car past its first sample, about 3 m ahead, so the follower plans anew,
        // now without obstacles.
        drive.car.position.z += 10;
        drive.step();
        EXPECT_FALSE(drive.follower.avoidance_offset());
    }
}

TEST(Follower, BrakesForBendsAndLetsBeginnersTakeThemFaster) {
    Drive drive;
    drive.lane = roads::ring();
    // One metre before the first straight ends and the bend of 80 m radius begins.
    drive.car.position = {-80, 0, 149};
    const FollowTarget target = drive.step();
    EXPECT_GE(target.mph, 60);
    EXPECT_LT(target.mph, 75);
    drive.car.skill = 0;
    EXPECT_FLOAT_EQ(drive.step().mph, 1.5f * target.mph);
}

}  // namespace
