/*
 * Checks which sector holds the camera, how a sector's level falls from 3 to 0 with distance, how
 * the table of visibility and the view planes limit it, and which sectors still cast shadows. The
 * sectors are plain squares and the planes are written by hand, so each expected number can be
 * worked out on paper. The last test goes the other way and derives the planes from a camera's
 * matrices.
 */
#include "qv-scene/visibility.hpp"

#include <gmock/gmock.h>

#include <limits>

using namespace qv_scene;
using testing::ElementsAre;

namespace {

// A square sector with a height of 10 m.
MapSector square(float x, float z, float side) {
    const std::array<GroundPoint, 4> quad = {{{x, z}, {x + side, z}, {x + side, z + side}, {x, z + side}}};
    return {quad, quad, {x, 0, z}, {x + side, 10, z + side}};
}

// Everything up to `far` metres in front of a camera at the origin that looks along +z.
Planes looking_ahead(float far) {
    // A plane {a, b, c, d} keeps the points where a*x + b*y + c*z + d is not negative. {1, 0, 1,
    // 0} keeps x >= -z, and {0, 0, -1, far} keeps z <= far.
    return {{{1, 0, 1, 0}, {-1, 0, 1, 0}, {0, 1, 1, 0}, {0, -1, 1, 0}, {0, 0, 1, 0}, {0, 0, -1, far}}};
}

}  // namespace

TEST(SectorMap, FindsTheFirstSectorThatHoldsAPoint) {
    SectorMap map;
    map.sectors = {square(0, 0, 10), square(10, 0, 10)};
    std::ranges::reverse(map.sectors[1].locate_quad);  // the way round does not matter
    EXPECT_EQ(map.camera_sector(5, 5), 0);
    EXPECT_EQ(map.camera_sector(15, 5), 1);
    EXPECT_EQ(map.camera_sector(10, 5), 0) << "a shared edge belongs to the earlier one";
    EXPECT_EQ(map.camera_sector(25, 5), std::nullopt);
    EXPECT_EQ(map.camera_sector(std::numeric_limits<float>::quiet_NaN(), 5), std::nullopt);
    EXPECT_EQ(SectorMap{}.camera_sector(0, 0), std::nullopt);
}

TEST(SectorMap, LevelsFallWithDistance) {
    SectorMap map;
    map.sectors = {square(0, 0, 20)};
    EXPECT_FLOAT_EQ(map.distance(0, 5, 13), -5);  // 5 m from the nearest side
    EXPECT_FLOAT_EQ(map.distance(0, 23, 24), 5);  // 3 m and 4 m beyond

    struct Case {
        float distance;
        int level;
    };
    // The point lies `distance` metres beyond the side at x = 20; -5 puts it inside, at x = 15. A
    // limit belongs to the lower level: 149.9 still gives 3, 150 gives 2.
    for (const Case& test : {Case{-5, 3}, {149.9f, 3}, {150, 2}, {299, 2}, {300, 1}, {600, 0}}) {
        EXPECT_EQ(map.base_level(0, {20 + test.distance, 0, 10}, {}), test.level) << test.distance << " m";
    }
    map.distances = {10, 20, 30};
    EXPECT_EQ(map.base_level(0, {35, 0, 10}, {}), 3) << "distances of its own count only when they are switched on";
    map.custom_distances = true;
    // x = 35 is 15 m away, between 10 and 20, hence level 2; by the default distances 15 m is
    // still level 3.
    EXPECT_EQ(map.base_level(0, {35, 0, 10}, {}), 2);
}

TEST(SectorMap, TheCamerasSectorLimitsWhatIsSeen) {
    SectorMap map;
    map.sectors = {square(-5, -5, 10), square(-5, 5, 10), square(-5, 15, 10), square(-5, -30, 10)};
    map.visibility = {{3, 1, 0}};  // the last sector has no entry
    const Planes ahead = looking_ahead(100);
    // The second sector is near enough for level 3, but the camera's row allows it only 1.
    EXPECT_THAT(map.levels({0, 1, 0}, ahead), ElementsAre(3, 1, 0, 0)) << "the last one lies behind the camera";
    // base_level() knows nothing of the planes, so the sector behind the camera keeps its 3.
    EXPECT_EQ(map.base_level(3, {0, 1, 0}, 0), 3);
}

TEST(SectorMap, WhatTheCameraDoesNotDrawMayStillCastShadows) {
    SectorMap map;
    map.sectors = {square(-5, -5, 10), square(-5, -30, 10), square(-5, -60, 10)};
    constexpr float infinitely_far = std::numeric_limits<float>::max();
    map.sectors.push_back(square(-5, 5, 10));  // a sector without a box
    map.sectors.back().min = {infinitely_far, infinitely_far, infinitely_far};
    map.sectors.back().max = -map.sectors.back().min;

    // Five planes let everything pass, as 1 is never negative; the last keeps z >= -40. That cuts
    // off the third sector, which reaches from -60 to -50.
    const Planes everything = {{{0, 0, 0, 1}, {0, 0, 0, 1}, {0, 0, 0, 1}, {0, 0, 0, 1}, {0, 0, 0, 1}, {0, 0, 1, 40}}};
    const std::uint8_t seen[] = {3, 0, 3, 0};
    EXPECT_THAT(map.shadow_levels({0, 1, 0}, seen, everything), ElementsAre(3, 3, 0, 0));
    // The 2 lowers the sector that is drawn, while the one that is not drawn keeps its 3.
    EXPECT_THAT(map.shadow_levels({0, 1, 0}, seen, everything, 2), ElementsAre(2, 3, 0, 0));
}

TEST(Camera, SeesWhatLiesBetweenItsPlanes) {
    Camera camera;
    camera.view.rows[3] = {0, 0, 5, 1};            // the eye stands at z = -5
    camera.proj.rows[2] = {0, 0, 100.0f / 99, 1};  // 90 degrees each way, from 1 to 100 m
    camera.proj.rows[3] = {0, 0, -100.0f / 99, 0};
    const Planes planes = camera.planes();
    const auto sees = [&](qv_math::V3 at) {
        const qv_math::V3 half = {0.5f, 0.5f, 0.5f};
        return scene::sees_box(planes, at - half, at + half);
    };
    EXPECT_TRUE(sees({0, 0, 0}));
    EXPECT_TRUE(sees({5, 0, 0}));
    // The box begins at x = 6.5, but at its far side, 5.5 m from the eye, the view is only 5.5 m
    // wide to each side.
    EXPECT_FALSE(sees({7, 0, 0}));
    EXPECT_FALSE(sees({0, -7, 0}));
    EXPECT_FALSE(sees({0, 0, -6}));
    EXPECT_FALSE(sees({0, 0, 97}));
    // The centre is (7 - 5) / sqrt(2) = 1.41 m outside the slanted plane, between the two radii.
    EXPECT_TRUE(camera.sees({7, 0, 0}, 2));
    EXPECT_FALSE(camera.sees({7, 0, 0}, 1));
    const auto terms = camera.depth_terms();
    const qv_math::V4 clip = camera.view_proj().project({0, 0, 15});  // 20 m away
    // Depth is linear in 1 / distance: at 20 m it is about 0.9596, and 1 - 0.99 * 0.9596 = 0.05 =
    // 1 / 20.
    EXPECT_NEAR(1 / (clip.z / clip.w * terms.x + terms.y), 20, 0.001);
}
