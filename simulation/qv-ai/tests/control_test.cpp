/*
 * Checks how Driver turns an aim and a wanted speed into steering, throttle and brake, and how
 * tweaks are looked up. Most checks build a new Driver and pass the previous steering as the last
 * argument of drive, so that they do not depend on each other.
 */
#include "qv-ai/control.hpp"

#include <gtest/gtest.h>

#include <cmath>

#include "qv-ai/tweaks_gen.hpp"

using namespace qv_ai;

namespace {

const DriveCar ahead = {.heading = {0, 0, 1}, .mph = 50, .forward_speed = 22};

DriveTarget aim_at(float angle, float mph = 50) {  // from +z towards +x
    return {.aim = {100 * std::sin(angle), 0, 100 * std::cos(angle)}, .mph = mph};
}

TEST(Driver, SteersTowardsItsAim) {
    const float half_turn = 3.1415927f;
    struct Case {
        float angle, demand;
    };
    // A quarter turn or more demands 1. At 0.2 rad the demand is 0.2 / (pi / 2) = 0.127324, while
    // at 0.05 rad it is half of that proportion.
    for (const auto& [angle, demand] : std::initializer_list<Case>{
             {0, 0}, {0.05f, 0.015915f}, {0.2f, 0.127324f}, {half_turn / 2, 1}, {half_turn, 1}}) {
        EXPECT_NEAR(Driver().steering_demand({}, {0, 0, 1}, aim_at(angle).aim), demand, 1e-4f) << angle;
    }
    // The aim is straight above the car, so there is no level direction to steer in.
    EXPECT_EQ(Driver().steering_demand({3, 0, 4}, {0, 0, 1}, {3, 1, 4}), 0);

    // The demand of 0.015915 times 10, with the sign turned round.
    EXPECT_NEAR(Driver().drive(ahead, aim_at(0.05f), 0).steering, -0.15915f, 1e-4f) << "towards +x";
    EXPECT_NEAR(Driver().drive(ahead, aim_at(-0.05f), 0).steering, 0.15915f, 1e-4f);
    EXPECT_EQ(Driver().drive(ahead, aim_at(0.01f), 0).steering, 0) << "the dead zone";
    EXPECT_NEAR(Driver().drive(ahead, aim_at(-1), 0).steering, 1 / 3.0f, 1e-4f) << "as fast as the wheel turns";
    // Starts from 0.5 and gains the same third as above.
    EXPECT_NEAR(Driver().drive(ahead, aim_at(-1), 0.5f).steering, 0.8333333f, 1e-4f);

    DriveCar spinning = ahead;
    spinning.yaw_rate = 1;
    // The aim is dead ahead, so the yaw rate alone causes this steering.
    EXPECT_NEAR(Driver().drive(spinning, aim_at(0), 0).steering, 1 / 6.0f, 1e-4f);
}

TEST(Driver, KeepsASpeed) {
    struct Case {
        float wanted, mph, forward, throttle, brake;
    };
    // Holding the speed takes half throttle; 20 mph too fast gives half the brake and 35 mph all
    // of it.
    for (const Case& c : std::initializer_list<Case>{
             {60, 50, 22, 1, 0},
             {50, 50, 22, 0.5f, 0},
             {60, 80, 35, 0, 0.5f},
             {60, 95, 42, 0, 1},
             {100, 120, 53, 1, 0},  // as much as it is ever allowed to want
             {150, 120, 53, 1, 0},
             {0, 20, -9, 1, 0},  // rolls back
         }) {
        DriveCar car = ahead;
        car.mph = c.mph;
        car.forward_speed = c.forward;
        const DriveControls controls = Driver().drive(car, aim_at(0, c.wanted), 0);
        EXPECT_NEAR(controls.throttle, c.throttle, 1e-5f) << c.wanted;
        EXPECT_NEAR(controls.brake, c.brake, 1e-5f) << c.wanted;
    }
}

TEST(Driver, BrakesLessInABendUnlessItDrifts) {
    DriveCar car = ahead;
    car.mph = 95;
    DriveControls controls = Driver().drive(car, aim_at(-1.5f, 50), 1);
    // The brake matches the steering at 0.6, although 45 mph too fast would bring full braking on
    // a straight.
    EXPECT_NEAR(controls.steering, 0.6f, 1e-5f);
    EXPECT_NEAR(controls.brake, 0.6f, 1e-5f);
    car.drifting = true;
    car.pass_through = 7;
    controls = Driver().drive(car, aim_at(-1.5f, 50), 0);
    // A drifting car gets full lock at once from 0, past the third that limits the step elsewhere.
    EXPECT_EQ(controls.steering, 1);
    EXPECT_EQ(controls.brake, 1);
    EXPECT_EQ(controls.pass_through, 7);
}

TEST(Tweaks, AreFoundByKeyAndKind) {
    EXPECT_EQ(tweaks_gen::number("QVAI/PIController/Steering KP"), 10);
    // number yields 0 for a tweak of another kind, though find does return it. Keys are
    // case-sensitive.
    EXPECT_EQ(tweaks_gen::number("QVAI/Debug Info/Render Player"), 0) << "an integer";
    EXPECT_NE(tweaks_gen::find("QVAI/Debug Info/Render Player"), nullptr);
    EXPECT_EQ(tweaks_gen::find("QVAI/Debug Info/render player"), nullptr);
}

}  // namespace
