/*
 * Drives a car in a small physical world and compares where it ends up with figures that can
 * mostly be worked out by hand. Lengths are in metres, y points up and an unturned car looks along
 * +z, which puts +x on its left. Sixty ticks make a second. Setting a body's velocity leaves the
 * wheels as they are, so many tests that start at speed set their spin as well. Tests that play
 * crashes step the world and update the car themselves, since that update takes a source of random
 * numbers.
 */
#include "qv-driving/car.hpp"

#include <gmock/gmock.h>

#include <cstring>
#include <limits>

#include "qv-base/fatal.hpp"
#include "qv-driving/body_adapter.hpp"
#include "qv-driving/orientation.hpp"
#include "test_track.hpp"

namespace qv_driving {
namespace {

using qv_math::Quat;
using qv_math::V3;
using qv_vehicle::RestEvent;

// The factor is pi / 180. 0 degrees looks along +z, 90 along +x and 180 along -z.
Quat heading(float degrees) {  // from +z towards +x
    const float radians = degrees * 0.017453293f;
    return frame_from_forward_up({std::sin(radians), 0, std::cos(radians)}, {0, 1, 0});
}

TEST(Car, ReadsTheWheelCentresOfItsOwnKindOfFileOnly) {
    // Writes twelve numbers whatever the count says, so that a wrong count is refused for itself
    // and not for a wrong length.
    const auto file = [](std::uint32_t version, std::uint32_t count) {
        demo::ByteBuilder out;
        out.u32(version).u32(count);
        for (int i = 0; i < 12; ++i) out.f32(static_cast<float>(i));
        return out.bytes;
    };
    demo::Bytes bytes = file(1, 4);
    const auto centres = wheel_centres(bytes);
    ASSERT_TRUE(centres);
    // The fourth wheel has the numbers at 9, 10 and 11.
    EXPECT_EQ((*centres)[3], V3(9, 10, 11));
    EXPECT_FALSE(wheel_centres(file(2, 4)));
    EXPECT_FALSE(wheel_centres(file(1, 3)));
    // One byte short is enough to be refused.
    bytes.pop_back();
    EXPECT_FALSE(wheel_centres(bytes));
}

TEST(Car, HasTheMassOfABoxOfItsSize) {
    const CarSpec spec = demo_car_spec();
    EXPECT_EQ(spec.hull_half_extents, V3(0.9f, 0.6f, 2));
    // A solid box has a twelfth of its mass times the squares of the two other full sides. Sides
    // of 1.8, 1.2 and 4 m have the squares 3.24, 1.44 and 16, and 1500 kg / 12 is 125.
    EXPECT_NEAR(spec.inertia.x, 125 * (16 + 1.44f), 0.1f);
    EXPECT_NEAR(spec.inertia.y, 125 * (16 + 3.24f), 0.1f);
    EXPECT_NEAR(spec.inertia.z, 125 * (3.24f + 1.44f), 0.1f);
    EXPECT_TRUE(spec.can_drive());
    // The first line alone makes it a car's text, but one without the numbers to drive by.
    EXPECT_FALSE(CarSpec::from_params(TextParams::parse("!directory: /Vehicles/Config").value()).can_drive());
}

TEST(Car, RefusesNumbersThatAreNone) {
    const float nan = std::numeric_limits<float>::quiet_NaN();
    // 1e30 is finite, so a test for finite numbers alone would let it through.
    for (const float bad : {nan, 1e30f}) {
        CarSpec spec = demo_car_spec();
        // The settings are shared and constant: the test changes a copy and puts it in their
        // place.
        auto settings = *spec.settings;
        settings.suspension.front_axle.wheel_radius = bad;
        spec.settings = std::make_shared<const qv_vehicle::VehicleSettings>(std::move(settings));
        EXPECT_EQ(spec.fault(), "Suspension/FrontAxle/WheelRadius is no sensible number");

        demo::ByteBuilder wheels;
        wheels.u32(1).u32(4);
        // Number 7 is the y of the third wheel.
        for (int i = 0; i < 12; ++i) wheels.f32(i == 7 ? bad : 1);
        EXPECT_FALSE(wheel_centres(wheels.bytes));
    }
}

TEST(Car, LooksWhereItsFramePoints) {
    struct Case {
        V3 forward, up, x, y, z;
    };
    // In turn: lengths other than 1, looking back, upside down, an up that leans forward, and no
    // forward at all, which falls back to +x.
    for (const Case& c : {Case{{0, 0, 2}, {0, 3, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}},
                          {{0, 0, -1}, {0, 1, 0}, {-1, 0, 0}, {0, 1, 0}, {0, 0, -1}},
                          {{1, 0, 0}, {0, -1, 0}, {0, 0, 1}, {0, -1, 0}, {1, 0, 0}},
                          {{0, 0, 1}, {0, 1, 1}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}},
                          {{}, {0, 1, 0}, {0, 0, -1}, {0, 1, 0}, {1, 0, 0}}}) {
        const Quat frame = frame_from_forward_up(c.forward, c.up);
        EXPECT_LT(length(frame.rotate({1, 0, 0}) - c.x), 1e-6f);
        EXPECT_LT(length(frame.rotate({0, 1, 0}) - c.y), 1e-6f);
        EXPECT_LT(length(frame.rotate({0, 0, 1}) - c.z), 1e-6f);
    }
}

// Four springs of 100 /s² carry the weight and the pressure of 5 m/s² on the 394.3 kg that move under each wheel.
TEST(Car, ParksOnItsSpringsAndStaysThere) {
    TestTrack track;
    track.run(120);
    // The load is 9.81 + 5 * 4 * 394.3 / 1500 = 15.07 m/s², and four springs of 100 give 400 /s²,
    // so the car sinks by 0.0377 m.
    EXPECT_NEAR(track.origin().y, -(9.81f + 5 * 4 * 394.3f / 1500) / 400, 2e-4f);

    std::vector<RestEvent> events;
    for (int i = 0; i < 120; ++i) {
        track.tick();
        if (track.status.rest != RestEvent::None) events.push_back(track.status.rest);
    }
    ASSERT_FALSE(events.empty());
    EXPECT_EQ(events.front(), RestEvent::Locked);
    // Locking happens once, at the start. From then on each event has to be that the car is held.
    events.erase(events.begin());
    EXPECT_THAT(events, testing::Each(RestEvent::Held));
    EXPECT_LT(length(track.origin() - V3{0, -0.0377f, 0}), 1e-3f);
    EXPECT_EQ(track.status.mph, 0);
}

TEST(Car, GivesWayToWhatPushesItSlowlyWhileItIsParked) {
    TestTrack track;
    track.run(300);
    // Keyframed, so the car cannot slow it down: at 0.3 m/s it covers 3 m in 600 ticks and ends at
    // z = 0.
    const auto pusher = track.world.add_body({.shape = {qv_physics::Box{{1, 1, 0.5f}}},
                                              .transform = {{}, {0, 1, 3}},
                                              .motion = qv_physics::MotionType::Keyframed,
                                              .filter_info = qv_vehicle::layer::keyframed});
    track.world.set_velocity(pusher, {0, 0, -0.3f}, {});
    track.run(600);
    EXPECT_NEAR(track.world.body(pusher).transform.p.z, 0, 0.01f);
    // The box reaches 0.5 m from its middle and the car 2 m, so the car should be near -2.5.
    EXPECT_LT(track.origin().z, -2.3f);  // half of both stands between their middles
}

TEST(Car, SpeedsUpAsItsEngineCurveSays) {
    TestTrack track;
    track.run(60);
    // The second round goes on from the first: 18.5 mph after one second of full throttle and
    // twice that after two.
    for (const float mph : {18.5f, 37.0f}) {
        track.run(60, {.throttle = 1});
        EXPECT_NEAR(track.status.forward_mph, mph, mph * 0.05f);
        EXPECT_EQ(track.status.grounded_wheels, 4);
    }
}

TEST(Car, PositiveSteerTurnsItToTheRight) {
    TestTrack track;
    track.run(180, {.throttle = 1});
    track.run(60, {.steer = 0.4f, .throttle = 1});
    // The car looks along +z, so its right is -x.
    EXPECT_LT(track.velocity().x, -1);
    EXPECT_LT(track.origin().x, -0.5f);
    EXPECT_GT(track.status.steering_angle, 0);
    EXPECT_EQ(track.status.grounded_wheels, 4);
}

TEST(Car, ClimbsARamp) {
    TestTrack track;
    // Rises by 10 m over 100 m from z = 20, so at z = 100 the ground is 8 m up.
    track.add(plate({{{-10, 0, 20}, {-10, 10, 120}, {10, 10, 120}, {10, 0, 20}}}, 5, 1));
    track.run(60);
    float mph = 0;
    while (track.origin().z < 100) {
        track.tick({.throttle = 1});
        // Compared with the tick before: the speed may waver by less than 1 mph, also where the
        // slope begins.
        ASSERT_GT(track.status.forward_mph, mph - 1);
        mph = track.status.forward_mph;
    }
    EXPECT_NEAR(track.origin().y, 8, 0.2f);
    EXPECT_GT(track.velocity().y, 2);
}

TEST(Car, KeepsItsLineOnARampThatItHitsStraight) {
    TestTrack track({0, 0, -40});
    // A slope of 0.3 whose surface is split into cells. Crossing their edges may not push the car
    // sideways.
    track.add(plate({{{-20, 0, 0}, {-20, 18, 60}, {20, 18, 60}, {20, 0, 0}}}, 6, 4));
    track.run(60);
    track.world.set_velocity(track.car.body(), {0, 0, 45}, {});
    // The same number as the body's speed in m/s, so that the wheels do not begin by dragging on
    // the ground.
    for (qv_vehicle::Wheel& wheel : track.car.sim().wheels) wheel.spin = 45;
    while (track.origin().z < 30) track.tick({.throttle = 0.3f});
    EXPECT_NEAR(track.origin().x, 0, 0.05f);
    EXPECT_NEAR(track.velocity().x, 0, 0.1f);
}

// What it loses is the speed straight into the ramp.
TEST(Car, RunsUpASteepRampWithoutLosingItsSpeed) {
    TestTrack track({0, 0, -100});
    track.add(plate({{{-10, 0, 0}, {-10, 30, 100}, {10, 30, 100}, {10, 0, 0}}}, 5, 1));
    track.run(60);
    track.world.set_velocity(track.car.body(), {0, 0, 45.6f}, {});  // 102 mph
    for (qv_vehicle::Wheel& wheel : track.car.sim().wheels) wheel.spin = 45.6f;
    while (track.origin().z < 20) track.tick({.throttle = 1});
    // The slope of 0.3 is an angle of 16.7 degrees. Of 102 mph the part along it is 102 * 0.958 =
    // 97.7, and the limit leaves a little for other losses.
    EXPECT_GT(track.status.mph, 94);
}

// Over the end of a ramp, with the throttle down: the wheels may not have run away from the car when it lands.
TEST(Car, LandsWithTheSpeedThatItHadInTheAir) {
    TestTrack track({0, 0, -60});
    track.add(plate({{{-10, 0, -40}, {-10, 3, -20}, {10, 3, -20}, {10, 0, -40}}}, 5, 1));
    track.run(60);
    track.world.set_velocity(track.car.body(), {0, 0, 30}, {});
    for (qv_vehicle::Wheel& wheel : track.car.sim().wheels) wheel.spin = 30;
    float in_air = 0, most = 0;
    for (int i = 0; i < 240; ++i) {
        track.tick({.throttle = 1});
        // Overwritten in each airborne tick, so that the last speed before landing remains.
        if (track.status.air_state == qv_vehicle::AirState::Airborne) in_air = most = track.velocity().z;
        if (in_air > 0) most = std::max(most, track.velocity().z - in_air);
        // Waits until all four wheels have been down for a moment, because a surge from wheels
        // that spin too fast would come after the first touch.
        if (in_air > 0 && track.status.grounded_wheels == 4 && track.car.sim().air.all_down_time > 0.1f) break;
    }
    // Still 0 if the car never took off, in which case the landing would prove nothing.
    ASSERT_GT(in_air, 20);
    EXPECT_NEAR(track.velocity().z, in_air, 2);
}

// With its nose at a wall and a wheel over the edge of a kerb it cannot go on, but it can go back.
TEST(Car, BacksAwayFromAWallWithAWheelInTheAir) {
    for (const float kerb : {0.12f, 0.3f}) {
        TestTrack track;
        track.add(plate({{{9, 0, 3}, {-9, 0, 3}, {-9, 4, 3}, {9, 4, 3}}}, 9, 2));
        // The kerb lies under the left side of the car alone, since it starts at x = 0.2, and it
        // reaches up to the wall.
        track.add(plate({{{0.2f, kerb, 0.5f}, {0.2f, kerb, 3}, {3, kerb, 3}, {3, kerb, 0.5f}}}, 1, 1));
        track.run(240, {.throttle = 1});
        // The nose is 2 m ahead of the origin, so at the wall at z = 3 the origin is near 1.
        ASSERT_LT(track.origin().z, 1.5f);
        // Held on from a standstill, the brake drives the car backwards.
        track.run(240, {.brake = 1});
        EXPECT_LT(track.origin().z, -3) << kerb;
    }
}

// As a driver does after the finish. On a slope the brakes hold the car too.
TEST(Car, StandsStillWithBothBrakesOn) {
    for (const float slope : {0.0f, 0.1f}) {
        TestTrack track({0, 0, 100}, heading(180));
        if (slope > 0)
            track.add(
                plate({{{-50, 0.1f, 0}, {-50, 0.1f + 200 * slope, 200}, {50, 0.1f + 200 * slope, 200}, {50, 0.1f, 0}}},
                      5, 10));
        // The slope starts 0.1 m above the ground, so at z = 100 it is 10.1 m up and the car is
        // set down 0.1 m above it, looking downhill.
        track.car.respawn(track.world, {0, 100 * slope + 0.2f, 100}, heading(180));
        const CarControls out_of_race{.brake = 1, .handbrake = true};
        // Two seconds to settle. The ten seconds after that are what is measured, so a slow creep
        // would show.
        track.run(120, out_of_race);
        const V3 place = track.origin();
        track.run(600, out_of_race);
        EXPECT_LT(length(track.origin() - place), 0.1f) << slope;
    }
}

TEST(Car, PushesAnotherCarAndNeverDrivesThroughIt) {
    TestTrack track;
    // Half a metre to the side, so that the hit is not quite central.
    Car other = Car::spawn(track.world, demo_car_spec(), {0.5f, 0, 15}, {});
    track.run(30);
    track.world.set_velocity(track.car.body(), {0, 0, 20}, {});
    float nearest = 15;
    for (int i = 0; i < 90; ++i) {
        track.tick();
        // The track does not know this car, so it has to be updated here.
        other.update(track.world, {}, track);
        nearest = std::min(nearest, length(other.origin(track.world) - track.origin()));
    }
    // Two halves of 2 m make 4 m between the middles. Less would mean that the hulls overlap.
    EXPECT_GT(nearest, 3.9f) << "they are 4 m long";
    EXPECT_GT(other.origin(track.world).z, 20);
    // Much of the 20 m/s has to have gone over to the other car.
    EXPECT_LT(track.velocity().z, 13);
}

TEST(Car, DrivesOnAfterControlsThatMakeNoSense) {
    constexpr float nan = std::numeric_limits<float>::quiet_NaN();
    TestTrack track;
    track.run(60, {.steer = nan, .throttle = nan, .brake = nan, .handbrake = true, .handbrake_pull = nan});
    // Had a value that is no number got into the car's state, it would still be there now and the
    // speed would fail the comparison.
    track.run(120, {.throttle = 1});
    EXPECT_GT(track.velocity().z, 8);
}

// The wall consists of cells of 2 m: at none of their seams may the hull catch.
TEST(Car, SlidesAlongASmoothWallAndKeepsItsSpeed) {
    for (const float angle : {2.0f, 10.0f, 20.0f}) {
        TestTrack track({5, 0, -200}, heading(angle));
        track.add(plate({{{8, 0, -300}, {8, 0, 300}, {8, 4, 300}, {8, 4, -300}}}, 300, 2), 0);
        track.run(60);
        const V3 nose = heading(angle).rotate({0, 0, 1});
        track.world.set_velocity(track.car.body(), nose * 30, {});
        for (qv_vehicle::Wheel& wheel : track.car.sim().wheels) wheel.spin = 30;

        float slowest = 30;
        int touched = 0;  // ticks
        for (int i = 0; i < 300; ++i) {
            track.tick({.throttle = 0.2f});
            slowest = std::min(slowest, track.velocity().z);
            // Counts ticks with contact, so that the test cannot pass by missing the wall. At 2
            // degrees the car nears it at just 1.05 m/s.
            touched += track.car.sim().since_contact == 0;
            // The wall stands at x = 8: an origin beyond it has gone through.
            ASSERT_LT(track.origin().x, 8) << angle;
            // Catches a car that climbs the wall or is pressed into the ground.
            ASSERT_LT(std::abs(track.origin().y), 0.2f) << angle;
        }
        EXPECT_GT(touched, 0) << angle;
        // What should last is the part of the speed along the wall. At 20 degrees that is 28.2
        // m/s, so the limit is 25.4.
        EXPECT_GT(slowest, 0.9f * 30 * nose.z) << angle;
    }
}

// A hit that is not head-on turns the car along the wall, also when it makes it drift, and does not throw it back.
TEST(Car, DrivesOnAlongAWallThatItHits) {
    for (const float angle : {25.0f, 30.0f, 40.0f, 55.0f}) {
        TestTrack track({0, 0, -200}, heading(angle));
        track.add(plate({{{8, 0, -300}, {8, 0, 300}, {8, 4, 300}, {8, 4, -300}}}, 30, 2));
        track.run(60);
        track.world.set_velocity(track.car.body(), heading(angle).rotate({0, 0, 1}) * 25, {});
        for (qv_vehicle::Wheel& wheel : track.car.sim().wheels) wheel.spin = 25;
        track.run(180, {.throttle = 1});

        const V3 nose = track.world.body(track.car.body()).transform.q.rotate({0, 0, 1});
        // Near 0 means that the nose points along the wall, whatever the angle of the hit was.
        EXPECT_NEAR(nose.x, 0, 0.1f) << angle;
        EXPECT_GT(track.velocity().z, 10) << angle;
        // With its side 0.9 m from its middle, a car that touches the wall is near x = 7. Below 6
        // it has been thrown off.
        EXPECT_GT(track.origin().x, 6) << angle;
    }
}

// As on the outside of a fast bend where the road falls away.
TEST(Car, FallsBesideAWallThatItIsPressedAgainst) {
    TestTrack track({7, 10, -100});
    track.add(plate({{{8, 0, -300}, {8, 0, 300}, {8, 20, 300}, {8, 20, -300}}}, 300, 10));
    track.world.set_velocity(track.car.body(), {0, 0, 30}, {});
    for (int i = 0; i < 60; ++i) {
        // Pushes towards the wall, and is given again before each tick to keep up the pressure.
        track.world.apply_force(track.car.body(), {100'000, 0, 0});
        track.tick();
    }
    EXPECT_EQ(track.car.sim().since_contact, 0);
    // A free fall of one second covers 9.81 / 2 m. Friction at the wall may not hold the car up
    // noticeably.
    EXPECT_NEAR(track.origin().y, 10 - 9.81f / 2, 0.3f);
}

TEST(Car, NotesItsPoseForARewind) {
    TestTrack track({10, 0, 20}, heading(90));
    track.run(10);
    qv_rewind::VehicleFrame frame;
    track.car.capture(track.world, 2, frame);
    EXPECT_EQ(frame.positions[2], track.origin());
    EXPECT_LT(length(frame.orientations[2].rotate({0, 0, 1}) - V3{1, 0, 0}), 1e-3f);
    // Has to be alive for the check below: while it is, a fatal error is thrown instead of ending
    // the program.
    const qv_base::FatalThrows throws;
    // Slot 32 lies beyond the frame's places for vehicles.
    EXPECT_THROW(track.car.capture(track.world, 32, frame), qv_base::FatalError);
}

TEST(Car, StaysWhereItIsPutBack) {
    TestTrack track;
    track.run(300);
    // The car must be at rest first, so that the test also shows that putting it back releases it.
    ASSERT_EQ(track.status.rest, RestEvent::Held);
    const V3 place{40, 0, 60};
    track.car.respawn(track.world, place, heading(90));
    EXPECT_EQ(track.velocity(), V3());
    track.run(60);
    EXPECT_LT(length(track.origin() - place), 0.05f);
    track.run(60, {.throttle = 1});
    EXPECT_GT(track.velocity().x, 7);
}

// In a race that plays crashes. The car is so fast that it never overlaps the wall.
TEST(Car, IsWreckedByAWallAndMendedWhenItIsPutBack) {
    TestTrack track({0, 0, 50});
    track.add(plate({{{60, 0, 60}, {-60, 0, 60}, {-60, 4, 60}, {60, 4, 60}}}, 60, 2));
    track.car.enable_contacts(track.world);
    track.car.enable_crash(std::make_shared<const qv_vehicle::CrashConfig>());
    // 42 m/s is 0.7 m in a tick. The nose starts 8 m before the wall, so the hit comes after about
    // 12 ticks, well within the limit of 30.
    track.world.set_velocity(track.car.body(), {0, 0, 42}, {});

    qv_vehicle::CrashRandom random;
    int ticks = 0;
    for (; track.status.rest != RestEvent::Crashing; ++ticks) {
        ASSERT_LT(ticks, 30);
        track.world.step();
        track.status = track.car.update_with_crash(track.world, {}, track, random);
    }
    // The origin of a car that stopped at the wall is 2 m before z = 60.
    EXPECT_NEAR(track.origin().z, 58, 1);

    for (int i = 0; i < 300; ++i) {
        track.world.step();
        track.status = track.car.update_with_crash(track.world, {.throttle = 1}, track, random);
    }
    EXPECT_LT(track.status.mph, 1) << "nobody drives a wreck";

    track.car.respawn(track.world, {}, {});
    track.run(120);
    EXPECT_EQ(track.status.air_state, qv_vehicle::AirState::Grounded);
    // The depth to which the springs sink depends on the load, so the old depth shows that the
    // wreck's changes to the body are undone.
    EXPECT_NEAR(track.origin().y, -0.0377f, 3e-4f) << "as heavy as before";
}

TEST(Car, IsAWreckOnItsRoofAndOnItsSide) {
    for (const V3& up : {V3{0, -1, 0}, V3{1, 0, 0}}) {
        TestTrack track;
        track.car.enable_contacts(track.world);
        track.car.enable_crash(std::make_shared<const qv_vehicle::CrashConfig>());
        // Dropped from 2 m, once with its up pointing down and once with it pointing sideways.
        track.car.respawn(track.world, {0, 2, 0}, frame_from_forward_up({0, 0, 1}, up));
        qv_vehicle::CrashRandom random;
        for (int i = 0; i < 360 && !track.car.sim().crashing(); ++i) {
            track.world.step();
            track.car.update_with_crash(track.world, {}, track, random);
        }
        EXPECT_TRUE(track.car.sim().crashing()) << up.x;
    }
}

// Also a car that glides over low edges. It moves by a sixth of a metre in a tick.
TEST(Car, IsNotSwallowedAndThrownBackByAWall) {
    for (const float speed : {5.0f, 10.0f, 15.0f}) {
        TestTrack track;
        track.add(plate({{{60, 0, 20}, {-60, 0, 20}, {-60, 4, 20}, {60, 4, 20}}}, 60, 2));
        track.car.enable_contacts(track.world);
        track.run(30);
        track.world.set_velocity(track.car.body(), {0, 0, speed}, {});
        float farthest = 0, fastest = 0, back = 0;
        for (int i = 0; i < 240; ++i) {
            track.tick({.throttle = 0.5f});
            // Adds the 2 m from the origin to the nose, which may go 0.2 m into the wall at most.
            farthest = std::max(farthest, track.origin().z + 2);
            fastest = std::max(fastest, track.velocity().z);
            back = std::min(back, track.velocity().z);
        }
        EXPECT_LT(farthest, 20.2f) << speed;
        // The car may bounce back, but at less than a quarter of the highest speed it had.
        EXPECT_GT(back, -0.25f * fastest) << speed;
    }
}

TEST(Car, ComesBackFromOutsideTheWorld) {
    TestTrack track({0, 0, 0});
    track.car.respawn(track.world, {5000, 0, 0}, {});
    // The car is updated out there too, so whatever state that leaves behind must be gone after it
    // is put back.
    track.tick();
    track.tick();
    track.car.respawn(track.world, {}, {});
    track.run(60);
    track.run(60, {.throttle = 1});
    EXPECT_GT(track.status.forward_mph, 15);
}

TEST(Car, DrivesOnFromAMomentThatItIsWoundBackTo) {
    TestTrack track;
    const CarControls bend{.steer = 0.5f, .throttle = 1};
    track.run(200, bend);
    // The moment is handed back together with a pose, so the pose is kept beside it.
    const qv_math::Tf place{track.world.body(track.car.body()).transform.q, track.origin()};
    const DrivingMoment moment = track.car.moment(track.world);
    track.run(60, bend);
    const V3 first = track.origin();
    // Brings the car into quite another state, so that anything the moment does not restore would
    // show in the second drive.
    track.run(100, {.brake = 1});

    track.car.wind_back(track.world, place, moment);
    EXPECT_LT(length(track.origin() - place.p), 0.0001f);
    track.run(60, bend);
    // The same controls for the same 60 ticks have to lead to the same place, to within a
    // centimetre.
    EXPECT_LT(length(track.origin() - first), 0.01f);
}

TEST(Car, ShowsItsBodyToTheCrashMachine) {
    TestTrack track;
    V3 center_of_mass = track.car.center_of_mass();
    BodyAdapter body(track.world, track.car.body(), center_of_mass);
    const qv_math::Aabb hull = body.shape_bounds();
    EXPECT_LT(length(hull.half_extents() - track.car.spec().hull_half_extents), 1e-5f);
    // The one is the inverse of the other, so their product is 1.
    EXPECT_NEAR(body.inverse_inertia_diagonal().x * track.car.spec().inertia.x, 1, 1e-5f);
    body.set_linear_velocity({0, 0, 10});
    // 6 /s over a sixtieth of a second takes a tenth, so 10 m/s become 9.
    body.set_damping(6, 0);  // a tenth in a step
    track.world.step();
    EXPECT_NEAR(track.velocity().z, 9, 0.05f);
}

TEST(Car, DrivesOnWhereItsCrashIsEnded) {
    TestTrack track;
    const auto config = std::make_shared<qv_vehicle::CrashConfig>();
    config->modes[qv_vehicle::crash_mode::crushed].min_speed_fraction = 0;
    track.car.enable_crash(config);
    qv_vehicle::CrashRandom random;
    const auto run = [&](int ticks) {
        while (ticks-- > 0) {
            track.world.step();
            track.status = track.car.update_with_crash(track.world, {.throttle = 1}, track, random);
        }
    };
    run(60);
    EXPECT_THAT(track.status.rays_hit, testing::Each(true));
    EXPECT_THAT(track.status.grounded, testing::Each(true));
    // Set by hand in place of a real collision; the next updates take it up and start the crash.
    track.car.sim().blow = qv_vehicle::CrashBlow{.cause = qv_vehicle::CrashCause::Crushed};
    run(60);
    EXPECT_TRUE(track.car.sim().crashing());
    EXPECT_NEAR(track.status.mph, 0, 1);
    // Ends the crash where the car stands, without a new pose. After that the throttle has to work
    // again.
    track.car.reset_mode(track.world);
    run(120);
    EXPECT_FALSE(track.car.sim().crashing());
    EXPECT_GT(track.status.forward_mph, 15);

    // Taken before the blow is set. Winding back has to drop the blow before an update can act on
    // it.
    const DrivingMoment moment = track.car.moment(track.world);
    track.car.sim().blow = qv_vehicle::CrashBlow{.cause = qv_vehicle::CrashCause::Crushed};
    track.car.wind_back(track.world, {{}, track.origin()}, moment);
    run(1);
    EXPECT_FALSE(track.car.sim().crashing()) << "what hit it while its past was shown is undone";
}

// A hull that is told to meet nothing has to go through the world's next contacts before it counts for the car as well.
TEST(Car, JudgesItsContactsAgainWhenItIsAskedTo) {
    for (const bool judging : {false, true}) {
        TestTrack track;
        track.add(plate({{{60, 0, 3}, {-60, 0, 3}, {-60, 4, 3}, {60, 4, 3}}}, 60, 2));
        track.car.enable_contacts(track.world);
        track.run(120, {.throttle = 1});
        // The car leans on the wall at z = 3, so its last contact is recent.
        ASSERT_LT(track.car.sim().since_contact, 0.1f);
        track.car.judging = judging;
        track.car.sim().hull_filter.meets_nothing = true;
        // Time for the changed filter to reach the world's contacts.
        track.run(2, {.throttle = 1});
        const float before = track.car.sim().since_contact;
        track.run(1, {.throttle = 1});
        // The time since the last contact grows when the car judges again that it touches nothing.
        // Otherwise the old contacts go on counting.
        EXPECT_EQ(track.car.sim().since_contact > before, judging);
    }
}

TEST(Car, KnowsTheBarrierThatItHasHit) {
    const qv_vehicle::Piece barrier{.type = qv_vehicle::Piece::Type::Barrier, .live = true};
    TestTrack track;
    track.world.add_body({.shape = {qv_physics::Box{{5, 1, 1}}},
                          .transform = {{}, {0, 1, 6}},
                          .filter_info = qv_vehicle::layer::environment,
                          .user_word = barrier.word()});
    track.run(120, {.throttle = 0.5f});
    const qv_vehicle::HullHits& hits = track.car.sim().hull_hits;
    // The box is 1 m deep to either side of z = 6, so the face towards the car is at 5, and its
    // normal points back along -z.
    EXPECT_NEAR(hits.barrier_point.z, 5, 0.1f);
    EXPECT_LT(hits.barrier_normal.z, -0.9f);
}

TEST(Car, DrivesTheSameWayEveryTime) {
    const auto drive = [] {
        TestTrack track;
        // Positive steer leads towards -x, where this wall stands, so the drive can include
        // contacts as well as a bend and the handbrake.
        track.add(plate({{{-20, 0, 300}, {-20, 0, -300}, {-20, 4, -300}, {-20, 4, 300}}}, 30, 1));
        std::string bytes;
        for (int i = 0; i < 480; ++i) {
            track.tick({.steer = i < 200 ? 0 : 0.4f, .throttle = 1, .handbrake = i > 400});
            const qv_math::Tf& pose = track.world.body(track.car.body()).transform;
            // The bytes of each pose are kept, not rounded numbers: a difference in the last bit
            // of one tick is enough to fail.
            bytes.append(reinterpret_cast<const char*>(&pose), sizeof pose);
        }
        return bytes;
    };
    EXPECT_EQ(drive(), drive());
}

}  // namespace
}  // namespace qv_driving
