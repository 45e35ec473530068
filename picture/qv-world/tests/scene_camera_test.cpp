/*
 * Checks the projection and view that `scene_camera` makes from a pose, with a 60 degree angle at
 * 16:9.
 */
#include "qv-world/scene_camera.hpp"

#include <gtest/gtest.h>

namespace {

using qv_math::V3;
using qv_world::scene_camera;

TEST(SceneCamera, ShowsTheSameWidthOnEveryScreen) {
    qv_camera::Camera pose;
    pose.position = {1, 2, 3};
    pose.fov_16_to_9 = 1.0471976f;
    pose.near_clip = 0.05f;
    // The horizontal scale is 1.732051 / (16 / 9) = 0.974279 on both screens; at 4:3 the vertical
    // one is 0.974279 * 4 / 3 = 1.299038.
    const auto wide = scene_camera(pose, 1920, 1080), old = scene_camera(pose, 1024, 768);
    EXPECT_NEAR(wide.proj.rows[0].x, 0.974279f, 1e-5f);
    EXPECT_NEAR(wide.proj.rows[1].y, 1.732051f, 1e-5f);
    EXPECT_NEAR(wide.proj.rows[2].z, 1.000200f, 1e-5f);
    EXPECT_NEAR(wide.proj.rows[3].z, -0.200040f, 1e-5f);
    EXPECT_EQ(old.proj.rows[0].x, wide.proj.rows[0].x);
    EXPECT_NEAR(old.proj.rows[1].y, 1.299038f, 1e-5f);
    EXPECT_EQ(scene_camera(pose, 0, 0).proj, scene_camera(pose, 1, 1).proj);

    // At rest it looks along +z, with +x on the left of the picture.
    EXPECT_EQ(wide.view.point({2, 4, 8}), V3(-1, 2, 5));
    EXPECT_EQ(wide.position, V3(1, 2, 3));
}

}  // namespace
