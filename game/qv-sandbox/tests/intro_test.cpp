/*
 * Checks the camera sequence before the start: which version is chosen from the archives, that it
 * always shows a picture, and that it hands over to the driving camera. Small parameter files are
 * written into archives in memory, and the intro is created from those. It is then ticked with the
 * subjects and the current driving camera until tick returns false, which is when the race may
 * begin. Its length in ticks is the measure for how long that should take.
 */
#include "qv-sandbox/intro.hpp"

#include <gmock/gmock.h>

#include "make-demo-game/content/content.hpp"
#include "qv-sandbox/chase.hpp"
#include "qv-sandbox/testing/game_in_memory.hpp"
#include "writers/params.hpp"

namespace qv_sandbox {
namespace {

using demo::ParameterGroup;
using testing::ElementsAre;

constexpr float tick = 1.0f / 60;

// A start-line sequence whose shots have these cameras.
demo::ArchiveEntry sequence(const std::string& path, double length, const std::vector<std::string>& cameras) {
    // One group for the whole sequence, then one for each camera name. Shots are numbered from 1
    // but start at second 0, so Shot2 starts at 1.0. An empty name makes a shot that names no
    // camera.
    std::vector<ParameterGroup> groups = {{"startline_p", {{"Sequence Length", length}}}};
    for (std::size_t i = 0; i < cameras.size(); ++i) {
        groups.push_back({"startline_p/Shot" + std::to_string(i + 1),
                          {{"Enabled", true},
                           {"Start Time", static_cast<double>(i)},
                           {"Transition Length", 0.5},
                           {"zb; Use Friendly Name", true},
                           {"zc; Friendly Name", cameras[i]}}});
    }
    return {path, demo::params::write("/Cameras/PowerplaySequenceDirector", groups)};
}

TEST(Intro, IsTheVersionThatTheGameWasFinishedWith) {
    const auto finished = sequence("b", 7, {"FarLookat1", "BumperShot1", "RearShot1", ""});
    const auto other = sequence("a", 5, {"x"}), last = sequence("c", 9, {"y", ""});
    // The finished version stands second in the first archive, with another sequence before it and
    // one after, so its position cannot be what selects it.
    const GameInMemory all({other, finished}, {last}), old({other}, {last}), none({{"x", demo::to_bytes("y")}});
    // 7 s at 60 ticks are 420; the others would give 300 or 540.
    EXPECT_EQ(Intro::create(all.archives).value().length_ticks(), 420u);
    // Without the finished version the later archive wins: 9 s, 540 ticks.
    EXPECT_EQ(Intro::create(old.archives).value().length_ticks(), 540u);
    EXPECT_FALSE(Intro::create(none.archives));
}

// The race waits as long as the sequence lasts, and something must be seen in that time.
TEST(Intro, AlwaysShowsSomethingAndEndsWhenTheRaceBegins) {
    // One camera has a name but no data, the other no name at all. An empty name in a shot must
    // not lead to the second one.
    const std::string cameras = R"(<Root><Camera Type="FixedToSubjectCamera" Data="" FriendlyName="NoCar"/>)"
                                R"(<Camera Type="FixedToWorldCamera" Data=""/></Root>)";
    const struct {
        std::string what, camera;
        double start;
        bool loops;
    } cases[] = {
        {"a first shot that begins late", "", 0.5, false},
        {"a sequence that would go on for ever", "", 0, true},
        {"a camera without a name beside cameras without names", "", 0, false},
        {"a camera that has no data", "NoCar", 0, false},
    };
    for (const auto& [what, camera, start, loops] : cases) {
        const auto text = demo::params::write("/Cameras/PowerplaySequenceDirector",
                                              {{"startline_p", {{"Sequence Length", 1.0}, {"Loop Sequence", loops}}},
                                               {"startline_p/Shot1",
                                                {{"Enabled", true},
                                                 {"Start Time", start},
                                                 {"zb; Use Friendly Name", true},
                                                 {"zc; Friendly Name", camera}}}});
        const GameInMemory game({{"a", text}}, {{"b", demo::to_bytes(cameras)}});
        auto intro = Intro::create(game.archives).value();
        // The field of view of 1 marks this camera, so a picture can be recognised as the driving
        // view by that number alone.
        const qv_camera::Camera driving = {.position = {1, 2, 3}, .fov_16_to_9 = 1};
        std::uint32_t ticks = 0, blank = 0;
        // The sequence lasts 60 ticks. The limit of 100 stops one that loops for ever, and the
        // count of 100 then fails the check below.
        for (; ticks < 100 && intro.tick(tick, Intro::subjects({}), driving); ++ticks)
            blank += intro.at(0.5f).fov_16_to_9 != 1;
        EXPECT_NEAR(ticks, intro.length_ticks(), 1) << what;
        EXPECT_EQ(blank, 0u) << what;
    }
}

// What the demo game shows: the player's car from three sides, then the way to the driving camera.
TEST(Intro, ShowsThePlayersCarAndEndsAtTheDrivingCamera) {
    demo::Game game;
    demo::add_cameras(game);
    demo::add_season(game);  // with the list of cars
    const GameInMemory files(game.archives[demo::resident_archive],
                             game.archives[demo::level_archive(demo::first_level)]);
    auto intro = Intro::create(files.archives);
    ASSERT_TRUE(intro);
    // In degrees, for shots with a camera of their own. The fourth has none: it is the way to the
    // driving camera.
    const auto degrees = testing::Optional(testing::AllOf(testing::Gt(20), testing::Lt(80)));
    EXPECT_THAT(intro->shot_fovs(), ElementsAre(degrees, degrees, degrees, std::nullopt));

    qv_camera::ChaseTarget car;
    car.position = {-290, 0.5f, -80};
    // The chase camera is never ticked and the car stands still, so the goal of the last shot does
    // not move.
    Chase chase(chase::chase_params(files.archives, demo::first_car).value(), car);
    std::uint32_t ticks = 0;
    qv_camera::Camera last;
    while (intro->tick(tick, Intro::subjects(car), chase.camera())) {
        // Kept from the last tick that still belonged to the sequence, for the comparison after
        // the loop.
        last = intro->camera();
        const qv_math::V3 to_car = car.position - last.position;
        // The cosine of the angle between the view and the car: above 0.9 means less than about 26
        // degrees off the centre.
        const float ahead = dot(to_car, last.basis.forward) / length(to_car);
        EXPECT_GT(ahead, 0.9f) << "tick " << ticks;
        EXPECT_GT(last.fov_16_to_9, 0.5f);
        EXPECT_EQ(intro->letterbox(), 0.1275f);
        ++ticks;
    }
    EXPECT_NEAR(ticks, intro->length_ticks(), 1);
    EXPECT_LT(length(last.position - chase.camera().position), 0.1f);
    // The bars are constant during the sequence and gone once it is over.
    EXPECT_EQ(intro->letterbox(), 0);
}

}  // namespace
}  // namespace qv_sandbox
