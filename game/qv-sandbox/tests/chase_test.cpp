/*
 * Tests the driving cameras from their files to the picture's place in the world. The first tests
 * look up parameters through the vehicle database, which names a camera file for each car and
 * kind. Those on Chase feed it a car's position tick by tick and read the camera between two
 * ticks, with PhysCamera keeping it out of walls where a world is given. The last ones check
 * PhysCamera's box casts alone.
 */
#include "qv-sandbox/chase.hpp"

#include <gmock/gmock.h>

#include "make-demo-game/content/content.hpp"
#include "qv-base/byte_cursor.hpp"
#include "qv-sandbox/testing/game_in_memory.hpp"
#include "writers/cameras.hpp"

namespace qv_sandbox {
namespace {

using qv_camera::ChaseTarget;

demo::ArchiveEntry database(const std::string& lines) {
    return {"vehicles/vehicledatabase.xml", demo::to_bytes("<Cars>\n" + lines + "\n</Cars>\n")};
}

TEST(DrivingCameras, AreFoundThroughTheVehicleDatabase) {
    // The case of names varies on purpose: "Van" is asked for as "VAN" and "van", "Tall" is stored
    // as tall.params, and the attribute is ID here but id further down.
    const GameInMemory files(
        {database("<Car ID=\"Van\" ChaseCamFile=\"Tall\" BumperCamFile=\"Low\"/>\n"
                  "<Car ID=\"bus\" BonnetCamFile=\"Tall\"/>"),
         {"vehicles/cameras/chasecameras/tall.params", demo::cameras::chase("tall", {{"BasicPosition/Height", 5}})}});
    EXPECT_EQ(chase::chase_params(files.archives, "VAN").value().basic_position.height, 5);
    // Two different failures: the van names a bumper camera whose file does not exist, but names
    // no bonnet camera at all.
    EXPECT_EQ(chase::bumper_params(files.archives, "van").error(), "no camera file Low");
    EXPECT_EQ(chase::bonnet_params(files.archives, "van").error(), "no BonnetCamFile");
    EXPECT_EQ(chase::chase_params(files.archives, "bus").error(), "no ChaseCamFile");
    EXPECT_EQ(chase::chase_params(files.archives, "Tank").error(), "Tank is not in the vehicle database");

    // The temporary game lives until the end of the full expression, so the pointers in its
    // archives hold during the call.
    EXPECT_EQ(chase::chase_params(GameInMemory({database("<Car id=\"van\" ChaseCamFile=\"Gone\"/>")}).archives, "van")
                  .error(),
              "no chase camera file Gone");
    EXPECT_EQ(chase::chase_params(GameInMemory({{"x", demo::to_bytes("y")}}).archives, "van").error(),
              "no vehicle database");
}

TEST(DrivingCameras, OfTheDemoGameAreAllThere) {
    demo::Game game;
    demo::add_cameras(game);
    demo::add_season(game);  // with the list of cars
    const GameInMemory files(game.archives[demo::resident_archive]);
    for (const char* car : {demo::first_car, demo::second_car}) {
        EXPECT_TRUE(chase::chase_params(files.archives, car)) << car;
        EXPECT_TRUE(chase::bumper_params(files.archives, car)) << car;
        EXPECT_TRUE(chase::bonnet_params(files.archives, car)) << car;
    }
}

TEST(DrivingCameras, SwitchWithoutABlend) {
    const auto params = qv_camera::ChaseParams::from_text(qv_base::text_of(demo::cameras::chase("test"))).value();
    ChaseTarget car;
    Chase chase(params, car, qv_camera::BumperParams{});
    EXPECT_NEAR(chase.at(0).position.z, -6, 1e-4f);

    car.position = {0, 0, 1};
    chase.tick(1.0f / 60, car);
    // After a tick, 0 still gives the camera before it and 0.5 the one halfway: the car moved 1 m,
    // so the camera goes from -6 to -5.5.
    EXPECT_NEAR(chase.at(0).position.z, -6, 1e-4f);
    EXPECT_NEAR(chase.at(0.5f).position.z, -5.5f, 1e-4f);

    chase.set_kind(DrivingCamera::Bonnet, car);  // which it lacks
    EXPECT_EQ(chase.kind(), DrivingCamera::Chase);
    EXPECT_NEAR(chase.at(0).position.z, -6, 1e-4f);
    chase.set_kind(DrivingCamera::Bumper, car);
    EXPECT_EQ(chase.kind(), DrivingCamera::Bumper);
    // At 0 the camera is already on the bumper, near the car's z of 1. A blend with the last tick
    // would show it at -6, where the chase camera was.
    EXPECT_NEAR(chase.at(0).position.z, 1, 0.1f);
}

TEST(DrivingCameras, LookBackAtOnceAndLeaveNoTraceOfIt) {
    auto params = qv_camera::ChaseParams::from_text(qv_base::text_of(demo::cameras::chase("test"))).value();
    params.free_look.position_distance = 5;
    params.free_look.use_last_input = true;
    qv_physics::World world;
    PhysCamera walls(world, world.add_body({.shape = {qv_physics::Box{{1, 1, 2}}}}));
    // The wall fills z -6 to -4, and so the place 6 m behind the car where the chase camera would
    // otherwise be.
    world.add_body({.shape = {qv_physics::Box{{5, 5, 1}}}, .transform = {{}, {0, 0, -5}}});
    Chase chase(params, {});
    for (int tick = 0; tick < 150; ++tick) chase.tick_in_world(1.0f / 60, {}, {}, walls);  // before it heeds walls
    // Each change is checked after a single tick, so neither the turn back nor the return may be
    // spread over several.
    for (const bool back : {false, true, false}) {
        chase.look_back(back);
        chase.tick_in_world(1.0f / 60, {}, {}, walls);
        EXPECT_EQ(chase.at(0).basis.forward.z < 0, back);
        EXPECT_GT(chase.at(0).position.z, -4.5f) << "behind the wall";
    }
    chase.look_back(true);
    // A cut resets the camera's place but must not forget that the driver is looking back.
    chase.cut({});
    EXPECT_LT(chase.at(0).basis.forward.z, 0) << "after a respawn";
}

TEST(DrivingCameras, OnTheNoseDoNotLookThroughTheWallThatItTouches) {
    const auto params = qv_camera::ChaseParams::from_text(qv_base::text_of(demo::cameras::chase("test"))).value();
    qv_camera::BumperParams bumper;
    bumper.basic_position = {.distance = 2, .height = 0, .additional_pitch = 0};
    qv_physics::World world;
    PhysCamera walls(world, world.add_body({.shape = {qv_physics::Box{{1, 1, 2}}}}));
    // The top of the sphere is at y -0.05, just below the line from the car's middle to the
    // camera. Such a near miss must not pull the camera back from z 2.
    const auto hump = world.add_body({.shape = {qv_physics::Sphere{5}}, .transform = {{}, {0, -5.05f, 1}}});
    Chase chase(params, {}, bumper);
    chase.set_kind(DrivingCamera::Bumper, {});
    chase.tick_in_world(1.0f / 60, {}, {}, walls);
    EXPECT_EQ(chase.camera().position.z, 2);

    world.remove_body(hump);
    // The wall's face is at z 2, exactly where the camera would be, and the camera has to keep
    // 0.25 m away from it.
    world.add_body({.shape = {qv_physics::Box{{5, 5, 1}}}, .transform = {{}, {0, 0, 3}}});
    chase.tick_in_world(1.0f / 60, {}, {}, walls);
    EXPECT_NEAR(chase.camera().position.z, 1.75f, 1e-3f);
}

TEST(PhysCamera, SeesWallsButNotThePlayersCar) {
    qv_physics::World world;
    const auto add_box = [&](const qv_math::V3& position) {
        return world.add_body({.shape = {qv_physics::Box{{1, 1, 1}}}, .transform = {{}, position}});
    };
    const auto car = add_box({0, 0, 0});
    add_box({0, 0, -11});
    PhysCamera camera(world, car);
    // The cast starts inside the car's own box, which must not count. The wall's face is at z -10,
    // half of the way to -20; the second cast ends 1 m before it.
    const auto hit = camera.cast_box({0, 0, 0}, {0, 0, -20}, {}, {});
    ASSERT_TRUE(hit);
    EXPECT_NEAR(hit->fraction, 0.5f, 1e-3f);
    EXPECT_FALSE(camera.cast_box({0, 0, 0}, {0, 0, -9}, {}, {}));
}

// The picture is cut off at a plane that is 0.33 m wide. Where that reaches into a wall, one looks through the wall.
TEST(PhysCamera, KeepsTheSidesOfThePictureOutOfWalls) {
    qv_physics::World world;
    const auto car = world.add_body({.shape = {qv_physics::Box{{1, 1, 2}}}});
    world.add_body({.shape = {qv_physics::Box{{1, 3, 1}}}, .transform = {{}, {1.1f, 0, -6}}});  // its side is at x 0.1
    PhysCamera camera(world, car);
    // The box itself reaches only to x 0.02 and would miss the wall, but half of 0.33 m reaches
    // 0.165, past its side at 0.1. The face at z -5 is half of the way.
    const auto hit = camera.cast_box({0, 0, 0}, {0, 0, -10}, {0.02f, 0.06f, 0.025f}, {});
    ASSERT_TRUE(hit);
    EXPECT_NEAR(hit->fraction, 0.5f, 1e-3f);
    // From x -0.2 the plane reaches to -0.035 and stays clear of the wall.
    EXPECT_FALSE(camera.cast_box({-0.2f, 0, 0}, {-0.2f, 0, -10}, {0.02f, 0.06f, 0.025f}, {}));
}

}  // namespace
}  // namespace qv_sandbox
