#include "qv-driving/car.hpp"

#include <gmock/gmock.h>

#include <cstring>

#include "qv-base/fatal.hpp"
#include "qv-driving/orientation.hpp"
#include "test_track.hpp"

namespace qv_driving {
namespace {

using qv_math::Quat;
using qv_math::V3;
using qv_vehicle::RestEvent;

Quat heading(float degrees) {  // from +z towards +x
    const float radians = degrees * 0.017453293f;
    return frame_from_forward_up({std::sin(radians), 0, std::cos(radians)}, {0, 1, 0});
}

TEST(Car, ReadsTheWheelCentresOfItsOwnKindOfFileOnly) {
    const auto file = [](std::uint32_t version, std::uint32_t count) {
        demo::ByteBuilder out;
        out.u32(version).u32(count);
        for (int i = 0; i < 12; ++i) out.f32(static_cast<float>(i));
        return out.bytes;
    };
    demo::Bytes bytes = file(1, 4);
    const auto centres = wheel_centres(bytes);
    ASSERT_TRUE(centres);
    EXPECT_EQ((*centres)[3], V3(9, 10, 11));
    EXPECT_FALSE(wheel_centres(file(2, 4)));
    EXPECT_FALSE(wheel_centres(file(1, 3)));
    bytes.pop_back();
    EXPECT_FALSE(wheel_centres(bytes));
}

TEST(Car, HasTheMassOfABoxOfItsSize) {
    const CarSpec spec = demo_car_spec();
    EXPECT_EQ(spec.hull_half_extents, V3(0.9f, 0.6f, 2));
    EXPECT_NEAR(spec.inertia.x, 125 * (16 + 1.44f), 0.1f);
    EXPECT_NEAR(spec.inertia.y, 125 * (16 + 3.24f), 0.1f);
    EXPECT_NEAR(spec.inertia.z, 125 * (3.24f + 1.44f), 0.1f);
    EXPECT_TRUE(spec.can_drive());
    EXPECT_FALSE(CarSpec::from_params(TextParams::parse("!directory: /Vehicles/Config").value()).can_drive());
}

TEST(Car, LooksWhereItsFramePoints) {
    struct Case {
        V3 forward, up, x, y, z;
    };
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
    EXPECT_NEAR(track.origin().y, -(9.81f + 5 * 4 * 394.3f / 1500) / 400, 2e-4f);

    std::vector<RestEvent> events;
    for (int i = 0; i < 120; ++i) {
        track.tick();
        if (track.status.rest != RestEvent::None) events.push_back(track.status.rest);
    }
    ASSERT_FALSE(events.empty());
    EXPECT_EQ(events.front(), RestEvent::Locked);
    events.erase(events.begin());
    EXPECT_THAT(events, testing::Each(RestEvent::Held));
    EXPECT_LT(length(track.origin() - V3{0, -0.0377f, 0}), 1e-3f);
    EXPECT_EQ(track.status.mph, 0);
}

TEST(Car, SpeedsUpAsItsEngineCurveSays) {
    TestTrack track;
    track.run(60);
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
    EXPECT_LT(track.velocity().x, -1);
    EXPECT_LT(track.origin().x, -0.5f);
    EXPECT_GT(track.status.steering_angle, 0);
    EXPECT_EQ(track.status.grounded_wheels, 4);
}

TEST(Car, ClimbsARamp) {
    TestTrack track;
    track.add(plate({{{-10, 0, 20}, {-10, 10, 120}, {10, 10, 120}, {10, 0, 20}}}, 5, 1));
    track.run(60);
    float mph = 0;
    while (track.origin().z < 100) {
        track.tick({.throttle = 1});
        ASSERT_GT(track.status.forward_mph, mph - 1);
        mph = track.status.forward_mph;
    }
    EXPECT_NEAR(track.origin().y, 8, 0.2f);
    EXPECT_GT(track.velocity().y, 2);
}

// The wall consists of cells of 2 m: at none of their seams may the hull catch.
TEST(Car, SlidesAlongAWallAndKeepsItsSpeed) {
    for (const float angle : {2.0f, 10.0f, 20.0f}) {
        TestTrack track({5, 0, -200}, heading(angle));
        track.add(plate({{{8, 0, -300}, {8, 0, 300}, {8, 4, 300}, {8, 4, -300}}}, 300, 2));
        track.run(60);
        const V3 nose = heading(angle).rotate({0, 0, 1});
        track.world.set_velocity(track.car.body(), nose * 30, {});
        for (qv_vehicle::Wheel& wheel : track.car.sim().wheels) wheel.spin = 30;

        float slowest = 30;
        int touched = 0;  // ticks
        for (int i = 0; i < 300; ++i) {
            track.tick({.throttle = 0.2f});
            slowest = std::min(slowest, track.velocity().z);
            touched += track.car.sim().since_contact == 0;
            ASSERT_LT(track.origin().x, 8) << angle;
            ASSERT_LT(std::abs(track.origin().y), 0.2f) << angle;
        }
        EXPECT_GT(touched, 0) << angle;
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
        EXPECT_NEAR(nose.x, 0, 0.1f) << angle;
        EXPECT_GT(track.velocity().z, 10) << angle;
        EXPECT_GT(track.origin().x, 6) << angle;
    }
}

TEST(Car, NotesItsPoseForARewind) {
    TestTrack track({10, 0, 20}, heading(90));
    track.run(10);
    qv_rewind::VehicleFrame frame;
    track.car.capture(track.world, 2, frame);
    EXPECT_EQ(frame.positions[2], track.origin());
    EXPECT_LT(length(frame.orientations[2].rotate({0, 0, 1}) - V3{1, 0, 0}), 1e-3f);
    const qv_base::FatalThrows throws;
    EXPECT_THROW(track.car.capture(track.world, 32, frame), qv_base::FatalError);
}

TEST(Car, StaysWhereItIsPutBack) {
    TestTrack track;
    track.run(300);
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
    track.world.set_velocity(track.car.body(), {0, 0, 42}, {});

    qv_vehicle::CrashRandom random;
    int ticks = 0;
    for (; track.status.rest != RestEvent::Crashing; ++ticks) {
        ASSERT_LT(ticks, 30);
        track.world.step();
        track.status = track.car.update_with_crash(track.world, {}, track, random);
    }
    EXPECT_NEAR(track.origin().z, 58, 1);

    track.car.respawn(track.world, {}, {});
    track.run(120);
    EXPECT_EQ(track.status.air_state, qv_vehicle::AirState::Grounded);
    EXPECT_NEAR(track.origin().y, -0.0377f, 3e-4f) << "as heavy as before";
}

TEST(Car, ComesBackFromOutsideTheWorld) {
    TestTrack track({0, 0, 0});
    track.car.respawn(track.world, {5000, 0, 0}, {});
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
    const qv_math::Tf place{track.world.body(track.car.body()).transform.q, track.origin()};
    const DrivingMoment moment = track.car.moment(track.world);
    track.run(60, bend);
    const V3 first = track.origin();
    track.run(100, {.brake = 1});

    track.car.wind_back(track.world, place, moment);
    EXPECT_LT(length(track.origin() - place.p), 0.0001f);
    track.run(60, bend);
    EXPECT_LT(length(track.origin() - first), 0.01f);
}

TEST(Car, DrivesTheSameWayEveryTime) {
    const auto drive = [] {
        TestTrack track;
        track.add(plate({{{-20, 0, 300}, {-20, 0, -300}, {-20, 4, -300}, {-20, 4, 300}}}, 30, 1));
        std::string bytes;
        for (int i = 0; i < 480; ++i) {
            track.tick({.steer = i < 200 ? 0 : 0.4f, .throttle = 1, .handbrake = i > 400});
            const qv_math::Tf& pose = track.world.body(track.car.body()).transform;
            bytes.append(reinterpret_cast<const char*>(&pose), sizeof pose);
        }
        return bytes;
    };
    EXPECT_EQ(drive(), drive());
}

}  // namespace
}  // namespace qv_driving
