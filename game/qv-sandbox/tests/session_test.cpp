/*
 * Plays the demo game through Session and checks what is shown of it. Each tick moves the
 * simulation on, and frame(f) then blends the states before and after that tick, with 0 for the
 * earlier and 1 for the later. Cars, wheels, leaning bodies and cameras are read from such frames,
 * while the tests of the intro also look at the race clocks in session.sim. The CarView tests
 * leave the session out and put a single car on a test track.
 */
#include "qv-sandbox/session.hpp"

#include <gmock/gmock.h>

#include "qv-driving/tests/test_track.hpp"
#include "qv-sandbox/car_view.hpp"
#include "qv-sandbox/testing/demo_race.hpp"

namespace qv_sandbox {
namespace {

using qv_math::V3;

// A session that can't be created throws its error text, so the test fails with the reason before
// it touches an empty result.
Session demo_session(const Options& options) {
    auto session = Session::create(demo_game().archives, options);
    if (!session) throw std::runtime_error(session.error());
    return std::move(*session);
}

// The car's transform applied to the zero point gives the place of its origin.
V3 place(const FrameView& frame, std::size_t car = 0) {
    return frame.placement.cars[car].transform.point({});
}

TEST(Session, ShowsTheWayBetweenTheLastTwoTicks) {
    Session session = demo_session({.ai = AiOptions{.count = 3}});
    // No tick has run yet, so there are no wheels to show.
    EXPECT_FALSE(session.frame(0).placement.cars[0].wheels);
    while (session.sim.ticks() < 400) session.tick({});
    const FrameView before = session.frame(1);
    session.tick({});
    // The start of the new tick must be the end of the last one, or the picture would jump at each
    // tick.
    const FrameView start = session.frame(0), middle = session.frame(0.5f), end = session.frame(1);
    ASSERT_EQ(end.placement.cars.size(), 4u);
    for (std::size_t car = 0; car < 4; ++car) {
        EXPECT_EQ(place(start, car), place(before, car));
        EXPECT_GT(length(place(end, car) - place(start, car)), 0.1f);
        EXPECT_LT(length(place(middle, car) - (place(start, car) + place(end, car)) * 0.5f), 0.001f);
        EXPECT_TRUE(end.placement.cars[car].wheels);
        EXPECT_EQ(start.placement.cars[car].lean, before.placement.cars[car].lean);
        EXPECT_NE(end.placement.cars[car].lean, before.placement.cars[car].lean);
    }
    EXPECT_EQ(start.camera.position, before.camera.position);
    // 401 ticks have run and the frame is asked for at 0.5, which makes 401.5 / 60 s.
    EXPECT_NEAR(middle.placement.time, 401.5 / 60, 0.0001);

    // After a jump there is no way to show.
    session.tick_with({}, {.respawn = true});
    // Both ends of the blend are the new place. Otherwise the car and the camera would glide
    // across the map for the length of a tick.
    EXPECT_EQ(place(session.frame(0)), place(session.frame(1)));
    EXPECT_EQ(session.frame(0).camera.position, session.frame(1).camera.position);
}

// Whether a car's settings lift it on its springs or let it down.
TEST(CarView, WheelsStandOnTheRoad) {
    for (const float lift : {-0.05f, 0.1f}) {
        // The settings are changed in a copy, which then takes the place of the shared ones in the
        // spec.
        qv_driving::CarSpec spec = qv_driving::demo_car_spec();
        auto settings = std::make_shared<qv_vehicle::VehicleSettings>(*spec.settings);
        settings->suspension.front_axle.ride_height_adjustment = lift;
        settings->suspension.rear_axle.ride_height_adjustment = lift;
        spec.settings = settings;
        qv_driving::TestTrack track;
        auto car = qv_driving::Car::spawn(track.world, spec, {20, 0, 0}, {});
        // Two seconds for the springs to settle.
        for (int tick = 0; tick < 120; ++tick) {
            track.world.step();
            car.update(track.world, {}, track);
        }
        // Wheel positions are relative to the car's origin, so the sum is the height of the hub
        // over a road at y = 0. That is one wheel radius, however far the springs lift the body.
        for (const WheelView& wheel : car_view::wheels(car))
            EXPECT_NEAR(car.origin(track.world).y + wheel.position.y, settings->suspension.front_axle.wheel_radius,
                        0.01);
    }
}

TEST(CarView, WheelsStayBelowACarThatIsPutBack) {
    qv_driving::TestTrack track;
    auto car = qv_driving::Car::spawn(track.world, qv_driving::demo_car_spec(), {20, 0, 0}, {});
    for (int tick = 0; tick < 120; ++tick) {
        track.world.step();
        car.update(track.world, {}, track);
    }
    const auto standing = car_view::wheels(car);
    car.respawn(track.world, {20, 0, 0}, {});
    // Read before any further tick, when the springs have not yet met the road again.
    const auto put_back = car_view::wheels(car);
    for (std::size_t i = 0; i < standing.size(); ++i)
        EXPECT_NEAR(put_back[i].position.y, standing[i].position.y, 0.1) << i;
}

TEST(Session, ShowsHowTheBodyLeansOutOfABend) {
    Session session = demo_session({});
    while (session.sim.ticks() < 240) session.tick({.throttle = 1});
    EXPECT_GT(session.frame(1).placement.cars[0].lean.point({0, 0, 1}).y, 0.01f) << "the nose rises";
    while (session.sim.ticks() < 300) session.tick({.steer = 1, .throttle = 1});
    // With y up and z ahead, x points to the left. Steering by +1 turns right, so the body leans
    // over to the left.
    EXPECT_LT(session.frame(1).placement.cars[0].lean.point({1, 0, 0}).y, -0.02f) << "the left side sinks";
}

TEST(Session, TheCameraKeyChangesBetweenTwoCameras) {
    Session session = demo_session({});
    // One press is down, still down, and up. If the held call counted too, the camera would change
    // twice and be back where it was.
    const auto press = [&] {
        session.camera_button(true);
        session.camera_button(true);  // held
        session.camera_button(false);
        return session.chase().kind();
    };
    EXPECT_EQ(press(), DrivingCamera::Bumper);
    EXPECT_EQ(press(), DrivingCamera::Chase);
    // The bonnet camera is not one of the two, and a press leaves it as it is.
    Session from_bonnet = demo_session({.camera = DrivingCamera::Bonnet});
    from_bonnet.camera_button(true);
    EXPECT_EQ(from_bonnet.chase().kind(), DrivingCamera::Bonnet);
}

// Whoever has hit a wall backs off from it, and then drives on.
TEST(Session, TheViewStaysCalmWhenTheCarReverses) {
    Session session = demo_session({});
    V3 view = session.frame(1).camera.basis.forward;
    float sharpest_turn = 1;  // in a tick, as a cosine
    bool has_reversed = false;
    while (session.sim.ticks() < 600) {
        // Throttle first, then the brake at ticks 121 to 399, which stops the car and drives it
        // backwards, then throttle again. Both changes of direction fall within the run.
        const bool reverses = session.sim.ticks() > 120 && session.sim.ticks() < 400;
        const TickReport& report = session.tick(reverses ? CarControls{.brake = 1} : CarControls{.throttle = 1});
        has_reversed |= report.car.forward_mph < -10;
        const V3 before = std::exchange(view, session.frame(1).camera.basis.forward);
        // The smallest cosine belongs to the sharpest turn. A view that swung round with the
        // direction of travel would come near -1.
        sharpest_turn = std::min(sharpest_turn, dot(before, view));
    }
    EXPECT_TRUE(has_reversed);
    EXPECT_GT(sharpest_turn, 0.94f) << "20 degrees";
}

TEST(Session, TheCountdownWaitsForTheIntro) {
    Session session = demo_session({.ai = AiOptions{.count = 1}, .intro = true});
    ASSERT_TRUE(session.intro());
    const std::uint32_t length = session.intro()->length_ticks();
    // The race waits for as many ticks as the intro lasts, and the countdown follows on that.
    EXPECT_EQ(session.sim.race->wait, length);
    EXPECT_GT(session.frame(1).camera.fov_16_to_9, 0) << "the first picture comes before the first tick";
    while (session.intro()) session.tick({});
    EXPECT_NEAR(static_cast<double>(session.sim.ticks()), length, 2);
    // The change from the intro to the driving camera is a cut: both ends of the blend are already
    // the new view.
    const FrameView cut = session.frame(0);
    EXPECT_EQ(cut.camera.position, session.frame(1).camera.position);
    EXPECT_EQ(cut.placement.post_weights[0].weight, 1);  // "Start Grid"
    while (session.sim.race->phase == Race::Phase::Waiting) session.tick({});
    EXPECT_EQ(session.sim.ticks(), length + Race::countdown_ticks);
    EXPECT_EQ(session.sim.ai->cars[0].race.ticks, 0u) << "the opponent's clock starts with the race";
    EXPECT_EQ(session.frame(0).placement.post_weights[0].weight, 0);
}

// They slow down as their clocks run on, and with a flying start these run before the race does.
TEST(Session, OpponentsAreAsFreshAfterTheIntroAsWithoutIt) {
    for (const bool flying : {false, true}) {
        // Reads the opponent's own clock at the moment the player's race begins to run. The length
        // of the intro must not show in it.
        const auto clock_at_start = [&](bool intro) {
            Session session = demo_session({.ai = AiOptions{.count = 1}, .intro = intro, .flying_start = flying});
            while (session.sim.race->phase == Race::Phase::Waiting) session.tick({});
            return session.sim.ai->cars[0].race.ticks;
        };
        EXPECT_EQ(clock_at_start(true), clock_at_start(false)) << (flying ? "flying" : "standing");
    }
}

}  // namespace
}  // namespace qv_sandbox
