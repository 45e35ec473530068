/*
 * Drives two chase cameras along the same straight road and measures how far their views part. One
 * run is given an event such as a hit, a loud power play or a stick input and the other is not, so
 * the gap between them is the effect of that event alone. The effect must show while the event
 * lasts and be gone some seconds later, and tuning for events must change nothing in a drive
 * without them. Two more tests call the geometry helpers directly with small numbers.
 */
#include "qv-camera/chase_events.hpp"

#include <gtest/gtest.h>

#include "qv-base/byte_cursor.hpp"
#include "qv-camera/chase.hpp"
#include "writers/cameras.hpp"

namespace {

using namespace qv_camera;
using demo::cameras::Values;

constexpr float tick = 1.0f / 60;

// Tuning under which every event shows.
const Values lively = [] {
    Values values = {
        {"Shake/PowerplayAudio/MaxPowerplayAudioThreshold", 0.5},
        {"Shake/PowerplayAudio/Shake Decay Threshold", 2.0},
        {"Collision/Bump/Enabled", true},
        {"Collision/CarVsVarLean/Enabled", true},
        {"Collision/CarVsVarLean/MinLeanTime", 0.05},
        {"Collision/CarVsVarLean/MaxLeanTime", 0.3},
        {"Collision/CarVsVarLean/MaxTimeBetweenCollisions", 0.5},
        {"Collision/CarVsVarLean/LeanDecay", 2.0},
        {"Collision/CarVsVarLean/LeanOffset.x", -0.5},
        {"InterestPoint/Max Rotation Pitch Change", 10.0},
        {"InterestPoint/Max Rotation Yaw Change", 20.0},
        {"Nemesis Proximity/Shake Max Distance", 15.0},
        {"Nemesis Proximity/Shake Roll Max Magnitude", 0.5},
        {"Nemesis Proximity/Shake Roll Rate", 10.0},
        {"Nemesis Proximity/Shake NoisePersistance", 0.5},
        {"Nemesis Proximity/Shake NoiseNumberOfOctaves", 4},
        {"FreeLook/PositionDistance", 6.0},
        {"FreeLook/PositionHeight", 2.0},
    };
    for (const std::string group :
         {"Collisions_Car", "Collisions_Environment", "Collisions_Collidable", "PowerplayAudio"}) {
        const std::string shake = "Shake/" + group + "/";
        // Only the three collision groups get a largest impulse; the power play has its own
        // thresholds in the list above.
        if (group != "PowerplayAudio") values[shake + "MaximumImpulse"] = 1.0;
        values[shake + "MaximumAngle"] = 2.0;
        values[shake + "DecayRate"] = 5.0;
        values[shake + "NoisePersistence"] = 0.5;
        values[shake + "NoiseNumberOfOctaves"] = 4;
        values[shake + "NoiseRate"] = 10.0;
        for (const char* scale : {"PitchScale", "YawScale", "RollScale", "Smoothing"}) values[shake + scale] = 1.0;
    }
    // The same spring for each kind and axis, so tuning alone cannot make one kind of hit weaker
    // than another.
    for (const std::string kind : {"Car", "Environment", "Furniture", "NemesisTruck"}) {
        const std::string bump = "Collision/Bump/" + kind + "/";
        for (const char axis : {'X', 'Y', 'Z'}) {
            values[bump + "SpringStrength" + axis] = 6.25;
            values[bump + "VelocityMultiplier" + axis] = 1.0;
            values[bump + "MaximumSpringVelocity" + axis] = 20.0;
        }
        values[bump + "SpringCriticality"] = 1.0;
    }
    return values;
}();

// A car that drives straight on at 30 m/s, under its own camera.
struct Drive {
    ChaseCamera chase;
    Camera camera;
    ChaseTarget car;

    // The values are written as text and parsed again, so the tests go through the real reader. A
    // text that yields no parameters ends the test with an exception at value().
    explicit Drive(const Values& values)
        : chase(ChaseParams::from_text(qv_base::text_of(demo::cameras::chase("test", values))).value()) {
        // World and local velocity can share one value because the car keeps its default axes and
        // moves along +z.
        car.velocity = car.local_velocity = {0, 0, 30};
        camera.near_clip = 0.2f;
        chase.reset(car, camera);
    }

    // Moves the car by hand, 30 / 60 = 0.5 m a tick, before the camera sees it; the velocity is
    // only reported.
    void advance(const Inputs& inputs = {}) {
        car.position.z += 30 * tick;
        chase.update_with(tick, car, inputs, camera);
    }
};

// Zero only if place and direction both agree. Two axes are enough, since they fix the third; the
// field of view is not compared.
float difference(const Camera& a, const Camera& b) {
    return length(a.position - b.position) + length(a.basis.up - b.basis.up) +
           length(a.basis.forward - b.basis.forward);
}

void hit(ChaseTarget& car, CollisionKind kind) {
    car.collision_kind = kind;
    car.collision_velocity = {3, 0, 20};
    car.contact_side = {1, 0, 0};
}

TEST(ChaseEvents, MoveTheCameraAndDieAway) {
    using enum CollisionKind;
    // Captureless lambdas, so they fit a plain function pointer. Each is called again in every
    // tick in which its event happens.
    const struct {
        const char* name;
        void (*begin)(ChaseTarget& car, Inputs& inputs);
    } events[] = {
        {"a car is hit", [](ChaseTarget& car, Inputs&) { hit(car, Car); }},
        {"a wall is hit", [](ChaseTarget& car, Inputs&) { hit(car, Environment); }},
        {"a lamp post is hit", [](ChaseTarget& car, Inputs&) { hit(car, Furniture); }},
        {"a nemesis hits", [](ChaseTarget& car, Inputs&) { hit(car, NemesisTruck); }},
        {"a nemesis is near", [](ChaseTarget&, Inputs& inputs) { inputs.nemesis_distance = 2; }},
        {"a power play is loud", [](ChaseTarget&, Inputs& inputs) { inputs.powerplay_level = 1; }},
        {"the stick looks aside",
         [](ChaseTarget&, Inputs& inputs) {
             inputs.free_look_stick = {0, 1};
         }},
        {"the stick looks back", [](ChaseTarget&, Inputs& inputs) { inputs.free_look_release = true; }},
        {"something is worth seeing",
         [](ChaseTarget& car, Inputs& inputs) {
             // Set relative to the car in each tick, so the point stays in the same direction
             // while the car drives on.
             inputs.interest_point = car.position + V3{30, 5, 30};
             inputs.interest_weight = 1;
         }},
        {"the view comes close", [](ChaseTarget&, Inputs& inputs) { inputs.close_view = true; }},
    };
    for (const auto& [name, begin] : events) {
        Drive quiet(lively), shaken(lively);
        // Runs both drives in step and returns the largest gap seen in any tick.
        const auto advance = [&](float seconds, bool happens) {
            float most = 0;
            for (float time = 0; time < seconds; time += tick) {
                Inputs inputs;
                const ChaseTarget before = shaken.car;
                if (happens) begin(shaken.car, inputs);
                shaken.advance(inputs);
                // The hit must end with the tick, so the car is put back as it was; only its new
                // place is kept, or it would fall 0.5 m behind the quiet car each tick.
                const V3 position = shaken.car.position;
                shaken.car = before;
                shaken.car.position = position;
                quiet.advance();
                most = std::max(most, difference(quiet.camera, shaken.camera));
            }
            return most;
        };
        // Exactly zero: equal input must give equal views to the last bit before the event may be
        // blamed for a gap.
        EXPECT_EQ(advance(3, false), 0) << name;
        EXPECT_GT(advance(0.5f, true), 0.01f) << name;
        advance(6, false);
        // The loop runs once for a length of one tick, so this looks only at the view after the
        // six seconds of rest.
        EXPECT_LT(advance(tick, false), 0.001f) << name;
    }
}

TEST(ChaseEvents, KeepStillInAnOrdinaryRace) {
    Drive quiet({}), ready(lively);
    for (int i = 0; i < 300; ++i) {
        quiet.advance();
        ready.advance();
        // Compared without tolerance for 300 ticks, or 5 s; the first tick that differs ends the
        // test and is named.
        ASSERT_EQ(quiet.camera.position, ready.camera.position) << i;
        ASSERT_EQ(quiet.camera.basis, ready.camera.basis) << i;
    }
}

TEST(ChaseEvents, MoveAPointAlongTheAxesOfACar) {
    V3 point = {1, 2, 3};
    const Basis turned_left = {{0, 0, -1}, {0, 1, 0}, {1, 0, 0}};
    // The first argument is an offset along side, up and forward: 1 * (0, 0, -1) + 10 * (0, 1, 0)
    // + 100 * (1, 0, 0) = (100, 10, -1), added to (1, 2, 3).
    EXPECT_EQ(chase_events::adjust_position({1, 10, 100}, turned_left, point), 2);
    EXPECT_EQ(point, (V3{101, 12, 2}));
}

// Where the free look puts the eye must not depend on the compass.
TEST(ChaseEvents, LookAroundTheCarFromBehindTheView) {
    for (const float heading : {0.0f, 1.0f, 3.0f, 5.0f}) {
        ChaseState state;
        state.view_yaw = heading;
        state.free_look_up = {};
        V3 eye;
        chase_events::free_look_position(state, {.position_height = 2, .position_distance = 6}, {}, 1, eye);
        // At heading 0 the eye is at (0, 2, -6), at heading 1 near (5.05, 2, -3.24): always 6
        // behind and 2 up.
        EXPECT_NEAR(eye.x, 6 * std::sin(heading), 1e-5f);
        EXPECT_NEAR(eye.y, 2, 1e-5f);
        EXPECT_NEAR(eye.z, -6 * std::cos(heading), 1e-5f);
    }
}

}  // namespace
