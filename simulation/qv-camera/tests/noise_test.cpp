/*
 * Pins down the results of the noise, pose and angle functions, so that a change in their
 * arithmetic shows at once. Noise is held against fixed numbers and its own single layers; cameras
 * from one small helper are blended in three ways; bases and angles include cases where a plain
 * formula breaks down. The tests share no state.
 */
#include "qv-camera/noise.hpp"

#include <gmock/gmock.h>

#include "qv-camera/camera.hpp"

namespace {

using namespace qv_camera;
using testing::FloatNear;

// Worked out apart from the engine, from the formulas, with 32-bit rounding.
TEST(Noise, IsTheSameEverywhere) {
    EXPECT_NEAR(noise::plain(1), -0.110226f, 1e-6f);
    EXPECT_NEAR(noise::plain(1.5f), -0.042150f, 1e-6f);
    EXPECT_NEAR(noise::plain(20), 0.551547f, 1e-6f);
    EXPECT_NEAR(noise::seeded(1.25f, 7), -0.381401f, 1e-6f);
    EXPECT_NEAR(noise::fbm_plain(0.3f, 0.5f, 4), -0.056473f, 1e-6f);
}

TEST(Noise, HasOneLayerLessThanOctavesAndEndsForAnyNumberOfThem) {
    EXPECT_EQ(noise::fbm_plain(3, 0.5f, 1), 0);
    EXPECT_EQ(noise::fbm_plain(3, 0.5f, -7), 0);
    EXPECT_EQ(noise::fbm_plain(3, 0.5f, -2147483647 - 1), 0);
    EXPECT_EQ(noise::fbm_plain(3, 0.5f, 2), noise::plain(3));
    // Layers that halve in strength add less than the tolerance after thirty, so this huge count
    // must give the same sum.
    EXPECT_NEAR(noise::fbm_plain(3, 0.5f, 2147483647), noise::fbm_plain(3, 0.5f, 30), 1e-6f);
    EXPECT_EQ(noise::fbm3(3, 0.5f, 2, 2, 9).z, noise::seeded(43, 9));
}

Camera at(const V3& position, float heading) {
    Camera camera;
    camera.position = position;
    camera.rotate_about({0, 1, 0}, heading);
    camera.fov_16_to_9 = 1;
    camera.near_clip = 0.5f;
    camera.clip_set = true;
    return camera;
}

TEST(CameraPose, BlendsTheShorterWayRound) {
    // The headings lie 6 radians apart one way and about 0.283 the other. Halfway along the
    // shorter way is pi, where forward.z is -1; the plain mean of 3 and -3 would be 0 and look the
    // opposite way.
    const Camera a = at({0, 0, 0}, 3), b = at({4, 0, 0}, -3);
    const Camera half = Camera::lerp(a, b, 0.5f);
    EXPECT_EQ(half.position, (V3{2, 0, 0}));
    EXPECT_NEAR(half.basis.forward.z, -1, 1e-5f);
    EXPECT_EQ(half.near_clip, 0.5f);
    EXPECT_TRUE(half.clip_set);

    const Camera shot = blender::non_linear(a, b, 0.25f);
    EXPECT_NEAR(shot.position.x, 4 * 0.146447f, 1e-5f);  // slow at first
    EXPECT_EQ(shot.near_clip, 0);
    EXPECT_FALSE(shot.clip_set);
}

TEST(CameraPose, SwingsRoundACentre) {
    // The midpoint of the straight line would be only about 3.54 from the centre; swinging round
    // it keeps the radius of 5.
    const Camera half = blender::orbital(at({0, 0, -5}, 0), at({-5, 0, 0}, pi / 2), {0, 0, 0}, 0.5f, true);
    EXPECT_NEAR(length(half.position), 5, 1e-5f);
    EXPECT_NEAR(half.position.x, half.position.z, 1e-5f);
    EXPECT_NEAR(half.basis.forward.x, half.basis.forward.z, 1e-5f);
}

TEST(CameraPose, LooksAtAThingFromAside) {
    const Basis facing_x = {{0, 0, -1}, {0, 1, 0}, {1, 0, 0}};
    const Pose in_front = from_aside({{10, 1, 0}, facing_x}, 0, 4, 3);
    EXPECT_EQ(in_front.position, (V3{14, 4, 0}));
    EXPECT_NEAR(in_front.basis.forward.x, -0.8f, 1e-6f);
    EXPECT_NEAR(in_front.basis.forward.y, -0.6f, 1e-6f);
    EXPECT_NEAR(in_front.basis.up.y, 0.8f, 1e-6f);
    EXPECT_NEAR(from_aside({{10, 1, 0}, facing_x}, 90, 4, 3).position.z, -4, 1e-6f);
}

TEST(CameraPose, HasAnOrientationForEveryBasis) {
    // The two half turns have w = 0, so a conversion that divides by w fails on them.
    const std::pair<Basis, Quat> cases[] = {
        {{}, {0, 0, 0, 1}},
        {{{-1, 0, 0}, {0, 1, 0}, {0, 0, -1}}, {0, 1, 0, 0}},
        {{{-1, 0, 0}, {0, -1, 0}, {0, 0, 1}}, {0, 0, 1, 0}},
        {{{}, {}, {}}, {1, 0, 0, 0}},  // of a view straight up
    };
    for (const auto& [basis, quat] : cases) EXPECT_EQ(math::from_basis(basis), quat);
}

TEST(Angles, AreWrappedWhateverTheyAre) {
    EXPECT_NEAR(math::wrapped(-0.5f), two_pi - 0.5f, 1e-6f);
    // Adding a full turn to so small a negative number rounds to two_pi itself, which is already
    // outside the range.
    EXPECT_LT(math::wrapped(-1e-9f), two_pi);
    EXPECT_LT(math::wrapped(1e30f), two_pi);
    EXPECT_EQ(math::wrapped(std::numeric_limits<float>::infinity()), 0);
    EXPECT_NEAR(math::wrapped_once(6.2f - 0.1f), -0.1831853f, 1e-6f);
}

}  // namespace
