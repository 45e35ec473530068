/*
 * Checks how a car drives, from the whole car down to its single parts. The first tests run a
 * complete car on a road, set its pedals and steering, and judge the speed it reaches. The others
 * isolate one wheel, the engine or the brake with inputs made by hand. A wheel has to compute its
 * forces once per tick before its sub-steps apply them to the body. The engine keeps state from
 * one update to the next, so in its tests the order of the calls is part of what is checked.
 */
#include "qv-vehicle/drive.hpp"

#include <gmock/gmock.h>

#include "test_car.hpp"

namespace qv_vehicle {
namespace {

constexpr float dt = RoadTest::dt;

// Projects the velocity on the car's own forward axis, so driving backwards is negative and
// sliding sideways adds nothing.
float forward_mph(const RoadTest& road) {
    return dot(road.body.velocity, road.body.rotation_columns().z) * mph_per_mps;
}

TEST(Drive, SpeedsUpAsTheEngineCurveSays) {
    // The curve gives miles per hour gained per second. Half the value has to give half the speed,
    // and the second second has to add as much as the first.
    for (const auto& [mph_per_second, expected] : {std::pair{15.0f, 18.5f}, {7.5f, 9.25f}}) {
        RoadTest road;
        road.settings.engine.acceleration_vs_speed = flat(mph_per_second);
        // One second without throttle comes first, so that the speeds below are measured from a
        // car at rest on the road.
        road.run(1);
        road.throttle = 1;
        road.run(1);
        EXPECT_NEAR(forward_mph(road), expected, expected * 0.05f);
        road.run(1);
        EXPECT_NEAR(forward_mph(road), 2 * expected, expected * 0.1f);
    }
}

TEST(Drive, PositiveSteerTurnsTheCarToItsRight) {
    RoadTest road;
    road.throttle = 1;
    road.run(2);
    road.throttle = 0.2f;
    road.steering_angle = 0.1f;
    road.run(0.5f);
    // Looking along +z with y up, the right-hand side is -x, so a right turn has a negative x
    // velocity and a negative spin about y.
    EXPECT_LT(road.body.velocity.x, -0.5f);
    EXPECT_LT(road.body.spin.y, -0.1f);
}

TEST(Drive, BrakesToAStandAndThenDrivesBackwards) {
    RoadTest road;
    road.throttle = 1;
    road.run(2);
    const float fast = forward_mph(road);
    road.throttle = 0;
    road.brake = 1;
    road.run(1);
    EXPECT_LT(forward_mph(road), fast - 10);
    // The brake stays pressed after the car has come to a stand: the same pedal then selects
    // reverse and drives the car backwards.
    road.run(5);
    EXPECT_TRUE(road.engine.reversing);
    EXPECT_LT(forward_mph(road), -5);
    road.brake = 0;
    road.throttle = 1;
    road.run(5);
    EXPECT_GT(forward_mph(road), 10);
}

TEST(Drive, SetsOffBothWaysOnTyresThatHoldNothingWithoutSlip) {
    for (const bool backwards : {false, true}) {
        RoadTest road;
        // This curve starts at 0, so a wheel that rolls without slip has no grip. The car can set
        // off only if the drive makes the wheels slip first.
        road.settings.rear_wheels.long_slip_ratio_to_grip_curve = Curve({0, 1, 0.8f}, 1, 1);
        road.run(1);
        (backwards ? road.brake : road.throttle) = 1;
        road.run(3);
        EXPECT_GT(std::abs(forward_mph(road)), 5) << backwards;
    }
}

// The brake holds the front wheels.
TEST(Drive, SetsOffBackwardsOnItsFrontWheelsAlone) {
    RoadTest road;
    // With the two powers exchanged the front axle does the driving, so the wheels that the brake
    // acts on are those that must pull the car backwards.
    std::swap(road.settings.engine.front_wheel_power, road.settings.engine.rear_wheel_power);
    road.run(1);
    road.brake = 1;
    road.run(3);
    EXPECT_LT(forward_mph(road), -5);
}

TEST(Drive, ASlideIsStoppedByFriction) {
    RoadTest road;
    road.run(1);
    // The car stands straight and is pushed purely sideways, so the tyres' lateral friction alone
    // has to bring it to rest within a second.
    road.body.velocity = {3, 0, 0};
    road.run(1);
    EXPECT_NEAR(road.body.velocity.x, 0, 0.01f);
}

TEST(Drive, WheelsRollOnAndAnAxleStaysTogether) {
    RoadTest road;
    road.wheels[0].spin = 200;
    road.wheels[2].spin = 10;
    road.wheels[2].fake_spin = 30;
    DriveInput off{.dt = dt, .enabled = false};
    drive::run(road.wheels, road.settings.front_wheels, road.settings.rear_wheels, road.body, road.suspension, off);
    // Even with the drive switched off, a spin of 200 is cut down to 80.45.
    EXPECT_EQ(road.wheels[0].spin, 80.45f);
    // The fake spin counts for how far the wheel is seen to roll, 10 + 30 = 40 rad/s over one
    // tick, but is kept apart from the real spin.
    EXPECT_FLOAT_EQ(road.wheels[2].rolled, 40 * dt);

    off.enabled = true;  // in the air: nothing but the axles themselves changes a spin
    drive::run(road.wheels, road.settings.front_wheels, road.settings.rear_wheels, road.body, road.suspension, off);
    // Wheels 0 and 1 form the front axle, 2 and 3 the rear one. Their spins were about 80 and 10
    // apart, and one update pulls each pair together until 2 are left.
    EXPECT_NEAR(road.wheels[0].spin - road.wheels[1].spin, 2, 1e-4f);
    EXPECT_NEAR(road.wheels[2].spin - road.wheels[3].spin, 2, 1e-4f);
}

struct Tyre : testing::Test {
    SimpleBody body = test_car_body();
    WheelParams params = test_car_settings().rear_wheels;
    // The contact lies at the origin with the ground level, which keeps the directions simple: z
    // is along the wheel and x across it.
    WheelInput input{.contact_point = {0, 0, 0}, .contact_normal = {0, 1, 0}, .grip = 1};
    Wheel wheel;
};

TEST_F(Tyre, ForcesStayInsideTheFrictionCircle) {
    params.long_adhesive_limit = 0.5f;
    params.lat_adhesive_limit = 0.25f;
    body.velocity = {20, 0, 20};
    wheel.spin = 60;
    wheel.compute_forces(params, body, input, dt);
    // Moving at 20 m/s both along and across is a slide at 45 degrees, and the wheel reports it as
    // 0.5.
    EXPECT_NEAR(wheel.slip_angle, 0.5f, 1e-4f);
    EXPECT_EQ(wheel.slip_ratio, 1);
    // One tick consists of two sub-steps, the first with half of the force available and the
    // second with all of it.
    for (const float ramp : {0.5f, 1.0f}) wheel.substep(body, dt, ramp);
    EXPECT_TRUE(wheel.skidding);
    const float a = wheel.longitudinal_force / (1500 * 9.81f * 0.5f);
    const float b = wheel.lateral_force / (1500 * 9.81f * 0.25f);
    // Each force is divided by its own limit, 7357.5 N along and 3678.75 N across. A sum of
    // squares of 1 means that the tyre is exactly at the edge of its grip.
    EXPECT_NEAR(a * a + b * b, 1, 1e-4f);
    // Mass times the change of velocity over a tick gives the force back, so both sub-steps
    // together must not apply more than the wheel reports. The lateral force counts towards -x,
    // hence the swapped order in the next line.
    EXPECT_NEAR((body.velocity.z - 20) / dt * 1500, wheel.longitudinal_force, 10);
    EXPECT_NEAR((20 - body.velocity.x) / dt * 1500, wheel.lateral_force, 10);
}

TEST_F(Tyre, TheFirstSubStepMayUseHalfOfTheCap) {
    params.vertical_load_to_lateral_force = flat(1000);
    body.velocity = {5, 0, 0};
    wheel.compute_forces(params, body, input, dt);
    wheel.substep(body, dt, 0.5f);
    EXPECT_NEAR((5 - body.velocity.x) * 1500 / dt, 500, 1);
    // The ramp limits the sum of both sub-steps: the second one adds the 500 N still missing and
    // does not put another 1000 N on top.
    wheel.substep(body, dt, 1);
    EXPECT_NEAR((5 - body.velocity.x) * 1500 / dt, 1000, 1);

    input.slides_sideways = true;
    wheel.compute_forces(params, body, input, dt);
    // A wheel that is meant to slide sideways keeps a tenth of the cap of 1000 N.
    EXPECT_NEAR(wheel.lateral_cap, 100, 0.01f);
}

// At rest, without settings, on a body that the world has fixed.
TEST_F(Tyre, NothingTurnsIntoNotANumber) {
    SimpleBody fixed;
    // Standing still, empty settings and a body without inverse mass each put a zero where a
    // division could take place, so every combination is tried.
    for (SimpleBody* tried : {&body, &fixed})
        for (const WheelParams& used : {params, WheelParams{}}) {
            wheel = {};
            input.drive_acceleration = 5;
            wheel.compute_forces(used, *tried, input, dt);
            wheel.substep(*tried, dt, 1);
            EXPECT_EQ(wheel.slip_angle, 0);
            // A single infinity or not-a-number spoils the whole sum, so one check covers all
            // three values.
            EXPECT_TRUE(std::isfinite(wheel.spin + length(tried->velocity) + length(tried->spin)));
        }
}

// In the air the engine has nothing but the wheel to speed up.
TEST_F(Tyre, CarriesTheCarOnTheGroundOnly) {
    input.drive_acceleration = 6;
    input.grounded = false;
    wheel.compute_forces(params, body, input, dt);
    EXPECT_FLOAT_EQ(wheel.spin, 6 * dt);
    wheel.spin = 0;
    input.grounded = true;
    wheel.compute_forces(params, body, input, dt);
    // The same drive has to turn the wheel more than five times as fast once the tyre must pass it
    // on to the car.
    EXPECT_GT(wheel.spin, 5 * 6 * dt);
}

struct Engine : testing::Test {
    SimpleBody body = test_car_body();
    settings::Engine settings = test_car_settings().engine;
    EngineState engine;

    Engine() { settings.acceleration_vs_speed = flat(15); }
    // Runs one tick on the fixture's engine, whose state stays for the next call, and returns the
    // acceleration that results.
    float drive(EngineInput input) {
        input.dt = dt;
        engine.update(settings, input, body);
        return engine.drive_acceleration;
    }
};

TEST_F(Engine, APedalBrakesInItsFirstFifthAndDrivesBeyond) {
    // Full throttle gives 15 mph/s, which is 6.7042 m/s². Above 0.2 the rest of the pedal is
    // scaled to its full range: 0.6 gives (0.6 - 0.2) / 0.8 = 0.5 of that. Below 0.2 the braking
    // fades, so 0.1 leaves half of 1.3408.
    for (const auto& [throttle, acceleration] :
         {std::pair{0.0f, -1.3408f}, {0.1f, -0.6704f}, {0.2f, 0.0f}, {0.6f, 3.3521f}, {1.0f, 6.7042f}})
        EXPECT_NEAR(drive({.throttle = throttle, .wheel_speed = 30, .forward_speed = 30}), acceleration, 1e-3f);
}

TEST_F(Engine, DoesNotDriveAgainstTheBrakeInABendNorWhenHeld) {
    EXPECT_GT(drive({.throttle = 1, .forward_speed = 30}), 0);
    EXPECT_EQ(drive({.steer = 0.5f, .brake = 1, .throttle = 1, .forward_speed = 30}), 0);
    EXPECT_EQ(drive({.throttle = 1, .forward_speed = 30, .hold = true}), 0);
}

TEST_F(Engine, HasNoReverseGearWhileTheHandbrakeIsOn) {
    const auto reverses = [&](bool handbrake) {
        // Selecting the gear may take a tick of its own, so the result is read from the second
        // call. The engine is still in reverse from the first check when the handbrake case
        // begins, and has to leave that gear too.
        drive({.brake = 1, .handbrake = handbrake});
        return drive({.brake = 1, .handbrake = handbrake}) < 0;
    };
    EXPECT_TRUE(reverses(false));
    EXPECT_FALSE(reverses(true));
}

TEST_F(Engine, TractionControlWorksHarderAfterALanding) {
    settings.standard_driving_wheel_spin_traction_control_curve = flat(0.8f);
    settings.stabalise_wheel_spin_traction_control_curve = flat(0.5f);
    settings.time_to_stabalise_jump_landing = 1;
    // Right after a drift the factor is 1, which means no intervention, and later the standard 0.8
    // applies. Within the first second after a landing 0.5 applies whether or not there was a
    // drift.
    for (const auto& [landed, since_drift, factor] :
         {std::tuple{5.0f, 0.0f, 1.0f}, {5.0f, 9.0f, 0.8f}, {0.5f, 9.0f, 0.5f}, {0.5f, 0.0f, 0.5f}}) {
        drive({.throttle = 1, .drift_exit_time = since_drift, .all_down_time = landed, .collision_time = 9});
        EXPECT_EQ(engine.traction_factor, factor);
    }
}

// Let go of the throttle in a bend, then floor it: soon enough it kicks the car round.
TEST_F(Engine, HammersOnWhenTheThrottleIsSlammedInABend) {
    settings.threshold_for_letting_off = 0.3f;
    settings.time_to_hammer_on = 0.1f;
    settings.hammer_on_yaw_torque = 10000;
    settings.extra_hammer_on_steering_grip = 7;
    EngineInput input{.steer = 1, .hammer_allowed = true};
    const auto slam_after = [&](int ticks) {
        // Each attempt starts with a new engine and a still body, or the kick of one attempt would
        // show up in the next.
        engine = {};
        body.spin = {};
        input.throttle = 0;
        drive(input);
        // Half throttle is above the threshold of 0.3, so the pause counts from here. The limit of
        // 0.1 s is six ticks: ten are too many, two are in time.
        input.throttle = 0.5f;
        for (int i = 0; i < ticks; ++i) drive(input);
        input.throttle = 1;
        drive(input);
        return engine.hammer_on;
    };
    EXPECT_FALSE(slam_after(10));
    EXPECT_EQ(body.spin.y, 0);
    EXPECT_TRUE(slam_after(2));
    EXPECT_EQ(engine.extra_grip, 7);
    EXPECT_LT(body.spin.y, 0) << "to the right, as steered";
    // Goes on with the engine that the last attempt left hammering; easing the steering to a half
    // ends it and takes the extra grip away.
    input.steer = 0.5f;
    drive(input);
    EXPECT_FALSE(engine.hammer_on);
    EXPECT_EQ(engine.extra_grip, 0);
}

TEST_F(Engine, StoresATorqueWhileSteeringOffTheGas) {
    settings.increment = 30;
    settings.decrement = 6;
    settings.torque = 2405;  // 1 rad/s² for this body
    settings.max_yaw = 1;
    settings.gas_threshold = 0.5f;
    drive({.steer = 1, .throttle = 0});
    // One tick of 1/60 s at 30 per second charges 0.5; the discharge below takes 6 / 60 = 0.1 of
    // it.
    EXPECT_FLOAT_EQ(engine.gas_charge, 0.5f);
    drive({.steer = 1, .throttle = 1});
    // The torque uses the charge as it was before this tick's discharge, 0.5 and not 0.4.
    EXPECT_NEAR(body.spin.y, 0.5f * dt, 1e-5f);
    EXPECT_FLOAT_EQ(engine.gas_charge, 0.4f);
}

TEST(Brake, SharesItsForceBetweenTheAxles) {
    settings::Brake settings = test_car_settings().brake;
    struct Case {
        BrakeInput input;
        float front, rear;
    };
    // Driving straight, the front axle takes the whole 30. With full steering and half the pedal,
    // 15 are split into 9 and 6. Rolling backwards, the pedal does not brake at all, and a forced
    // stop leaves just 0.2 because the held velocity does the work.
    for (const Case& c : {Case{{.brake = 1, .velocity = {0, 0, 20}, .forward_speed = 20}, 30, 0},
                          {{.steer = -1, .brake = 0.5f, .velocity = {0, 0, 20}, .forward_speed = 20}, 9, 6},
                          {{.steer = 1, .handbrake = true, .velocity = {0, 0, 4}, .forward_speed = 4}, 30, 0},
                          {{.brake = 1, .velocity = {0, 0, -20}, .forward_speed = -20}, 0, 0},
                          {{.stop = true, .velocity = {0, 0, 20}, .forward_speed = 20}, 0.2f, 0}}) {
        const BrakeResult result = brake::update(settings, c.input);
        EXPECT_FLOAT_EQ(result.deceleration.front, c.front);
        EXPECT_FLOAT_EQ(result.deceleration.rear, c.rear);
        EXPECT_EQ(result.held_velocity.has_value(), c.input.stop);
    }
}

TEST(Brake, HoldsACarThatIsLeftAlone) {
    BrakeInput input{.velocity = {0, 1e-3f, 0.1f}, .up = {0, 1, 0}, .forward_speed = 0.1f};
    const auto held = brake::update({}, input).held_velocity;
    ASSERT_TRUE(held);
    EXPECT_NEAR(held->z, 0.0104f, 1e-3f);
    // Just the motion along the ground is damped; the vertical part must stay, so that the hold
    // does not disturb the suspension or a fall.
    EXPECT_EQ(held->y, 1e-3f);
    input.throttle = 1;
    EXPECT_FALSE(brake::update({}, input).held_velocity) << "or it would never start";
}

TEST(Brake, HelpsTheCarToTurnIn) {
    settings::Brake settings;
    settings.speed_to_extra_brake_turning_torque = flat(1000);
    const BrakeInput input{.steer = 0.5f, .brake = 1, .angular_velocity = {0, -1, 0}, .up = {0, 1, 0}};
    // Half steering yields a quarter of the curve's 1000, and its sign is that of the turn the car
    // is already making.
    EXPECT_FLOAT_EQ(brake::update(settings, input).turning_torque.y, -250);
}

}  // namespace
}  // namespace qv_vehicle
