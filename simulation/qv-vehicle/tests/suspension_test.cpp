/*
 * Checks the suspension and the code that reads its result: clearance, jump state, snapshot and
 * the question whether the wheels are usable. One test lets the whole car settle on a level road.
 * The fixture instead gives one hand-made hit to the four wheels, so an acceleration worked out
 * for one wheel counts four times for the car. Its update does not move the body, yet the springs
 * change the body's velocity, and that adds up over calls unless a test resets it.
 */
#include "qv-vehicle/suspension.hpp"

#include <gmock/gmock.h>

#include "qv-physics/layers.hpp"
#include "qv-vehicle/ground.hpp"
#include "qv-vehicle/kinematics.hpp"
#include "qv-vehicle/snapshot.hpp"
#include "test_car.hpp"

namespace qv_vehicle {
namespace {

using testing::ElementsAre;
using testing::FloatNear;

TEST(Suspension, CarriesTheCarWhereSpringsAndWeightAgree) {
    RoadTest road;
    road.run(10);
    EXPECT_EQ(road.suspension.grounded, 4);
    // At rest each spring carries a quarter of the weight: 100 * (0.4 - length) = 9.81 / 4, so the
    // length is 0.4 - 0.024525.
    for (const SuspendedWheel& wheel : road.suspension.wheels) EXPECT_NEAR(wheel.length, 0.375475f, 1e-5f);
}

// Each wheel meets `hit`, the body does not move.
struct Standing : testing::Test {
    RoadTest road;
    // Refers into `road`, which has to be declared first because members are initialized in that
    // order.
    SuspensionState& suspension = road.suspension;
    // The ray spans spring and wheel, 0.4 + 0.35 = 0.75 m. At 0.8 of it, less the radius, the
    // spring is 0.25 m long.
    WheelHit hit{.fraction = 0.8f, .normal = {0, 1, 0}, .filter_info = 9, .material = 5};

    std::optional<V3> update(SuspensionStep step = {}) {
        // Replaces whatever dt the caller's step holds, so a test sets just the flags it is about.
        step.dt = road.dt;
        return suspension.update(road.settings.suspension, road.body, {hit, hit, hit, hit}, step);
    }
};

TEST_F(Standing, WheelsFindGroundThatIsNearAndNotSteep) {
    struct Case {
        const char* what;
        float fraction;
        V3 normal;
        std::uint32_t layer;
        bool grounded;
        int surface;
    };
    // 9 is the surface of material 5. The loose thing has the same material but reports 0, and the
    // wall keeps its surface although it carries no wheel.
    for (const Case& c : {Case{"road", 0.8f, {0, 1, 0}, 9, true, 9},
                          {"moving level", 0.8f, {0, 1, 0}, 19, true, 9},
                          {"loose thing", 0.8f, {0, 1, 0}, 2, true, 0},
                          {"out of reach", 1, {0, 1, 0}, 9, false, 0},
                          {"wall", 0.8f, {0.95f, 0.31f, 0}, 9, false, 9}}) {
        hit.fraction = c.fraction;
        hit.normal = c.normal;
        // The layer sits in the low five bits. The bits above are set to show that they do not
        // disturb the lookup.
        hit.filter_info = c.layer | 0xffe0;
        update();
        EXPECT_EQ(suspension.grounded, c.grounded ? 4 : 0) << c.what;
        EXPECT_EQ(suspension.wheels[0].surface, c.surface) << c.what;
        // A wheel without ground lets its spring out to the full 0.4 m.
        EXPECT_NEAR(suspension.wheels[0].length, c.grounded ? 0.25f : 0.4f, 1e-6f) << c.what;
    }
}

// 0.15 m of spring is 15 m/s² a wheel; at 1 m/s the damper adds 5 against the motion.
TEST_F(Standing, DampersCountTheMotionOfTheGround) {
    // At rest 4 * 15 = 60. A fall of 20 m/s counts as no more than max_suspension_velocity, 5 m/s,
    // so it gives 4 * (15 + 5 * 5) = 160.
    for (const auto& [car, ground, acceleration] : {std::tuple{0.0f, 0.0f, 60.0f},
                                                    {-1.0f, 0.0f, 80.0f},
                                                    {0.0f, -1.0f, 40.0f},
                                                    {-1.0f, -1.0f, 60.0f},
                                                    {-20.0f, 0.0f, 160.0f}}) {
        // The update before has changed the velocity, so each case starts from a new body.
        road.body = test_car_body();
        road.body.velocity.y = car;
        hit.linear_velocity.y = ground;
        update();
        EXPECT_NEAR((road.body.velocity.y - car) / road.dt, acceleration, 0.01f) << car << " " << ground;
    }
}

TEST_F(Standing, IsPushedOutOfTheGroundByAsMuchAsItsWheelsAreIn) {
    EXPECT_FALSE(update());
    // Adds 0.1 m of height per metre along the car. At the hubs, 1.3 m from the middle, that is
    // 0.13 on top of the 0.05.
    const M3 nose_up{{{1, 0, 0}, {0, 1, 0.1f}, {0, 0, 1}}};
    struct Case {
        float fraction;
        M3 roll;
        float lift;
    };
    // A spring of length l leaves a wheel 0.4 - l - 0.35 m in the ground.
    for (const Case& c : {Case{0.9f, {}, 0}, {0.4666667f, {}, 0.05f}, {0.4666667f, nose_up, 0.18f}}) {
        hit.fraction = c.fraction;
        const auto origin = update({.body_roll = c.roll, .push_out = true});
        EXPECT_NEAR(origin.value_or(V3{}).y, c.lift, 1e-5f) << c.fraction;
    }
    // Asks for far more lift than there is spring. What comes out is half of what the spring lacks
    // to 0.4 m: 0.2 for a length of 0 and 0.05 for 0.3 m.
    road.settings.suspension.front_axle.max_graphical_suspension_lengths = -5;
    EXPECT_NEAR(update({.push_out = true})->y, 0.2f, 1e-5f);
    hit.fraction = 0.8666667f;
    EXPECT_NEAR(update({.push_out = true})->y, 0.05f, 1e-5f) << "or a spring of 0.3 m would lose the road";
    hit.fraction = 1;
    EXPECT_FALSE(update({.push_out = true}));  // a car in the air stands in no ground
}

TEST(Suspension, KnowsTheSurfacesOfLevelMaterials) {
    // Materials without a surface give -1. Several share one, as 13, 22 and 24 do, so the mapping
    // cannot be turned round.
    for (const auto& [material, surface] : {std::pair{0, -1},
                                            {3, 0},
                                            {4, 3},
                                            {5, 9},
                                            {9, 8},
                                            {12, 4},
                                            {13, 11},
                                            {22, 11},
                                            {23, 5},
                                            {24, 11},
                                            {25, 0},
                                            {26, -1}})
        EXPECT_EQ(suspension::surface_of(material), surface) << material;
}

TEST_F(Standing, ClearanceIsMeasuredForWheelsInTheAir) {
    const ClearanceRay ray{.start = {0, 10, 0}, .end = {0, -40, 0}, .fraction = 0.1f};
    Ground ground;
    ground.update_clearance(road.settings.suspension, {hit, {}, {}, {}}, {ray, ray, {}, ray});
    // The ray is 50 m long and hits after 5 m, less the wheel radius of 0.35 m: 4.65. Wheel 0
    // stands on the ground and gets 0 despite its ray.
    EXPECT_THAT(ground.clearance, ElementsAre(0, FloatNear(4.65f, 1e-5f), 50, FloatNear(4.65f, 1e-5f)));
    // Sums the two measured wheels; the 50 of the wheel with an empty ray is left out.
    EXPECT_NEAR(ground.total, 9.3f, 1e-5f);
}

TEST(Air, FollowsAJump) {
    Air air;
    const auto after = [&](int ticks, int grounded, float speed) {
        for (int i = 0; i < ticks; ++i) {
            air.count(grounded, RoadTest::dt);
            air.advance(speed);
        }
        return air.state;
    };
    // The calls build on one another. A single lifted wheel ends Grounded, but from Airborne a
    // single touching wheel is enough to return to it.
    EXPECT_EQ(after(1, 0, 0), AirState::Leaving);
    EXPECT_EQ(after(13, 4, 0), AirState::Grounded);
    EXPECT_EQ(after(1, 3, 20), AirState::Leaving);
    EXPECT_EQ(after(60, 0, 2), AirState::Leaving) << "too slow to fly";
    EXPECT_EQ(after(13, 0, 20), AirState::Airborne);
    EXPECT_EQ(after(1, 1, 20), AirState::Grounded);
    // Set by hand: a second on four wheels does not lead out of this state.
    air.state = AirState::Crashing;
    EXPECT_EQ(after(60, 4, 0), AirState::Crashing);
}

// Far below the height 0, as valleys lie.
TEST_F(Standing, SnapshotSeesTheMotionAlongTheGround) {
    road.body.position.y = -300;
    hit.normal = {0.6f, 0.8f, 0};  // a bank
    update();
    road.body.velocity = {3, 0, 4};
    Snapshot snapshot;
    Air air;
    snapshot.capture(road.body, suspension, air);
    EXPECT_EQ(snapshot.ground.y, hit.normal);
    EXPECT_EQ(snapshot.speed, 5);
    // On the bank the car's side axis is (0.8, -0.6, 0), and 0.8 * 3 = 2.4.
    EXPECT_NEAR(snapshot.local_velocity.x, 2.4f, 1e-5f);
    EXPECT_NEAR(snapshot.slip_angle, 0.5007f, 1e-4f);  // asin(2.4 / 5)
    // Without speed there is no direction to measure, so the angle is 0 and not the result of a
    // division by zero. The last velocity is that of the previous capture.
    road.body.velocity = {};
    snapshot.capture(road.body, suspension, air);
    EXPECT_EQ(snapshot.slip_angle, 0);
    EXPECT_EQ(snapshot.last_linear_velocity, (V3{3, 0, 4}));
}

TEST(Motion, CountsAShareOfAForce) {
    EXPECT_EQ(motion::apply_force({1, 2, 3}, {0, 0, 1}, 8, 0.25f), (V3{1, 2, 5}));
}

TEST(Kinematics, LimitsTheRollRate) {
    const V3 nose{0, 0, 1};
    // The part along the nose is cut from -4 to -1 with its sign kept; the rest of the spin stays.
    // Within the limit the result is empty.
    EXPECT_EQ(kinematics::limit_roll_rate(nose, {3, 2, -4}), (V3{3, 2, -1}));
    EXPECT_FALSE(kinematics::limit_roll_rate(nose, {3, 2, 0.5f}));
}

TEST_F(Standing, WheelsAreUsableOnGroundWithGrip) {
    update();
    EXPECT_TRUE(kinematics::wheels_usable(suspension, {1, 1, 1, 0.2f}));
    EXPECT_FALSE(kinematics::wheels_usable(suspension, {1, 1, 1, 0.1f}));
    // A wheel in the air may lack grip, but a surface that cannot be driven on counts even there.
    suspension.wheels[3].grounded = false;
    EXPECT_TRUE(kinematics::wheels_usable(suspension, {1, 1, 1, 0}));
    suspension.wheels[3].surface = suspension::not_driveable;
    EXPECT_FALSE(kinematics::wheels_usable(suspension, {1, 1, 1, 1}));
}

TEST_F(Standing, KnowsWhatItStandsOn) {
    hit.shape_key = 77;
    update();
    EXPECT_EQ(suspension.wheels[0].footing, Footing::Environment);
    EXPECT_EQ(suspension.wheels[0].shape_key, 77u);
    hit.filter_info = qv_physics::layer::keyframed;
    update();
    EXPECT_EQ(suspension.wheels[0].footing, Footing::Keyframed);

    // A switched-off ray also clears what the wheel knew, so the old 77 does not linger.
    suspension.wheels[0].ray_enabled = false;
    update();
    EXPECT_EQ(suspension.grounded, 3);
    EXPECT_EQ(suspension.wheels[0].shape_key, 0u);
}

TEST_F(Standing, DampersCountAllSpeedWhenTheyMay) {
    road.body.velocity.y = -20;
    update({.limit_speed = false});
    // By the sum above, 4 * (15 + 5 * 20) = 460 m/s2 without the limit; the bound of 200 lies
    // between the two.
    EXPECT_GT(road.body.velocity.y, -20 + 200 * road.dt);  // 160 m/s2 with the limit of 5 m/s
}

}  // namespace
}  // namespace qv_vehicle
