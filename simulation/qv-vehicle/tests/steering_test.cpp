/*
 * Checks steering and drift by running single ticks on a rigid body, without a physics world, and
 * comparing the results with sums done by hand. The settings helpers fill in a few values and
 * constant curves, so that an expected number is a short product of them. SteeringState and
 * DriftState carry their past from tick to tick: where a test updates one state several times, the
 * order of its calls is part of the test. The drift updates also change the velocity or spin of
 * the body they are given.
 */
#include "qv-vehicle/steering.hpp"

#include <gtest/gtest.h>

#include "qv-vehicle/drift.hpp"
#include "test_car.hpp"

namespace qv_vehicle {
namespace {

constexpr float dt = 1.0f / 60;
constexpr float degree = 0.0174533f;

settings::Steering plain_steering() {
    settings::Steering section;
    section.max_steering_angle = 30;
    section.max_steering_rate = 120;
    section.max_counter_steering_rate = 200;
    section.max_steering_grip = 400;
    section.time_steering_to_sensitivity = flat(1);
    section.skid_angle_ratio_to_steering_in_factor = flat(1);
    section.skid_angle_ratio_to_counter_steering_factor = flat(1);
    return section;
}

TEST(Steering, GoesToTheAngleThatTheGripCanTurnAtThatSpeedAndBack) {
    const auto section = plain_steering();
    const SimpleBody body = moving_car({0, 0, 20});
    SteeringState state;
    SteeringInput input{.steer = 1, .speed_mph = 45, .dt = dt};

    state.update(section, input, body);
    EXPECT_NEAR(state.wheel_angle, 2 * degree, 1e-5);  // 120 degrees per second

    // Sixty ticks of 2 degrees would make 120, so a limit holds the angle. At 20 m/s the grip
    // allows atan(400 / 60 / 20), about 18.4 degrees, which is less than the 30 of
    // max_steering_angle.
    for (int tick = 0; tick < 60; ++tick) state.update(section, input, body);
    EXPECT_NEAR(state.wheel_angle, std::atan(400 * dt / 20), 1e-5);

    input.steer = 0;
    const float before = state.wheel_angle;
    state.update(section, input, body);
    EXPECT_NEAR(before - state.wheel_angle, 2 * degree, 1e-5);

    // Steering against the present wheel angle uses the counter steering rate: 200 / 60 = 3.33
    // degrees in this tick.
    input.steer = -1;
    const float back = state.wheel_angle;
    state.update(section, input, body);
    EXPECT_NEAR(back - state.wheel_angle, 200.0f / 60 * degree, 1e-5);
}

TEST(Steering, TurnsTheWheelsIntoASlide) {
    auto section = plain_steering();
    section.min_skid_angle_to_align_to_velocity = 10;
    section.max_skid_angle_to_align_to_velocity = 30;
    // A skid of 20 degrees lies at (20 - 10) / (30 - 10) = 0.5 between the limits, and the
    // straight curve passes that on: the wheels take half of the 20 degrees.
    section.skid_angle_ratio_to_match_velocity_curve = Curve({0, 1}, 1, 1);
    section.max_drift_base_steering_angle = 90;
    const SimpleBody sliding_left = moving_car({20 * std::sin(20 * degree), 0, 20 * std::cos(20 * degree)});
    const SteeringInput input{.speed_mph = 45, .dt = dt};

    SteeringState state;
    // The 10 degrees come in a single tick, where the steering rate would give 2, so aligning is
    // not held to that rate.
    state.update(section, input, sliding_left);
    EXPECT_NEAR(state.skid_angle, 20, 1e-3);
    EXPECT_NEAR(state.wheel_angle, -10 * degree, 1e-4);  // to +x, half way between the two limits

    section.only_align_wheels_once_countersteered = true;
    // The old state has its wheels turned already. A fresh one shows that, with this setting and
    // no steering input, they stay straight.
    state = {};
    state.update(section, input, sliding_left);
    EXPECT_EQ(state.wheel_angle, 0);
}

TEST(Steering, SlowsTheCarOnlyWhileItsTyresHold) {
    auto section = plain_steering();
    section.speed_to_max_steering_drag_curve = flat(2);
    section.time_steering_to_steering_drag_scale_curve = flat(1);
    SteeringState state;
    SteeringInput input{.steer = -0.5f, .speed_mph = 45, .dt = dt};
    // The drag points against the motion along +z; steering to the negative side does not flip it.
    const auto drag = state.update(section, input, moving_car({0, 0, 20})).drag;
    ASSERT_TRUE(drag);
    EXPECT_NEAR(drag->z, -2.2374146f, 1e-5);
    // With `sliding` set the result holds no drag at all, rather than a drag of zero.
    input.sliding = true;
    EXPECT_FALSE(state.update(section, input, moving_car({0, 0, 20})).drag);
}

TEST(Steering, AHitFromTheSideNudgesTheCarAway) {
    settings::Steering section;
    section.total_multiplier = 1;
    section.steer_away_angle = 10;
    section.kick_away_speed = 2;
    // Full effect for 0.1 s, then a decay: 0.3 s after the hit it is exp(-(0.3 - 0.1) / 0.2) =
    // exp(-1).
    section.hold_time = 0.1f;
    section.decay_time = 0.2f;
    section.hit_at_side = section.hit_at_30_deg_side_front = 1;
    // 45 degrees lies halfway between the settings for 30 and 60, hence (1 + 0.5) / 2 = 0.75 in
    // the table.
    section.hit_at_60_deg_front = 0.5f;
    section.effect_without_collision_speed = section.effect_without_persistent_steering = 1;
    // Lets the masses count: 750 kg hitting 1500 kg gives 2 * 750 / (750 + 1500) = 2/3.
    section.mass_difference_effect = 1;

    struct Case {
        const char* what;
        SideHit hit;
        // The share of the full 10 degrees and 2 m/s; positive pushes the car to +x.
        float effect;
    };
    const Case cases[] = {
        {"just now, from the right", {.since_right = 0, .lateral = -1}, 1},
        {"just now, from the left", {.since_left = 0, .lateral = 1}, -1},
        {"one time constant after the hold", {.since_right = 0.3f, .lateral = -1}, std::exp(-1.0f)},
        {"45 degrees from the front", {.since_right = 0, .lateral = -1, .longitudinal = 1}, 0.75f},
        {"by a car of half the mass", {.since_right = 0, .lateral = -1, .other_inverse_mass = 2.0f / 1500}, 2.0f / 3},
        {"long ago", {.since_right = 5, .lateral = -1}, 0},
    };
    for (const auto& [what, hit, effect] : cases) {
        float angle = 0;
        const auto nudge = steering::nudge(section, angle, hit, 1.0f / 1500, Axes{});
        EXPECT_NEAR(angle, -10 * effect, 1e-4) << what;
        // An empty nudge counts as no kick, which is a valid answer to a hit of 5 s ago.
        EXPECT_NEAR(nudge ? nudge->linear_velocity.x : 0, 2 * effect, 1e-5) << what;
    }
}

settings::Drift plain_drift() {
    settings::Drift section;
    section.rear_lat_slip_to_apply_dampening = 4;
    section.rear_lat_slip_to_apply_extra_torque = 4;
    section.at_speed_to_max_side_speed = flat(100);
    return section;
}

TEST(Drift, LastsUntilTheSlipFallsBelowHalfOfWhatBeganIt) {
    const auto section = plain_drift();
    DriftState state;
    const auto drifts = [&](float slip, float speed, bool forced = false) {
        // The body is new in each call, so its speed is the one asked for; the state is shared and
        // remembers the drift.
        SimpleBody body = moving_car({0, 0, speed});
        state.update(section, {.rear_slips = {slip, slip}, .grounded_wheels = 4, .forced = forced, .dt = dt}, body);
        return state.drifting;
    };
    // A slip of 3 is too little to begin a drift, but after the -5 it keeps one going, since the
    // end comes below 4 / 2 = 2. Swapping these calls would change their answers.
    EXPECT_FALSE(drifts(3, 20));
    EXPECT_FALSE(drifts(5, 4));  // too slow
    EXPECT_TRUE(drifts(-5, 20));
    EXPECT_TRUE(drifts(3, 20));
    EXPECT_FALSE(drifts(1.9f, 20));
    EXPECT_TRUE(drifts(0, 4, true));
}

TEST(Drift, CountsItsTimeAndTellsItsBeginningAndEnd) {
    const auto section = plain_drift();
    DriftState state;
    SimpleBody body = moving_car({0, 0, 20});
    const DriftInput drifting{.rear_slips = {5, 5}, .grounded_wheels = 4, .all_down_time = 1, .dt = dt};
    const DriftInput gripping{.grounded_wheels = 4, .all_down_time = 1, .dt = dt};

    state.update(section, gripping, body);
    EXPECT_FALSE(state.started || state.ended);
    for (int tick = 0; tick < 30; ++tick) state.update(section, drifting, body);
    // `started` still holds 30 ticks after the drift began, so it does not mark the first tick
    // alone.
    EXPECT_TRUE(state.started && !state.ended);
    EXPECT_NEAR(state.timer, 0.5f, 1e-5);
    state.update(section, gripping, body);
    EXPECT_TRUE(state.ended);
    // Below zero the timer counts the time since the end, while the 30 / 60 s of the drift move to
    // last_duration.
    EXPECT_NEAR(state.timer, -dt, 1e-6);
    EXPECT_NEAR(state.last_duration, 0.5f, 1e-5);
}

TEST(Drift, ThrottleWindsItUpAndSteeringTurnsTheCar) {
    auto section = plain_drift();
    section.skid_angle_to_gas_torque_curve = flat(3);
    section.skid_angle_to_steering_torque_curve = flat(2);
    section.skid_angle_to_counter_steering_torque_curve = flat(6);

    // Yaw after one tick in rad/s; the rear slides to -x, so the nose swings to +x.
    const auto yaw = [&](float steer, float throttle) {
        SimpleBody body = moving_car({-5, 0, 20});
        // A fresh state for each call, so that none inherits the drift of the one before.
        DriftState().update(
            section, {.steer = steer, .throttle = throttle, .rear_slips = {-5, -5}, .grounded_wheels = 4, .dt = dt},
            body);
        return body.spin.y;
    };
    EXPECT_NEAR(yaw(0, 1), 3 * dt, 1e-6);
    // Negative steer goes with the swing of the nose and uses the steering curve. Positive steer
    // works against it, so the counter steering curve applies with the other sign.
    EXPECT_NEAR(yaw(-1, 0), 2 * dt, 1e-6);
    EXPECT_NEAR(yaw(1, 0), -6 * dt, 1e-6);
}

TEST(Drift, HoldsTheSideSpeedDown) {
    auto section = plain_drift();
    const DriftInput input{.rear_slips = {8, 8}, .grounded_wheels = 4, .dt = dt};
    // Captures `section` by reference: the curves that are set between the calls below take
    // effect.
    const auto side_speed = [&] {
        SimpleBody body = moving_car({-8, 0, 20});
        DriftState().update(section, input, body);
        return body.velocity.x;
    };
    // 30 m/s2 over one tick takes 0.5 m/s off the 8.
    section.skid_angle_to_side_dampening_force = flat(30);
    EXPECT_NEAR(side_speed(), -7.5f, 1e-5);
    section.skid_angle_to_side_dampening_force = flat(-30);  // lets it slide faster
    EXPECT_NEAR(side_speed(), -8.5f, 1e-5);
    // 10 mph is 4.4694 m/s. The 8 m/s are cut to that within one tick, although the damping is
    // still negative.
    section.at_speed_to_max_side_speed = flat(10);  // mph
    EXPECT_NEAR(side_speed(), -4.4694f, 1e-3);
}

TEST(Drift, GivesBackTheSpeedThatTheCarHadBeforeIt) {
    auto section = plain_drift();
    section.speed_to_max_maintain_accel = flat(10);  // mph per second
    DriftState state;
    const DriftInput input{.throttle = 1, .rear_slips = {5, 5}, .grounded_wheels = 4, .dt = dt};
    SimpleBody body = moving_car({0, 0, 30});
    // The first update notes the 30 m/s to return to; the loss of 1 m/s is then made by hand.
    state.update(section, input, body);
    body.velocity.z = 29;
    // This update also speeds the body up, which the next check reads: 29 + 4.4694 / 60 = 29.0745.
    EXPECT_NEAR(state.update(section, input, body).maintain_acceleration, 4.4694f, 1e-3);
    EXPECT_NEAR(body.velocity.z, 29 + 4.4694f * dt, 1e-4);
}

}  // namespace
}  // namespace qv_vehicle
