/*
 * Checks the numbers behind the shadow, flare and graph passes without making a GPU device. The
 * shadow tests that need cascades build a camera with the helper below, pass it to shadow::fit,
 * and project points whose place in the map is known. Cascades come in order of distance, each
 * starting where the one before it ends. The other tests stand alone and compare plain values.
 */
#include "qv-scene/shadow.hpp"

#include <gmock/gmock.h>

#include "qv-scene/flare.hpp"
#include "qv-scene/graph.hpp"
#include "qv-scene/half.hpp"

using namespace qv_scene;
using qv_math::V3;
using testing::ElementsAre;
using testing::FloatNear;

namespace {

constexpr float near = 0.2f;

// Vectors are rows, so the translation sits in the last row. The projection gives z - near over z:
// depth is 0 at the near plane and approaches 1 far away. With x and y scaled by 1, the view's
// edges at distance 10 lie at -10 and 10.
Camera looking_along_z(V3 eye) {
    Camera camera;
    camera.position = eye;
    camera.view.rows[3] = {-eye.x, -eye.y, -eye.z, 1};
    camera.proj.rows[0].x = 1;
    camera.proj.rows[1].y = 1;
    camera.proj.rows[2] = {0, 0, 1, 1};
    camera.proj.rows[3] = {0, 0, -near, 0};
    return camera;
}

}  // namespace

TEST(Shadow, SplitsLieBetweenEvenAndGrowing) {
    // The even split is 0.2 + 299.8 / 3 = 100.133, the growing one 0.2 * 1500^(1/3) = 2.289;
    // weight 0.5 takes their mean, 51.211. Weight 0 is purely even, weight 1 purely growing. The
    // last split must be exactly the range.
    EXPECT_THAT(shadow::splits(0.2f, {.range = 300, .split_weight = 0.5f}),
                ElementsAre(FloatNear(51.211f, 0.001f), FloatNear(113.137f, 0.001f), 300));
    EXPECT_THAT(shadow::splits(0.2f, {.range = 300.2f, .split_weight = 0}),
                ElementsAre(FloatNear(100.2f, 0.001f), FloatNear(200.2f, 0.001f), 300.2f));
    EXPECT_THAT(shadow::splits(1, {.range = 1000, .split_weight = 1}),
                ElementsAre(FloatNear(10, 0.001f), FloatNear(100, 0.01f), 1000));
}

TEST(Shadow, EachCascadeHoldsItsSliceWhateverTheSunsDirection) {
    const Camera camera = looking_along_z({100, 20, -50});
    const ShadowRig rig = {.range = 300};
    for (const V3& light : {V3{0, -1, 0}, V3{1, 0, 0}, V3{0.3f, -2, 0.5f}}) {
        const auto cascades = shadow::fit(camera, light, rig, near);
        float start = near;
        for (const ShadowCascade& cascade : cascades) {
            for (const float distance : {start, cascade.split}) {
                for (const V3& corner : {V3{-1, -1, 1}, V3{1, -1, 1}, V3{-1, 1, 1}, V3{1, 1, 1}}) {
                    const V3 seen = cascade.view_proj.point(camera.position + corner * distance);
                    // Clip space is 2 wide, so this is one texel. The slack is needed because the
                    // map moves in whole texels and may sit slightly off its slice.
                    const float texel = 2.0f / ShadowTargets::side;
                    EXPECT_LE(std::abs(seen.x), 1 + texel);
                    EXPECT_LE(std::abs(seen.y), 1 + texel);
                    EXPECT_GE(seen.z, 0);
                    EXPECT_LE(seen.z, 1);
                }
            }
            // What lies nearer to the sun has less depth.
            EXPECT_LT(cascade.view_proj.point(camera.position).z,
                      cascade.view_proj.point(camera.position + light * 2).z);
            start = cascade.split;
        }
    }
}

TEST(Shadow, CascadesMoveInWholeTexels) {
    const ShadowRig rig = {.range = 300};
    const V3 light = {0, -1, 0};
    const auto before = shadow::fit(looking_along_z({0, 0, 0}), light, rig, near)[0];
    const float texel = 2 * before.radius / ShadowTargets::side;
    // A shift of 10.3 texels has to come out as a whole number, 10 or 11 depending on the grid;
    // otherwise shadow edges shimmer as the camera moves.
    const auto after = shadow::fit(looking_along_z({10.3f * texel, 0, 0}), light, rig, near)[0];
    const float steps = (after.camera.position.x - before.camera.position.x) / texel;
    EXPECT_NEAR(steps, std::round(steps), 0.01f);
    EXPECT_NEAR(steps, 10, 1);
}

TEST(Shadow, ConstantsLeadFromTheWorldToTheMap) {
    const Camera camera = looking_along_z({1, 2, 3});
    const ShadowRig rig = {.range = 300, .fadeout = 50, .filter_scale = 2, .bias = {0.001f, 0.002f, 0.003f}};
    const auto cascades = shadow::fit(camera, {0.5f, -1, 0}, rig, near);
    const auto constants = shadow::constants(camera, cascades, rig);

    std::vector<std::uint32_t> registers;
    for (const ShaderConstant& constant : constants) registers.push_back(constant.reg);
    EXPECT_THAT(registers,
                ElementsAre(15, 25, 31, 32, 33, 34, 35, 36, 37, 38, 39, 40, 41, 42, 43, 45, 46, 47, 49, 50, 51));
    EXPECT_EQ(constants[0].value, (qv_math::V4{1, 2, 3, 1}));
    // Fading starts 50 before the range: distance * 0.02 - 5 is 0 at 250 and 1 at 300.
    EXPECT_EQ(constants[1].value, (qv_math::V4{0, 0, 0.02f, -5}));

    // The second cascade: its middle is the middle of its map, and up is up.
    const Camera& sun = cascades[1].camera;
    // Indices count places in the list, not registers: 15 to 17 are registers 45 to 47, each
    // holding the factors for one output coordinate.
    const auto place = [&](const V3& point) {
        const qv_math::V4 p = {point.x, point.y, point.z, 1};
        return V3{dot(p, constants[15].value), dot(p, constants[16].value), dot(p, constants[17].value)};
    };
    const V3 middle = sun.position + sun.forward() * (cascades[1].depth_range / 2);
    EXPECT_NEAR(place(middle).x, 0.5f, 1e-4);
    EXPECT_NEAR(place(middle).y, 0.5f, 1e-4);
    // Three texels of a map 1024 wide, as a share of the cascade's depth. This and the second of
    // the three biases are taken off the middle's depth of 0.5.
    const float slope = 2 * cascades[1].radius / 1024 * 3 / cascades[1].depth_range;
    EXPECT_NEAR(place(middle).z, 0.5f - 0.002f - slope, 1e-4);
    EXPECT_NEAR(place(middle + sun.up() * (cascades[1].radius / 2)).y, 0.25f, 1e-4);
    EXPECT_NEAR(place(middle + sun.right() * (cascades[1].radius / 2)).x, 0.75f, 1e-4);
}

TEST(Shadow, NoiseIsTheSameEverywhere) {
    const auto noise = shadow::noise();
    ASSERT_EQ(noise.size(), 16384);
    EXPECT_THAT(std::vector(noise.begin(), noise.begin() + 8), ElementsAre(226, 141, 27, 152, 93, 94, 77, 221));
}

TEST(Half, RoundsOrCuts) {
    struct Case {
        float value;
        int nearest, cut;
    };
    // Halves just above 1 are 1/1024 apart. 65504 is the largest finite one; 65520 is halfway to
    // the next step, so nearest gives infinity while cut stays at 0x7BFF. Below the normal range
    // nearest keeps the small steps, but cut gives 0.
    const Case cases[] = {{0, 0, 0},
                          {1, 0x3C00, 0x3C00},
                          {-2.5f, 0xC100, 0xC100},
                          {1.0f + 1.5f / 1024, 0x3C02, 0x3C01},  // halfway between two: to the even one
                          {1.0f + 0.5f / 1024, 0x3C00, 0x3C00},
                          {65504, 0x7BFF, 0x7BFF},
                          {65520, 0x7C00, 0x7BFF},
                          {70000, 0x7C00, 0x7BFF},
                          {0.00001f, 0x00A8, 0},  // 168 of the smallest steps, 2^-24
                          {1e-9f, 0, 0}};
    for (const Case& test : cases) {
        EXPECT_EQ(half::nearest(test.value), test.nearest) << test.value;
        EXPECT_EQ(half::cut(test.value), test.cut) << test.value;
    }
    EXPECT_EQ(half::nearest(std::numeric_limits<float>::quiet_NaN()) & 0x7C00, 0x7C00);
}

TEST(Flare, BlurKeepsTheBrightness) {
    EXPECT_THAT(flare::blur_weights(0), testing::Each(FloatNear(1.0f / 13, 1e-6f)));
    const auto weights = flare::blur_weights(1);
    EXPECT_NEAR(weights[0], 0.399f, 0.001f);
    float sum = weights[0];
    // The first weight belongs to the centre; each other one counts twice, once for either side.
    for (std::size_t k = 1; k < weights.size(); ++k) sum += 2 * weights[k];
    EXPECT_NEAR(sum, 1, 1e-5);
}

TEST(Flare, GhostsOverlapOnlyWithoutSpread) {
    GhostBlock block;
    block.tints.fill({1, 0.5f, 0});
    block.separations = {1, 0.666f, 0.333f, 0, -0.333f, -0.666f, -1};
    const auto apart = flare::ghosts(block, {0.5f, -0.25f});
    // The scales fit 1 + separation * spread: 1 + 1 * 0.5 = 1.5 and 1 - 1 * 0.25 = 0.75.
    EXPECT_THAT(apart.scales[0], ElementsAre(1.5f, 0.75f));
    EXPECT_THAT(apart.colours[0], ElementsAre(0.25f, 0.125f, 0));
    EXPECT_THAT(apart.colours[3], ElementsAre(0.5f, 0.25f, 0));
    const auto together = flare::ghosts(block, {0, 3});
    EXPECT_THAT(together.colours[0], ElementsAre(0, 0, 0));
    EXPECT_THAT(together.colours[1], ElementsAre(1, 0.5f, 0));
}

TEST(Graph, EachSwitchLeavesItsChannelsOut) {
    // The first switch clears entries 0 to 2. In the second call, the second switch clears entry
    // 3, and the last two together clear 7 to 11.
    EXPECT_THAT(graph::gbuffer_write_masks(true, false, false, false, false),
                ElementsAre(false, false, false, true, true, true, true, true, true, true, true, true));
    EXPECT_THAT(graph::gbuffer_write_masks(false, true, false, true, true),
                ElementsAre(true, true, true, false, true, true, true, false, false, false, false, false));
}
