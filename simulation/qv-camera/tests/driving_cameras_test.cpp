/*
 * Checks the three cameras used while driving: the chase camera that trails the car, and the
 * bumper and bonnet cameras fixed to it. A test sets up a car, calls reset to place the camera and
 * then updates it tick by tick, comparing the pose with numbers that follow from the tuning. The
 * chase camera carries state from tick to tick, so its tests also cover settling at speed, saving
 * and loading that state, and giving way to walls.
 */
#include <gmock/gmock.h>

#include "qv-base/byte_cursor.hpp"
#include "qv-camera/bonnet.hpp"
#include "qv-camera/bumper.hpp"
#include "qv-camera/chase.hpp"
#include "writers/cameras.hpp"

namespace {

using namespace qv_camera;
using demo::cameras::Values;
using testing::ElementsAre;

constexpr float tick = 1.0f / 60;

ChaseParams chase_params(Values values = {}) {
    // insert does not replace an entry, so a height given by the caller wins.
    values.insert({"FocalPoint/Height", 2.0});  // so that it looks level
    return ChaseParams::from_text(qv_base::text_of(demo::cameras::chase("test", values))).value();
}

Camera neutral() {
    Camera camera;
    camera.near_clip = 0.2f;
    camera.far_clip = 1000;
    return camera;
}

// Builds a car with matching axes. The forward direction must have length 1 and must not be
// parallel to up, or the cross product gives no proper right axis: up +y and forward +z give +x.
ChaseTarget car_at(const V3& position, const V3& forward = {0, 0, 1}, float speed = 0) {
    ChaseTarget car;
    car.position = position;
    car.forward = forward;
    car.right = cross(car.up, forward);
    car.velocity = forward * speed;
    car.local_velocity = {0, 0, speed};
    return car;
}

void expect_near(const V3& a, const V3& b, float within) {
    EXPECT_NEAR(a.x, b.x, within);
    EXPECT_NEAR(a.y, b.y, within);
    EXPECT_NEAR(a.z, b.z, within);
}

TEST(ChaseCamera, StandsBehindAStillCar) {
    ChaseCamera chase(chase_params());
    // A new camera lists a single word of state, by number and raw bits.
    EXPECT_THAT(chase.state_words(), ElementsAre(std::pair(912u, std::bit_cast<std::uint32_t>(999.0f))));
    Camera camera = neutral();
    chase.reset(car_at({10, 5, 20}, {1, 0, 0}), camera);
    // 6 behind a car that looks along +x and 2 above it: 10 - 6 = 4 and 5 + 2 = 7.
    expect_near(camera.position, {4, 7, 20}, 1e-4f);
    expect_near(camera.basis.forward, {1, 0, 0}, 1e-5f);
    expect_near(camera.basis.side, {0, 0, -1}, 1e-5f);
    // 60 degrees in radians.
    EXPECT_NEAR(camera.fov_16_to_9, 1.0471976f, 1e-5f);
}

// Lets the car drive at a steady speed, along +z unless it turns (radians per second).
ChaseTarget drive(ChaseCamera& chase, Camera& camera, float speed, float seconds, float turn = 0) {
    ChaseTarget car = car_at({0, 0, 0}, {0, 0, 1}, speed);
    chase.reset(car, camera);
    float heading = 0;
    for (float time = 0; time < seconds; time += tick) {
        heading += turn * tick;
        // A positive turn swings the car from +z towards -x, away from its right side.
        const V3 forward = {-std::sin(heading), 0, std::cos(heading)};
        car = car_at(car.position + forward * (speed * tick), forward, speed);
        chase.update(tick, car, camera);
    }
    // Returned in its last place, so the tests can compare the camera with it.
    return car;
}

TEST(ChaseCamera, FallsBackAndRisesWithSpeed) {
    ChaseCamera chase(chase_params());
    Camera camera = neutral();
    const ChaseTarget car = drive(chase, camera, 30, 5);
    // Against 2 up and 6 behind at rest, 30 m/s adds 0.67 of height and 1.34 of distance once the
    // camera has settled.
    expect_near(camera.position - car.position, {0, 2.6712f, -7.3424f}, 1e-3f);
}

TEST(ChaseCamera, SwingsRoundBehindATurningCar) {
    ChaseCamera chase(chase_params());
    Camera camera = neutral();
    // 0.5 * 20 = 10 rad, so the heading passes 2 pi and a wrong wrap of the angle would show.
    const ChaseTarget car = drive(chase, camera, 30, 20, 0.5f);  // more than one full turn
    const float ahead = dot(math::normalised(car.position - camera.position), car.forward);
    // The camera may trail by about 3 to 26 degrees, the angles whose cosines are 0.999 and 0.9.
    EXPECT_GT(ahead, 0.9f);
    EXPECT_LT(ahead, 0.999f);  // it lags behind
    EXPECT_GT(dot(camera.basis.forward, car.forward), 0.9f);
}

TEST(ChaseCamera, KeepsItsPoseForACarThatStandsOnItsNose) {
    ChaseCamera chase(chase_params());
    Camera camera = neutral();
    chase.reset(car_at({0, 0, 0}), camera);
    const V3 before = camera.position;
    ChaseTarget car = car_at({5, 0, 0});
    // Pointing straight down leaves no heading on the ground to follow, so the view must stay
    // although the car has moved 5. The right axis from car_at still fits these two.
    car.forward = {0, -1, 0};
    car.up = {0, 0, 1};
    chase.update(tick, car, camera);
    EXPECT_EQ(camera.position, before);
}

TEST(ChaseCamera, GoesOnFromALoadedState) {
    ChaseCamera first(chase_params()), second(chase_params());
    Camera camera = neutral();
    const ChaseTarget car = drive(first, camera, 20, 1, 0.8f);
    const auto words = first.state_words();
    second.load_state({words.begin(), words.end()});
    EXPECT_EQ(second.state_words(), words);
    // The second camera must also start from the same pose, as an update works on the camera
    // passed to it.
    Camera copy = camera;
    first.update(tick, car, camera);
    second.update(tick, car, copy);
    EXPECT_EQ(copy.position, camera.position);
    EXPECT_EQ(copy.basis, camera.basis);

    // While this object lives a fatal error arrives as an exception, so the refusal of the word
    // can be tested.
    const qv_base::FatalThrows fatal_throws;
    EXPECT_THROW(second.load_state({{1136, 1}}), qv_base::FatalError);
}

// A wall halfway along every cast of some length.
class Halfway final : public CameraWorld {
public:
    std::optional<CameraHit> cast_box(const V3& from, const V3& to, const V3&, const Basis&) override {
        // Counts misses too, so the test can tell how many casts were made and not only how many
        // hit.
        ++casts;
        if (length(to - from) < 3) return std::nullopt;
        return CameraHit{0.5f, {}};
    }
    int casts = 0;
};

TEST(ChaseCamera, IsPulledInFrontOfWalls) {
    const ChaseTarget car = car_at({0, 0, 0});
    Inputs inputs;
    inputs.chassis = {.position = {},
                      .right = car.right,
                      .up = car.up,
                      .forward = car.forward,
                      .box_min = {-1, 0, -2},
                      .box_max = {1, 1, 2}};

    // For two seconds after it was placed the camera does not look for walls between itself and the car.
    for (const float distance : {-6.0f, -60.0f}) {
        ChaseCamera chase(chase_params({{"BasicPosition/Distance", distance}}));
        Camera camera = neutral();
        Halfway world;
        chase.reset(car, camera);
        // 110 ticks are 1.83 s, still within the two seconds: one cast is made in each tick, yet
        // the camera keeps its full distance.
        for (int i = 0; i < 110; ++i) chase.update_in_world(tick, car, inputs, world, camera);
        EXPECT_NEAR(camera.position.z, distance, 1e-3f);
        EXPECT_EQ(world.casts, 110);

        for (int i = 0; i < 20; ++i) chase.update_in_world(tick, car, inputs, world, camera);
        // 130 ticks are 2.17 s. The wall would halve the distance, but the pull is at most 10: -6
        // becomes -3, while -60 becomes -50 and not -30.
        EXPECT_NEAR(camera.position.z, distance + std::min(10.0f, -distance / 2), 0.2f);
    }
}

TEST(BumperCamera, IsFixedToTheCar) {
    BumperCamera bumper({});
    Camera camera = neutral();
    bumper.reset(car_at({0, 0, 0}), camera);
    // The view is pitched up by one degree and the mount turns with it: 1.7 * cos 1° = 1.69974 up
    // and 1.7 * sin 1° = 0.02967 back.
    expect_near(camera.position, {0, 1.69974f, -0.02967f}, 1e-5f);
    expect_near(camera.basis.forward, {0, 0.01745f, 0.99985f}, 1e-5f);
    EXPECT_EQ(camera.time_step, 1.0f / 60);
}

TEST(BumperCamera, LooksAround) {
    const struct {
        bool back;
        float x, y;
        V3 forward;
    } cases[] = {
        {false, 0.5f, 0.4f, {0, 0, 1}},  {true, 0, 0, {0, 0, -1}},       {false, -0.7f, 0.1f, {0, 0, -1}},
        {true, -0.7f, 0.1f, {0, 0, 1}},  {false, 0.6f, 0.6f, {0, 0, 1}}, {false, 0.1f, -0.9f, {1, 0, 0}},
        {false, 0.1f, 0.9f, {-1, 0, 0}},
    };
    // Pushing x to -0.7 looks back and y near its end looks to a side; smaller or diagonal values
    // leave the view ahead. Button and stick both looking back cancel each other.
    for (const auto& [back, x, y, forward] : cases) {
        // Without the pitch the expected directions are plain axes. A new camera for each case
        // keeps the last input from carrying over.
        BumperCamera bumper({.basic_position = {.additional_pitch = 0}});
        Camera camera = neutral();
        bumper.set_look_back(back);
        bumper.set_stick(x, y);
        bumper.update(tick, car_at({0, 0, 0}), camera);
        expect_near(camera.basis.forward, forward, 1e-5f);
    }
}

TEST(BonnetCamera, LooksAheadFromTheBonnet) {
    BonnetParams params;
    params.focal_point.distance = 20;
    // The same height as the camera itself, so that it looks level.
    params.focal_point.height = 1.7f;
    params.focal_point_rise.maximum_change = 0;
    BonnetCamera bonnet(params);
    // 0x3F800000 is 1.0 as raw bits, while word 448 holds a plain integer.
    EXPECT_THAT(bonnet.state_words(),
                ElementsAre(std::pair(448u, 5u), std::pair(484u, 0x3F800000u), std::pair(488u, 0x3F800000u),
                            std::pair(492u, 0x3F800000u), std::pair(496u, 0x3F800000u), std::pair(572u, 0x3F800000u),
                            std::pair(600u, 0x3F800000u), std::pair(604u, std::bit_cast<std::uint32_t>(999.0f))));
    Camera camera = neutral();
    bonnet.reset(car_at({10, 5, 20}, {1, 0, 0}, 20), camera);
    expect_near(camera.position, {10.5f, 6.7f, 20}, 1e-3f);
    expect_near(camera.basis.forward, {1, 0, 0}, 1e-3f);
    EXPECT_FLOAT_EQ(camera.time_step, 1.0f / 3);
    // 20 m/s is about 44.7 mph, which adds 9 * 44.7 / 160 = 2.5 to the 55 degrees.
    EXPECT_NEAR(camera.fov_16_to_9, (55 + 9 * 20 * mph_per_mps / 160) * radians_per_degree, 1e-3f);

    bonnet.set_look_back(true);
    // One tick is enough: looking back is a cut and not a swing.
    bonnet.update(tick, car_at({10, 5, 20}, {1, 0, 0}, 20), camera);
    EXPECT_LT(camera.basis.forward.x, -0.99f);
}

}  // namespace
