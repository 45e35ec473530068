/*
 * Checks the scripted cameras from the bottom up: spline paths, typed data records, single
 * behaviours, the library that joins them into rigs, and the player that runs shots over time.
 * Most input is built as text by the demo writers and read back through the real parsers, so the
 * tests cover the reading as well as the motion. Behaviours keep their own state between calls,
 * and several tests rely on that by running one behaviour several times in a row. Places lie on
 * simple axes, so that an expected value can be worked out by hand.
 */
#include <gmock/gmock.h>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/testing/damage.hpp"
#include "qv-camera/rig.hpp"
#include "qv-camera/seq.hpp"
#include "writers/cameras.hpp"
#include "writers/scenery.hpp"

namespace {

using namespace qv_camera;
using demo::ParameterGroup;
using testing::ElementsAre;

constexpr float tick = 1.0f / 60;

// The bound holds for each component by itself, not for the distance between the points.
void expect_near(const V3& a, const V3& b, float within) {
    EXPECT_NEAR(a.x, b.x, within);
    EXPECT_NEAR(a.y, b.y, within);
    EXPECT_NEAR(a.z, b.z, within);
}

// A car at (10, 0, 0) that looks along +x.
Subjects one_car() {
    Subjects subjects;
    // The axes are given as side, up and forward, so the last one makes the car look along +x.
    subjects.set(0, {{10, 0, 0}, {{0, 0, -1}, {0, 1, 0}, {1, 0, 0}}, {}});
    return subjects;
}

TEST(CameraSplines, AreTravelledAtAnEvenSpeed) {
    const auto splines =
        spline::parse(qv_base::text_of(demo::camera_splines({{7, {{0, 0, 0}, {10, 0, 0}, {40, 0, 0}}}})));
    ASSERT_EQ(splines.size(), 1u);
    const Spline& path = splines[0];
    EXPECT_EQ(path.id, 7);
    EXPECT_EQ(path.length, 40);
    // Distance 5 is the middle of the first span, which is 10 long.
    EXPECT_NEAR(path.sample(5).position.x, 5.000f, 1e-3f);
    EXPECT_NEAR(path.sample_fraction(0.125f).position.x, 4.998f, 1e-3f);
    // 0.625 * 40 = 25, the middle of the second span. If both spans took equal shares of the
    // fraction, it would be 1.25 spans, at x = 17.5.
    EXPECT_NEAR(path.sample_fraction(0.625f).position.x, 25.000f, 1e-3f);
    for (const float beyond : {40.0f, 1000.0f}) EXPECT_NEAR(path.sample(beyond).position.x, 40, 1e-3f);
    for (const float end : {1.0f, 3.0f}) EXPECT_NEAR(path.sample_fraction(end).position.x, 40, 1e-3f);
    // Before the start the two ways of asking differ: a distance is held at the first point, while
    // a fraction runs on backwards past it.
    EXPECT_EQ(path.sample(-1).position.x, 0);
    EXPECT_LT(path.sample_fraction(-0.01f).position.x, 0);
    // The path runs along x, yet the view looks along +z: the direction comes from the control
    // points and not from the line.
    expect_near(path.sample(20).basis.forward, {0, 0, 1}, 1e-6f);
}

TEST(CameraSplines, TurnFromPointToPoint) {
    // Built by hand: four points 10 apart along z, each turned 0.5 rad further than the one
    // before.
    Spline path = {.length = 30};
    for (const float heading : {0.0f, 0.5f, 1.0f, 1.5f})
        path.points.push_back({{{0, 0, 10 * heading / 0.5f}, math::turned(Basis{}, {0, 1, 0}, heading)}, 10});
    // 15 lies midway between the points with headings 0.5 and 1, so the heading must be 0.75 and
    // the up axis must not tilt.
    const Basis half = path.sample(15).basis;
    expect_near(half.forward, {std::sin(0.75f), 0, std::cos(0.75f)}, 1e-3f);
    expect_near(half.up, {0, 1, 0}, 1e-5f);
}

TEST(CameraSplines, LeaveOutWhatIsBroken) {
    const auto ids = [](std::string_view text) {
        std::vector<int> list;
        for (const Spline& path : spline::parse(text)) list.push_back(path.id);
        return list;
    };
    // An ID must be a whole number, so "+" and "1.5" drop their splines, as does a missing Length.
    // The order of the attributes does not matter, and a spline without points is kept.
    EXPECT_THAT(ids("<Spline ID=\"-5\" Length=\"1\"><Spline ID=\"+\" Length=\"1\"><Spline ID=\"1.5\" Length=\"1\">"
                    "<Spline ID=\"3\"><Spline Length=\"2\" ID=\"3\">"),
                ElementsAre(-5, 3));

    // One point in one place: its missing length must not make the view vanish.
    const auto path = spline::parse(
        "<Spline ID=\"1\" Length=\"10\"><Control_Point ><Row3 X=\"1\" Y=\"2\" Z=\"3\"/></Control_Point>"
        "<Control_Point ><Row3 X=\"1\" Y=\"2\" Z=\"3\"/><Row1 X=\"1\"/></Control_Point>"
        "<Control_Point ><Row7 X=\"1\" Y=\"2\" Z=\"3\"/></Control_Point></Spline>");
    // The third control point has no Row3, from which the place is read, and is left out. The
    // other two coincide, so the span between them has no length; a division by it would give NaN,
    // which equals nothing and would fail below.
    ASSERT_EQ(path.at(0).points.size(), 2u);
    for (const float fraction : {0.0f, 0.5f, 1.0f})
        EXPECT_EQ(path[0].sample_fraction(fraction).position, (V3{1, 2, 3}));
}

TEST(DataRecords, TakeWhatFits) {
    DataRecord damping("DampingBehaviorData");
    EXPECT_EQ(damping.size(), 8u);
    // Names are matched with their case, and a flag does not take a number.
    EXPECT_FALSE(damping.set("fov", true));
    EXPECT_FALSE(damping.set("FOV", std::int64_t{1}));
    EXPECT_TRUE(damping.set("FOV", true));
    // A number field takes a whole number too, but an integer field refuses 2.0.
    EXPECT_TRUE(damping.set("PosTau", std::int64_t{3}));
    EXPECT_EQ(damping.number("PosTau"), 3);
    EXPECT_FALSE(damping.set("SubjectID", 2.0));
    // 4294967297 is 2^32 + 1; the value is accepted and only its low 32 bits are kept, which
    // leaves 1.
    EXPECT_TRUE(damping.set("SubjectID", std::int64_t{4294967297}));
    EXPECT_EQ(damping.integer("SubjectID"), 1);

    DataRecord orbit("VariableSpeedOrbitMovementBehaviorData");
    // This entry holds text, even though the text looks like a number.
    EXPECT_FALSE(orbit.set("InterpolationAmount_AbscissaMax", 2.5));
    EXPECT_TRUE(orbit.set("InterpolationAmount_AbscissaMax", std::string("2.5")));
    EXPECT_TRUE(orbit.set("InterpolationAmount", std::vector<float>{1, 2}));
    EXPECT_EQ(orbit.text("InterpolationAmount_AbscissaMax"), "2.5");
    EXPECT_THAT(orbit.list("InterpolationAmount"), ElementsAre(1, 2));
    // The type named at construction decides which entries exist: the same name and value fit one
    // record and not the other.
    EXPECT_FALSE(DataRecord("BumperCameraData").set("YawChangeRate", 1.0));
    EXPECT_TRUE(DataRecord("BonnetCameraData").set("YawChangeRate", 1.0));
}

// Runs a behaviour for some seconds on a camera that the behaviours before it place anew in each tick.
Camera run(Behavior& behavior, float seconds, const Camera& placed = {}, const Subjects& subjects = one_car()) {
    Camera camera = placed;
    // Starting half a tick in keeps rounding from adding or losing a step: one tick gives one
    // update, one second gives 60.
    for (float time = tick / 2; time < seconds; time += tick) {
        // Put back before each update, so any progress has to be remembered by the behaviour
        // itself.
        camera = placed;
        behavior.update(tick, camera, subjects);
    }
    return camera;
}

DataRecord record(std::string_view type, const std::vector<std::pair<std::string, Value>>& entries) {
    DataRecord data(type);
    // A misspelt name or a wrong type fails here under its key, instead of leaving a default that
    // would puzzle the test later.
    for (const auto& [key, value] : entries) EXPECT_TRUE(data.set(key, value)) << key;
    return data;
}

TEST(Behaviors, DriftAsFarAsTheyMay) {
    const auto data =
        record("LinearMovementBehaviorData", {{"Direction.x", 1.0}, {"Speed", 2.0}, {"MaxDistance", 3.0}});
    behaviors::Drift drift(data);
    EXPECT_NEAR(run(drift, 1).position.x, 2, 1e-3f);
    // The same behaviour goes on from the first second: 2 + 2 would be 4, but the distance is
    // capped at 3.
    EXPECT_NEAR(run(drift, 1).position.x, 3, 1e-3f);
}

TEST(Behaviors, ZoomEvenInNoTime) {
    const auto zoom = [](double start, double end, float seconds) {
        behaviors::ZoomLinear behavior(record(
            "ZoomLinearBehaviorData", {{"StartTime", start}, {"EndTime", end}, {"FoVStart", 20.0}, {"FoVEnd", 60.0}}));
        Camera camera;
        // One single update as long as the whole time, so the result depends on the clock alone.
        behavior.update(seconds, camera, {});
        return camera.fov_16_to_9 / radians_per_degree;
    };
    // Time 2 is halfway from 1 to 3, so the angle is halfway from 20 to 60.
    EXPECT_NEAR(zoom(1, 3, 2), 40, 1e-3f);
    EXPECT_NEAR(zoom(1, 3, 5), 60, 1e-3f);
    // A span of no length must not divide by zero: at its end the last angle holds, before its
    // start the first one.
    EXPECT_NEAR(zoom(0, 0, 0), 60, 1e-3f);
    EXPECT_NEAR(zoom(1, 1, 0.5f), 20, 1e-3f);
}

TEST(Behaviors, TurnToTheirCarInTime) {
    seq::LookAt look(record("LookAtBehaviorData", {{"Delay", 1.0}, {"Transition", 2.0}}));
    // 59 ticks, so still within the delay of one second.
    expect_near(run(look, 1 - tick).basis.forward, {0, 0, 1}, 1e-3f);
    // The runs add up: 59 + 61 ticks make 2 s, which is the delay plus half of the transition, so
    // the view is halfway from +z to +x.
    expect_near(run(look, 1 + tick).basis.forward, {std::sqrt(0.5f), 0, std::sqrt(0.5f)}, 1e-2f);
    expect_near(run(look, 2).basis.forward, {1, 0, 0}, 1e-3f);

    // The data may ask for less than no time.
    seq::LookAt odd(record("LookAtBehaviorData", {{"Transition", -5.0}}));
    expect_near(run(odd, 1).basis.forward, {1, 0, 0}, 1e-3f);
}

TEST(Behaviors, FollowTheirCarSmoothly) {
    const auto data = [](double tau) { return record("DampingBehaviorData", {{"Pos", true}, {"PosTau", tau}}); };
    Camera target;
    seq::Damping damping(data(0.5)), stiff(data(0));
    // One tick at the origin gives both a place to start from before the target jumps to x = 8.
    run(damping, tick, target);
    run(stiff, tick, target);
    target.position = {8, 0, 0};
    // Half a second on, the view must have left the start without having arrived; the bounds are
    // wide on purpose.
    const float on_its_way = run(damping, 0.5f, target).position.x;
    EXPECT_GT(on_its_way, 1);
    EXPECT_LT(on_its_way, 7);
    EXPECT_NEAR(run(damping, 5, target).position.x, 8, 1e-2f);
    // A time constant of zero means no lag at all: the view is there in a single tick, and also
    // when there is no car.
    EXPECT_EQ(run(stiff, tick, target).position.x, 8);
    EXPECT_EQ(run(stiff, tick, target, Subjects{}).position.x, 8);
}

TEST(Behaviors, CarryTheCameraWithTheCar) {
    const std::vector<std::pair<std::string, Value>> behind = {
        {"Offset.z", -3.0}, {"OffsetScale", 2.0}, {"Orientation.qs", 1.0}, {"FieldOfView16To9", 40.0}};
    seq::FixedToSubject fixed(record("FixedToSubjectCameraData", behind), {});
    const Camera camera = run(fixed, tick);
    // The offset is scaled to -3 * 2 = -6 along the car's forward axis, +x, so the eye stands at
    // 10 - 6 = 4.
    expect_near(camera.position, {4, 0, 0}, 1e-5f);
    expect_near(camera.basis.forward, {1, 0, 0}, 1e-5f);
    // Without a car the plain offset serves as the place in the world, not scaled.
    expect_near(run(fixed, tick, {}, Subjects{}).position, {0, 0, -3}, 1e-5f);

    auto entries = behind;
    entries.emplace_back("FixToWorldOnInit", true);
    seq::FixedToSubject left_behind(record("FixedToSubjectCameraData", entries), {});
    // This first update fixes the place; the car then jumps to x = 50, and the camera must stay at
    // 4.
    run(left_behind, tick);
    Subjects moved;
    moved.set(0, {{50, 0, 0}, {}, {}});
    expect_near(run(left_behind, tick, {}, moved).position, {4, 0, 0}, 1e-5f);
}

// The shot before hands its view over, wherever that was and whatever the car does.
TEST(Behaviors, TakeOverTheLastView) {
    Camera last;
    last.position = {3, 4, 5};
    last.rotate_about({0, 1, 0}, 1);
    last.fov_16_to_9 = 0.7f;
    const std::vector<std::pair<std::string, Value>> entries = {
        {"InitFromPreviousCam", true}, {"FieldOfView16To9", 40.0}, {"Orientation.qs", 1.0}};
    for (const Camera& previous : {last, Camera{}}) {
        behaviors::FixedToWorld world(record("FixedToWorldCameraData", entries), previous);
        seq::FixedToSubject subject(record("FixedToSubjectCameraData", entries), previous);
        const Camera in_world = run(world, tick), at_car = run(subject, tick);
        // A field of view above zero marks a view that can be taken over. The empty camera has
        // none, so the behaviours fall back on their own data: 40 degrees and, for the second, the
        // place and direction of the car.
        const bool takes_over = previous.fov_16_to_9 > 0;
        EXPECT_FLOAT_EQ(in_world.fov_16_to_9, takes_over ? 0.7f : 40 * radians_per_degree);
        EXPECT_FLOAT_EQ(at_car.fov_16_to_9, in_world.fov_16_to_9);
        expect_near(in_world.position, previous.position, 1e-5f);
        expect_near(at_car.position, takes_over ? last.position : V3{10, 0, 0}, 1e-5f);
        expect_near(at_car.basis.forward, takes_over ? last.basis.forward : V3{1, 0, 0}, 1e-5f);
    }
}

std::string params(const std::vector<ParameterGroup>& groups) {
    return std::string(qv_base::text_of(demo::params::write("/Cameras", groups)));
}

ParameterGroup camera_data(const std::string& name, double x) {
    return {"Data/" + name, {{"FieldOfView16To9", 40.0}, {"Position.x", x}, {"Orientation.qs", 1.0}}};
}

// An empty camera name makes a shot without a camera of its own, which the player fills with the
// driving camera.
ParameterGroup shot(int number, double start, double transition, const std::string& camera) {
    ParameterGroup group = {"PowerplaySequenceDirector/startline_p/Shot" + std::to_string(number),
                            {{"Enabled", true},
                             {"Start Time", start},
                             {"Transition Length", transition},
                             {"zb; Use Friendly Name", !camera.empty()}}};
    if (!camera.empty()) group.entries.push_back({"zc; Friendly Name", camera});
    return group;
}

ParameterGroup header(double length, bool looping = false) {
    return {"PowerplaySequenceDirector/startline_p", {{"Sequence Length", length}, {"Loop Sequence", looping}}};
}

// Cameras "Near" at x = 10 and "Far" at x = 50.
Library library(const std::vector<ParameterGroup>& sequence) {
    Library library;
    library.add_cameras_xml(qv_base::text_of(demo::cameras::cinematics({
        {"FixedToWorldCamera",
         "Intro1",
         "Near",
         {{"DOFBehavior", "Intro1"}, {"JuggleBehavior", "x"}, {"RollBehavior", "Turn"}}},
        {"FixedToWorldCamera", "Intro2", "Far"},
        {"FixedToSplineCamera", "Intro1", "Nowhere"},
    })));
    // The cameras above find their data by these names: "Intro1" gives both the place of Near and
    // the values of its DOF behaviour.
    std::vector<ParameterGroup> groups = {
        camera_data("Intro1", 10), camera_data("Intro2", 50), {"Data/Turn", {{"RollAngle", 90}}}};
    groups.insert(groups.end(), sequence.begin(), sequence.end());
    library.add_params(params(groups));
    return library;
}

TEST(CinematicLibrary, BuildsCamerasByName) {
    const Library cameras = library({});
    auto rig = cameras.build("nEAR");
    ASSERT_TRUE(rig);
    EXPECT_EQ(rig->name, "Near");
    EXPECT_EQ(rig->effects.at(0).kind, "DOF");
    // The three entries of "Data/Intro1".
    EXPECT_EQ(rig->effects[0].params.size(), 3u);
    EXPECT_THAT(rig->unsupported, ElementsAre("JuggleBehavior"));
    const Camera& camera = rig->update(tick, {});
    expect_near(camera.position, {10, 0, 0}, 1e-6f);
    // A roll of 90 degrees about the view along +z brings the up axis round to -x.
    expect_near(camera.basis.up, {-1, 0, 0}, 1e-5f);
    EXPECT_EQ(camera.far_clip, 1000);
    EXPECT_FALSE(cameras.build("Nowhere"));
    EXPECT_FALSE(cameras.build("Elsewhere"));
}

TEST(CinematicLibrary, SortsShotsAndKeepsVariantsApart) {
    // Shots 1 and 2 start together and shot 3 before them, so the order is by start and then by
    // number: 3, 1, 2.
    Library cameras = library({shot(2, 1, 0, "Far"), shot(1, 1, 0, ""), shot(3, 0, 0, "Near"), header(2)});
    cameras.add_params(params({shot(1, 0, 0, "Far")}));  // without a header it is no sequence
    cameras.add_params(params({header(7, true)}));
    const auto variants = cameras.sequence_variants("StartLine_P");
    ASSERT_EQ(variants.size(), 2u);
    std::vector<std::uint32_t> numbers;
    for (const ShotDef& found : variants[0].shots) numbers.push_back(found.number);
    EXPECT_THAT(numbers, ElementsAre(3, 1, 2));
    EXPECT_EQ(variants[0].shots[1].camera, std::nullopt);
    // Asked for a single sequence, the library gives the variant added last; the one added first
    // is 2 s long.
    EXPECT_EQ(cameras.sequence("startline_p")->length, 7);
    EXPECT_TRUE(variants[1].looping);
    EXPECT_TRUE(cameras.sequence_variants("startline").empty());
}

SequencePlayer player(const std::vector<ParameterGroup>& sequence) {
    // Shared, as the player is returned and outlives this local pointer.
    auto cameras = std::make_shared<const Library>(library(sequence));
    return SequencePlayer(cameras, cameras->sequence("startline_p").value());
}

TEST(SequencePlayer, EndsInItsTick) {
    // The counts are exact: 2 s give 120 poses, but 5 s give 299 and not 300. A change in how time
    // is summed or compared shows here.
    for (const auto& [length, poses] : {std::pair(2.0, 120), std::pair(5.0, 299)}) {
        SequencePlayer playing = player({header(length), shot(1, 0, 0, "Near")});
        int count = 0;
        while (playing.update(tick, {}, {})) ++count;
        EXPECT_EQ(count, poses);
        EXPECT_FALSE(playing.update(tick, {}, {}));
    }
}

// Where the eye is along x, a second at a time.
std::vector<int> seconds_of(SequencePlayer playing, int seconds) {
    Camera driving;
    driving.position = {100, 0, 0};
    std::vector<int> places;
    for (int i = 0; i < seconds * 64; ++i) {
        // Ticks of 1/64 s have an exact binary value, so the sums fall on whole seconds without
        // rounding.
        const Camera* camera = playing.update(1.0f / 64, {}, driving);
        // Tick 63 completes the first second, so the list holds the views at 1 s, 2 s and so on;
        // -1 stands for no view.
        if (i % 64 == 63) places.push_back(camera ? static_cast<int>(std::lround(camera->position.x)) : -1);
    }
    return places;
}

TEST(SequencePlayer, BlendsFromShotToShotAndToTheDrivingCamera) {
    // Nothing shows before 2 s. Far starts at 3 s and blends for 2 s, so 4 s gives 30, midway from
    // 10 to 50. The last shot blends to the driving camera at 100, which gives 75 at 7 s, and the
    // sequence ends at 8 s.
    EXPECT_THAT(seconds_of(player({header(8), shot(1, 2, 0, "Near"), shot(2, 3, 2, "Far"), shot(3, 6, 2, "")}), 8),
                ElementsAre(-1, 10, 10, 30, 50, 50, 75, -1));
    // At 3 s the clock is back at 0 and Near shows at once, despite its transition of 2 s: the
    // first shot does not blend with the end of the round before.
    EXPECT_THAT(seconds_of(player({header(3, true), shot(1, 0, 2, "Near"), shot(2, 1, 0, "Far")}), 6),
                ElementsAre(50, 50, 10, 50, 50, 10));
}

TEST(CinematicLibrary, SurvivesDamage) {
    // Takes a pointer to the reading method, so one check serves both camera and spline text. The
    // result is true in any case: what matters is that reading, building and one update come to an
    // end.
    const auto add = [](auto member) {
        return [member](auto bytes) {
            Library cameras;
            (cameras.*member)(qv_base::text_of(bytes));
            auto rig = cameras.build("Near");
            if (rig) rig->update(tick, {});
            return true;
        };
    };
    qv_base::expect_survives_damage(
        demo::cameras::cinematics({{"FixedToWorldCamera", "A", "Near", {{"RollBehavior", "B"}}}}),
        add(&Library::add_cameras_xml));
    qv_base::expect_survives_damage(demo::camera_splines({{7, {{0, 0, 0}, {10, 0, 0}}}}), add(&Library::add_splines));
}

}  // namespace
