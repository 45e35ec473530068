/*
 * Checks the helpers around the driving model one at a time: weight transfer, air forces,
 * drafting, body lean, flight control, wheel spin, outside effects, surfaces, rescue pushes and
 * control timers. Most tests build an input by hand, update a small state object for a number of
 * ticks of 1/60 s, and compare the result with a value worked out from the settings. Some helpers
 * return a force or a spin while others change the body directly, so the tests look at both.
 * States remember earlier ticks, which makes the order of the updates matter.
 */
#include <gmock/gmock.h>

#include "qv-vehicle/aero.hpp"
#include "qv-vehicle/area_effect.hpp"
#include "qv-vehicle/body_roll.hpp"
#include "qv-vehicle/controls.hpp"
#include "qv-vehicle/draft.hpp"
#include "qv-vehicle/handling.hpp"
#include "qv-vehicle/in_air.hpp"
#include "qv-vehicle/low_speed.hpp"
#include "qv-vehicle/proximity.hpp"
#include "qv-vehicle/truck.hpp"
#include "qv-vehicle/unstick.hpp"
#include "qv-vehicle/weight_transfer.hpp"
#include "test_car.hpp"

namespace qv_vehicle {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::FloatNear;

constexpr float dt = 1.0f / 60;
constexpr float degree = 0.0174533f;

// Builds a quaternion from half the angle, as rotations need it. The axis must have length 1, or
// the result is no pure rotation.
Quat turned(const V3& axis, float degrees) {
    const float half = degrees * degree / 2, s = std::sin(half);
    return {axis.x * s, axis.y * s, axis.z * s, std::cos(half)};
}

TEST(WeightTransfer, SpreadsTheWeightByAccelerationAndTurning) {
    const settings::WeightTransfer section{
        .long_accel_sensitivity = 1, .lat_sensitivity = 1, .weight_transfer_y_offset = 0.52f};
    const WeightTransferInput input{.wheelbase = 2.6f, .track = 1.6f, .dt = dt};
    const auto loads_at = [&](const V3& acceleration) {
        WeightTransfer state;
        // A new state remembers no motion, so a car that moves at acceleration * dt on the first
        // update looks as if it had gained that speed within one tick.
        state.update(section, input, moving_car(acceleration * dt));
        return state.loads;
    };
    // At rest each wheel carries a quarter of the weight: 1500 * 9.81 / 4 = 3678.75 N.
    EXPECT_THAT(loads_at({}), Each(FloatNear(3678.75f, 0.05f)));

    // Forward: 1500 kg x 5 m/s2 x 0.52 m / 2.6 m = 1500 N go to the rear axle.
    EXPECT_THAT(loads_at({0, 0, 5}), ElementsAre(FloatNear(2928.75f, 0.1f), FloatNear(2928.75f, 0.1f),
                                                 FloatNear(4428.75f, 0.1f), FloatNear(4428.75f, 0.1f)));

    // Towards +x the outer wheels, those on the -x side, carry more; never less than nothing.
    const auto turning = loads_at({5, 0, 0});
    EXPECT_LT(turning[0], turning[1]);
    // Turning moves load across the axle but leaves its sum at half the weight, 7357.5 N.
    EXPECT_NEAR(turning[0] + turning[1], 7357.5f, 0.1f);
    // At 500 m/s² the calculated load would be far below zero; a wheel can't pull on the road, so
    // it is held at 0.
    EXPECT_EQ(loads_at({500, 0, 0})[0], 0);
}

TEST(WeightTransfer, LiftingOffAfterHardSteeringThrowsTheWeightForward) {
    const settings::WeightTransfer section{.max_long_sensitivity = 3,
                                           .long_decel_sensitivity_from_steering = 100,
                                           .long_decel_sensitivity_from_no_steering = -1};
    const SimpleBody body = test_car_body();
    WeightTransfer state;
    WeightTransferInput input{
        .steer = 1, .throttle = 1, .same_steer_time = 1, .since_drift = 9, .wheelbase = 2.6f, .track = 1.6f, .dt = dt};
    // Steering hard under throttle for a second builds the sensitivity up to its maximum of 3, yet
    // nothing is released while the throttle stays open.
    for (int tick = 0; tick < 60; ++tick) state.update(section, input, body);
    EXPECT_EQ(state.long_sensitivity, 3);
    EXPECT_EQ(state.deceleration_sensitivity, 0);

    input.throttle = 0;
    for (int tick = 0; tick < 2; ++tick) state.update(section, input, body);
    EXPECT_GT(state.deceleration_sensitivity, 2.9f);
    // A drift cancels the effect at once, in a single update, and does not let it fade.
    input.since_drift = 0;
    state.update(section, input, body);
    EXPECT_EQ(state.deceleration_sensitivity, 0);
}

TEST(Aero, DragsOnTheGroundAndPressesDownInTheAir) {
    // Both curves give 10 at 50 mph, one as a constant and the other halfway between 0 and 20. In
    // newtons that is 10 * 0.44694445 * 1500 = 6704, backwards on the ground and downwards in the
    // air.
    const settings::AeroDynamics section{.speed_to_downforce_acceleration_curve = Curve({10}, 1, 1),
                                         .speed_to_linear_drag_curve = Curve({0, 20}, 100, 1)};
    EXPECT_NEAR(aero::force(section, 50, false, test_car_body()).z, -10 * 0.44694445f * 1500, 0.01);
    EXPECT_NEAR(aero::force(section, 50, true, test_car_body()).y, -10 * 0.44694445f * 1500, 0.01);
}

TEST(Draft, FollowsTheNearestCarInItsReachUntilThereIsNone) {
    const DraftLimits limits{.min_speed = 10, .max_angle = 20, .min_distance = 2, .max_distance = 30};
    Draft draft;
    draft.feed(limits, {0, 0, 31}, 1, 40, 40, 1);     // too far
    draft.feed(limits, {0, 0, 20}, 0.9f, 40, 40, 2);  // 26 degrees off
    draft.feed(limits, {0, 0, 20}, 1, 40, 9, 3);      // too slow
    EXPECT_EQ(draft.leader, -1);
    // The three cars above each break one limit. This one fits, the next at 10 m replaces it for
    // being nearer, and the last at 15 m comes too late to take its place.
    draft.feed(limits, {0, 0, 20}, 1, 40, 40, 4);
    draft.feed(limits, {0, 0, 10}, 1, 40, 40, 5);
    draft.feed(limits, {0, 0, 15}, 1, 40, 40, 6);
    EXPECT_EQ(draft.leader, 5);

    for (int tick = 0; tick < 10; ++tick) draft.update(dt);
    EXPECT_EQ(draft.phase, Draft::Phase::Drafting);
    // The first of the ten updates enters the draft and does not count as time spent in it.
    EXPECT_NEAR(draft.time_in, 9 * dt, 1e-6);
    // The nearest car stays as it was fed until it is reset. Feeding starts from this value, so it
    // has to be set back whenever the cars are looked at anew.
    draft.nearest = Draft::no_leader;
    for (int tick = 0; tick < 2; ++tick) draft.update(dt);
    EXPECT_EQ(draft.phase, Draft::Phase::Free);
    EXPECT_EQ(draft.leader, -1);
}

TEST(BodyRoll, LeansOutwardsAndSquatsUnderPower) {
    settings::BodyRoll section;
    // The angle aimed at is the acceleration times 0.5: 4 gives 2 degrees of roll, while 8 would
    // give 4 degrees of pitch and stops at 3.
    section.roll = section.pitch = {
        .spring_strength = 100, .spring_dampening = 0.2f, .input_scale = 0.5f, .max_velocity = 100, .max_angle = 3};
    BodyRollState state;
    for (int tick = 0; tick < 300; ++tick) state.update(section, 4, 8, false, dt);
    EXPECT_NEAR(state.roll.angle, 2, 0.01f);
    EXPECT_NEAR(state.pitch.angle, -3, 0.01f);  // held at the limit

    // Turning towards +x the +x side rises, and so does the nose when the car speeds up.
    EXPECT_NEAR((state.matrix * V3{1, 0, 0}).y, std::sin(2 * degree), 1e-4);
    EXPECT_NEAR((state.matrix * V3{0, 0, 1}).y, std::sin(3 * degree), 1e-4);
}

TEST(InAir, TurnsTheCarToItsFlight) {
    const in_air::Aid aid;
    struct Case {
        const char* what;
        Quat orientation;
        V3 velocity, correction;
    };
    // Level flight is not the target: the nose should point 5 degrees down. With the nose 10
    // degrees up the correction is thus 15 degrees, or 0.2618 rad. A positive turn about x lowers
    // the nose.
    const float nose_down = 5 * degree;
    const Case cases[] = {
        {"nose 10 degrees up", turned({1, 0, 0}, -10), {}, {0.2618f, 0, 0}},
        {"-x side 10 degrees down", turned({0, 0, 1}, 10), {}, {nose_down, 0, -10 * degree}},
        {"flying 10 degrees to +x",
         {},
         {std::sin(10 * degree) * 20, 0, std::cos(10 * degree) * 20},
         {nose_down, 10 * degree, 0}},
        {"hardly moving", {}, {1, 0, 0}, {nose_down, 0, 0}},
        {"falling straight down", {}, {0, -3, -0.003f}, {nose_down, 0, 0}},
    };
    for (const auto& [what, orientation, velocity, correction] : cases) {
        SimpleBody body = moving_car(velocity);
        body.rotation = orientation;
        const auto spin = in_air::stabilise(aid, 1, body);
        ASSERT_TRUE(spin) << what;
        // The returned spin is in world axes, but the table gives it about the car's own axes,
        // which differ as soon as the car is tilted.
        const V3 seen = body.rotation_columns().to_local(*spin);
        EXPECT_THAT(
            (std::array{seen.x, seen.y, seen.z}),
            ElementsAre(FloatNear(correction.x, 1e-4f), FloatNear(correction.y, 1e-4f), FloatNear(correction.z, 1e-4f)))
            << what;
    }
    SimpleBody tumbling = test_car_body();
    tumbling.spin = {0, 5, 0};
    // A car that spins at 5 rad/s is left to tumble, and so is one that has just taken off: 0.05
    // is too early, 1 is not.
    EXPECT_FALSE(in_air::stabilise(aid, 1, tumbling));
    EXPECT_FALSE(in_air::stabilise(aid, 0.05f, test_car_body()));
}

TEST(LowSpeed, SpinsTheDrivenWheelsWhenPullingAway) {
    LowSpeed state;
    LowSpeedInput input{.speed_mph = 3, .throttle = 1, .rear_wheel_power = 1, .front_wheel_power = 1, .dt = dt};
    LowSpeed::Spins spins;
    for (int tick = 0; tick < 30; ++tick) spins = state.update(input);
    EXPECT_GT(spins.rear, 10);
    // Both axles have power here, yet the spin goes to the rear one. The front gets it at the end,
    // when the rear has no power left.
    EXPECT_EQ(spins.front, 0);
    input.speed_mph = 60;
    state.update(input);
    // Being fast clears the stored spin at once instead of letting it run down.
    EXPECT_EQ(state.wheel_spin, 0);
    input.rear_wheel_power = 0;
    EXPECT_GT(state.update(input).front, 0);
}

TEST(AreaEffect, ShovesTheCarToItsSpeedWithoutSpeedingItUp) {
    const settings::AreaOfEffect section;
    DriftState drift;
    SimpleBody body = moving_car({0, 0, 20});
    AreaEffect effect;
    effect.direction = {0.6f, 0, 0.8f};
    effect.side_speed = 20;
    effect.side_time = 1;
    effect.update(section, 0, 0, false, drift, body, dt);
    // The target is 20 m/s along the direction, which is 12 in x and 16 in z. The car already does
    // 20 in z, so that part is left as it is, neither raised nor slowed.
    EXPECT_NEAR(body.velocity.x, 12, 1e-4);
    EXPECT_NEAR(body.velocity.z, 20, 1e-4);
    EXPECT_TRUE(effect.active);
    effect.update(section, 0, 0, false, drift, body, dt);
    // The speed has been reached, so the effect ends long before its second is over; -1 marks it
    // as switched off.
    EXPECT_EQ(effect.side_time, -1);

    effect.side_time = 1;
    body.velocity = {};
    effect.update(section, 0, 0, true, drift, body, dt);  // it touches something
    EXPECT_EQ(effect.side_time, -1);
    EXPECT_EQ(body.velocity, V3{});
}

TEST(AreaEffect, AForcedDriftIsSteeredUpToItsYaw) {
    const settings::AreaOfEffect section{.drift_yaw = 0.5f};
    SimpleBody body = test_car_body();
    const auto yaw_after = [&](float yaw, float steer) {
        DriftState drift;
        drift.yaw_rate = yaw;
        AreaEffect effect;
        effect.drift_time = 1;
        effect.update(section, steer, 1, false, drift, body, dt);
        return drift.yaw_rate;
    };
    // Positive steering lowers the yaw rate, here by 1 rad/s² for one tick.
    EXPECT_NEAR(yaw_after(0, 1), -dt, 1e-6);
    // A rate of 0.6 is already beyond the limit of 0.5. Steering further that way adds nothing,
    // but the rate is not pulled back to the limit either; steering the other way still works.
    EXPECT_EQ(yaw_after(0.6f, -1), 0.6f);
    EXPECT_NEAR(yaw_after(0.6f, 1), 0.6f - dt, 1e-6);
}

TEST(Handling, TakesTheValueOfTheSurfaceUnderEachWheel) {
    handling::SurfaceValues values;
    // Each surface gets its own number plus one, so a result tells which entry was read and 0 is
    // left to mean none.
    for (int surface = 0; surface < surface_count; ++surface) values[surface] = static_cast<float>(surface + 1);
    SuspensionState suspension;
    const int surfaces[] = {11, 3, -1, 12};
    for (int wheel = 0; wheel < 4; ++wheel) {
        suspension.wheels[wheel].grounded = true;
        suspension.wheels[wheel].surface = surfaces[wheel];
    }
    // The numbers -1 and 12 lie outside the table and give 0, as does a wheel that has lost the
    // ground.
    EXPECT_THAT(handling::modifiers(values, suspension), ElementsAre(12, 4, 0, 0));
    suspension.wheels[0].grounded = false;
    EXPECT_THAT(handling::modifiers(values, suspension), ElementsAre(0, 4, 0, 0));

    // These numbers are one higher than the surfaces above: 4 reads the entry of surface 3. Too
    // high a number, 13, is held at the last entry.
    const auto samples = handling::resample(values, {0, 4, std::nullopt, 13}, {true, true, true, true});
    EXPECT_THAT((std::array{samples[0].value, samples[1].value, samples[2].value, samples[3].value}),
                ElementsAre(0, 4, 0, 12));
    // A wheel on number 0 counts with the value 0, while a wheel without any number has no weight,
    // so it can be left out of an average.
    EXPECT_THAT((std::array{samples[0].weight, samples[2].weight}), ElementsAre(1, 0));
}

TEST(GreasedWall, TurnsTheWayTheDriverSteers) {
    const settings::Chassis section{.greased_wall_max_speed = 5,
                                    .greased_wall_min_steer = 0.2f,
                                    .greased_wall_min_throttle = 0.2f,
                                    .greased_wall_torque_magnitude = 0.5f};
    // This input meets every condition, so each refusal below is due to the one field that was
    // changed.
    const GreasedWallInput pressed{
        .steer = 1, .throttle = 1, .touching = true, .grounded_wheels = 4, .ground_up = {0, 1, 0}, .dt = dt};
    SimpleBody body = test_car_body();
    EXPECT_EQ(greased_wall::update(section, pressed, body), (V3{0, -75000, 0}));
    // The update also applies the torque to the body: 75000 / 60 / 2405 is about 0.52 rad/s within
    // one tick.
    EXPECT_NEAR(body.spin.y, -75000 * dt / 2405, 1e-5);

    const auto works = [&](auto change) {
        GreasedWallInput input = pressed;
        change(input);
        return greased_wall::update(section, input, body).has_value();
    };
    EXPECT_FALSE(works([](auto& input) { input.brake = 0.1f; }));
    EXPECT_FALSE(works([](auto& input) { input.touching = false; }));
    // 3 m/s is about 6.7 mph, more than the maximum of 5 in the settings.
    EXPECT_FALSE(works([](auto& input) { input.forward_speed = 3; }));
    EXPECT_FALSE(works([](auto& input) { input.grounded_wheels = 3; }));
    EXPECT_TRUE(works([](auto& input) { input.steer = -1; }));
}

TEST(Stranded, IsPushedOffAnEdge) {
    const StrandedInput hanging{.air_state = AirState::Leaving,
                                .grounded_wheels = 2,
                                .since_contact = 0.5f,
                                .speed = 0.1f,
                                .wanted = 1,
                                .dt = dt};
    const auto push_when = [&](auto change) {
        StrandedInput input = hanging;
        change(input);
        SimpleBody body = test_car_body();
        const bool pushed = stranded::update(input, body);
        // The return value has to agree with what happened to the body: true exactly when the
        // velocity was changed.
        EXPECT_EQ(pushed, body.velocity.z != 0);
        return body.velocity.z;
    };
    // The push is 40 m/s² in the direction the driver wants, so one tick adds 40 / 60 = 0.667 m/s.
    EXPECT_NEAR(push_when([](auto&) {}), 40 * dt, 1e-5);
    EXPECT_NEAR(push_when([](auto& input) { input.wanted = -1; }), -40 * dt, 1e-5);
    EXPECT_EQ(push_when([](auto& input) { input.wanted = 0; }), 0);
    // A car that was blocked a moment ago is not pushed, nor is one that already moves at 1 m/s.
    EXPECT_EQ(push_when([](auto& input) { input.since_blocked = 0.1f; }), 0);
    EXPECT_EQ(push_when([](auto& input) { input.speed = 1; }), 0);
}

TEST(Proximity, PairsACarWithThoseThatHeadAwayFromIt) {
    std::array<std::optional<proximity::Entry>, 32> slots;
    slots[1] = {{0, 0, 0}, {0, 0, 1}, 10};
    slots[5] = {{0, 0, 10}, {0, 0, 1}, 20};
    slots[9] = {{0, 0, 10}, {0, 0, 1}, 0};  // where the one before is
    const auto pairs = proximity::pass(slots);
    // Three cars could form three pairs, but two of them stand in the same place, where no
    // direction leads from one to the other.
    ASSERT_EQ(pairs.size(), 2);
    EXPECT_EQ(pairs[0].second, 9);
    EXPECT_EQ(pairs[1].second, 5);
    EXPECT_EQ(pairs[1].closing, 1);
    EXPECT_NEAR(pairs[1].second_mph, 44.748f, 1e-3);
}

TEST(Aero, AWindCountsOnTheGround) {
    const settings::AeroDynamics section{.speed_to_downforce_acceleration_curve = Curve({0, 20}, 100, 1),
                                         .speed_to_linear_drag_curve = Curve({0, 20}, 100, 1)};
    const auto force = [&](float strength, bool in_air) {
        return length(aero::force(section, 50, in_air, test_car_body(), aero::Wind::of(strength, 50)));
    };
    // The curve is a straight line through zero, so the forces relate like the speeds. A wind of
    // strength 1 makes 50 mph count as 80, and one of -1 makes it count as 20.
    EXPECT_NEAR(force(1, false) / force(0, false), 80 / 50.0f, 1e-5f);
    EXPECT_NEAR(force(-1, false) / force(0, false), 20 / 50.0f, 1e-5f);
    EXPECT_EQ(force(1, true), force(0, true));
    EXPECT_EQ(aero::Wind::of(-1, 50).pressure, 0.2f);
}

TEST(InputTimers, TellForHowLongAControlIsUsed) {
    InputTimers timers;
    const auto run = [&](int ticks, const Controls& controls) {
        while (ticks-- > 0) timers.update(controls, dt);
    };
    run(60, {.steer = -0.5f, .throttle = 1, .handbrake = true, .handbrake_pull = 0.5f});
    EXPECT_NEAR(timers.throttle.held, 1, 1e-4f);
    // Half steering counts as active but not as held, unlike the full throttle above.
    EXPECT_EQ(timers.steer.held, 0);
    EXPECT_NEAR(timers.steer.active, 1, 1e-4f);
    // The first tick merely sets the side, so 60 ticks make 59 on the same one.
    EXPECT_NEAR(timers.steer.same_side, 59 * dt, 1e-4f);
    EXPECT_NEAR(timers.handbrake.active, 1, 1e-4f);
    EXPECT_NEAR(timers.brake.idle, 1, 1e-4f);
    run(3, {});
    // Three ticks of release, 0.05 s, are forgiven. After nine in a row, 0.15 s, the control
    // counts as let go.
    EXPECT_GT(timers.throttle.active, 0) << "a moment does not count";
    run(6, {});
    EXPECT_EQ(timers.throttle.active, 0);
    run(9, {.steer = 1});
    // An interruption restarts the times for holding and for the side, but the control itself
    // remains in use.
    timers.interrupt();
    EXPECT_EQ(timers.steer.held, 0);
    EXPECT_EQ(timers.steer.same_side, 0);
    EXPECT_GT(timers.steer.active, 0);
}

TEST(LowSpeed, SpinsMoreWithABias) {
    const LowSpeedInput input{.rear_wheel_power = 1, .dt = dt};
    LowSpeed still, biased{.spin_bias = 7};
    // Both states are new and get the same input, so the bias is all that can make a difference.
    EXPECT_FLOAT_EQ(biased.update(input).rear - still.update(input).rear, 7);
}

TEST(Truck, DrivesBackAsForth) {
    const Curve curve({0, 20}, 100, 1);
    // The curve covers 0 to 100, so a negative speed is looked up by its size and gives the same
    // value as driving forwards.
    EXPECT_EQ(truck::eval_abs(curve, -50), 10);
    EXPECT_EQ(truck::eval_abs(curve, 50), 10);
}

}  // namespace
}  // namespace qv_vehicle
