/*
 * Runs the vehicle model tick by tick on a level road and checks how it behaves over seconds:
 * parked, held, steered, crashed or stuck. The fixture does the work of a physics engine, moving
 * the body before VehicleSim::step changes its velocity and reports a RestEvent. Tests act on the
 * model by writing to its members between ticks. A crash needs both a CrashMachine in the sim and
 * a CrashContext handed to the tick.
 */
#include "qv-vehicle/sim.hpp"

#include <gmock/gmock.h>

#include "test_car.hpp"

namespace qv_vehicle {
namespace {

struct EmptyWorld final : CornerWorld {
    std::optional<V3> cast(const V3&, const V3&) const override { return {}; }
};

// The whole model of the test car on a level road, without a physics world.
class SimTest : public testing::Test {
protected:
    static constexpr float dt = 1 / 60.0f;

    // The result is shared and const, so a test that wants other values copies it, changes the
    // copy and puts that into sim.settings.
    static std::shared_ptr<const VehicleSettings> settings() {
        VehicleSettings car = test_car_settings();
        car.handling_modifiers.friction.fill(1);
        car.chassis.chassis_length_for_inertia = 4;
        car.chassis.chassis_width_for_inertia = 1.8f;
        car.drift.rear_lat_slip_to_apply_dampening = car.drift.rear_lat_slip_to_apply_extra_torque = 10;
        car.collision.environment_forward_speed_change = 30;
        car.collision.environment_lateral_speed_change = 30;
        return std::make_shared<const VehicleSettings>(std::move(car));
    }

    SimTest() { sim.place(body, test_car_hubs); }

    // Gravity goes into the velocity first and the moved body is what the suspension is prepared
    // with. That must come before the step, because the road hits are made from the prepared
    // suspension.
    RestEvent tick(const Controls& controls = {}, const CrashContext* crash = nullptr) {
        body.velocity.y -= 9.81f * dt;
        body.position += body.velocity * dt;
        body.set_orientation(body.rotation.integrate(body.spin, dt));
        sim.suspension.prepare(sim.settings->suspension, body);
        last = sim.step({.body = body,
                         .controls = controls,
                         .hits = hits_on_level_road(sim.suspension),
                         .clearance = {},
                         .crash = crash,
                         .dt = dt});
        return last.rest;
    }

    std::vector<RestEvent> ticks(int count, const Controls& controls = {}) {
        std::vector<RestEvent> events;
        while (count-- > 0) events.push_back(tick(controls));
        return events;
    }

    SimpleBody body = test_car_body();
    VehicleSim sim{settings()};
    StepResult last;
};

TEST_F(SimTest, NailsAParkedCarToItsPlaceUntilItIsDriven) {
    // 300 ticks are five seconds, and the lock may not come before index 180, which is three. Once
    // locked, the place must stay exactly equal, although each tick still adds gravity.
    const std::vector<RestEvent> parked = ticks(300);
    const auto locked = std::ranges::find(parked, RestEvent::Locked);
    ASSERT_NE(locked, parked.end());
    EXPECT_GE(locked - parked.begin(), 180);
    EXPECT_THAT(std::vector(locked + 1, parked.end()), testing::Each(RestEvent::Held));
    const V3 place = body.position;
    ticks(60);
    EXPECT_EQ(body.position, place);

    EXPECT_EQ(tick({.throttle = 1}), RestEvent::Released);
    EXPECT_EQ(tick({.throttle = 1}), RestEvent::None);
    ticks(60, {.throttle = 1});
    EXPECT_GT(body.velocity.z, 5);
}

TEST_F(SimTest, HoldKeepsTheCarWhereItStands) {
    ticks(60);
    sim.hold = true;
    ticks(120, {.throttle = 1});
    EXPECT_NEAR(body.position.z, 0, 0.01f);
    // Full throttle would release a car that is merely parked; `hold` outranks it.
    EXPECT_EQ(tick({.throttle = 1}), RestEvent::Held);
}

// What holds a car on a slope may not hold one that lies on its side.
TEST_F(SimTest, FallsOnItsSideAsFastAsOnItsWheels) {
    body.set_orientation(tyre::axis_angle_quat({0, 0, 1}, 1.5f));
    body.set_position({0, 5, 0});
    // The fixture placed the body upright, so the model has to be placed again after the body is
    // moved by hand.
    sim.place(body, test_car_hubs);
    ticks(10);
    EXPECT_NEAR(body.velocity.y, -9.81f * 10 * dt, 0.01f);
}

// Also with wheels that follow the driver only after a while.
TEST_F(SimTest, FollowsSmallCorrections) {
    auto car = std::make_shared<VehicleSettings>(*settings());
    car->steering.max_steering_rate = 100;
    car->steering.max_steering_angle = 30;
    car->steering.speed_to_additional_steering_angle = flat(20);
    car->steering.time_steering_to_sensitivity = Curve({0, 1}, 1, 1);
    sim.settings = car;
    ticks(60, {.steer = 0.05f});
    // 0.05 of the 20 degrees from the speed curve is 1 degree, or 0.01745 rad. The same share of
    // the 30 would be 0.026 and fail.
    EXPECT_NEAR(sim.steering.wheel_angle, 0.0175f, 1e-4f);
}

TEST_F(SimTest, StartsAnewWhereItIsPlaced) {
    ticks(300);
    ASSERT_TRUE(sim.rest_lock.locked);
    body = test_car_body();
    body.set_position({50, 0, 0});
    sim.place(body, test_car_hubs);
    tick();
    EXPECT_NEAR(body.origin().x, 50, 1e-3f) << "not back to where it was parked";
    EXPECT_FALSE(sim.rest_lock.locked);
}

TEST_F(SimTest, HasCommonWheelsWhenItsOwnAreUnknown) {
    sim.place(body, {});
    EXPECT_FLOAT_EQ(sim.suspension.wheelbase, 2.63f);
    EXPECT_FLOAT_EQ(sim.suspension.track, 1.78f);
}

// A hard hit on the nose wrecks the car, but only in a race that plays crashes.
TEST_F(SimTest, CrashesWhenItHitsTheLevelTooHard) {
    const EmptyWorld world;
    CrashRandom random;
    const CrashContext context{world, random};
    // An event lasts for one tick, so each test of a hit has to push it again. The car runs at 20
    // straight against the normal.
    const auto hit_wall = [&] {
        sim.contacts.events.push_back({.layer = layer::environment,
                                       .position = {0, 0.8f, 2},
                                       .normal = {0, 0, -1},
                                       .velocities = {.car = {0, 0, 20}, .other = {}}});
    };
    ticks(60);
    hit_wall();
    EXPECT_EQ(tick({}, &context), RestEvent::None);

    // The hit before this had a context but no CrashMachine and did nothing. The quiet tick that
    // follows shows that it was not saved up either.
    sim.crash = CrashMachine{std::make_shared<const CrashConfig>(), {}};
    tick({}, &context);
    EXPECT_FALSE(sim.crashing());
    hit_wall();
    EXPECT_EQ(tick({}, &context), RestEvent::Crashing);
    EXPECT_EQ(sim.air.state, AirState::Crashing);
    sim.place(body, test_car_hubs);
    EXPECT_FALSE(sim.crashing());
}

// Power plays and other drivers wreck a car by a blow; it needs no contact.
TEST_F(SimTest, ABlowFromOutsideWrecksTheCar) {
    const EmptyWorld world;
    CrashRandom random;
    const CrashContext context{world, random};
    CrashConfig config;
    // The row is emptied and then given a single weight, so whatever the random numbers are, the
    // draw can only end in `remote`.
    config.selection[static_cast<std::size_t>(CrashCause::Crushed) + 6] = {};  // of computer drivers: none but this
    config.selection[static_cast<std::size_t>(CrashCause::Crushed) + 6][crash_mode::remote] = 1;
    // The car is standing when the blow comes, so no mode may ask for speed.
    for (crash::Mode& mode : config.modes) mode.min_speed_fraction = 0;
    sim.crash = CrashMachine{std::make_shared<const CrashConfig>(config), {}};
    for (const auto& [human, mode] : {std::pair{true, crash_mode::crushed}, {false, crash_mode::remote}}) {
        sim.influence.human = human;
        sim.place(body, test_car_hubs);
        ticks(60);
        sim.blow = CrashBlow{.cause = CrashCause::Crushed};
        EXPECT_EQ(tick({}, &context), RestEvent::Crashing);
        EXPECT_EQ(sim.crash->state.mode, mode);
    }
    sim.place(body, test_car_hubs);
    sim.blow = CrashBlow{.cause = CrashCause::Crushed};
    tick();  // no race that plays crashes: the blow is over
    tick({}, &context);
    EXPECT_FALSE(sim.crashing());
}

TEST_F(SimTest, KnowsWhenItIsStuck) {
    sim.influence.looks_for_stuck = true;
    ticks(60);
    for (SuspendedWheel& wheel : sim.suspension.wheels) wheel.ray_enabled = false;
    body.set_position({0, 0, 0});
    const auto hang = [&](int count) {
        for (int i = 0; i < count; ++i) {
            // This cancels the gravity that tick() adds, so the body reaches the step with no
            // velocity at all.
            body.velocity = {0, 9.81f * dt, 0};  // on something that holds it
            tick({.throttle = 1});
        }
    };
    // 290 ticks are 4.83 s and 20 more make 5.17 s, so the limit lies between the two. With the 60
    // ticks before and the one after, the count ends at 371.
    hang(290);
    EXPECT_FALSE(sim.stuck);
    hang(20);
    EXPECT_TRUE(sim.stuck);
    sim.influence.looks_for_stuck = false;
    hang(1);
    EXPECT_FALSE(sim.stuck);
    EXPECT_EQ(sim.ticks, 371u);
    EXPECT_NEAR(sim.time_driven, 371 * dt, 1e-3f);
}

// The damping of 0.5 takes half of 20, which is 10, on the first tick. The second comes 1/60 s
// later, well inside the time of 1 s, and must take nothing more.
TEST_F(SimTest, ANemesisTakesSpeedOnce) {
    VehicleSettings car = *settings();
    car.collision.damping_on_nemesis_collision = 0.5f;
    car.collision.time_to_apply_increased_damping_on_nemesis_collision = 1;
    sim.settings = std::make_shared<const VehicleSettings>(car);
    ticks(60);
    body.velocity = {0, 0, 20};
    sim.influence.nemesis_hit = true;
    tick({.throttle = 0.2f});
    EXPECT_NEAR(last.collision.speed_lost, 10, 0.5f);
    EXPECT_TRUE(last.collision.nemesis_timer);
    tick({.throttle = 0.2f});
    EXPECT_NEAR(last.collision.speed_lost, 0, 1e-3f);
}

}  // namespace
}  // namespace qv_vehicle
