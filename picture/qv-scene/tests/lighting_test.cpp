/*
 * Lights a small scene with shaders written here as assembly and checks the result at places in
 * the world. The first test draws a box on the ground into the shadow maps and then into the
 * G-buffer, lets LightPass combine both into targets.color and reads single points with red_at.
 * The second one draws the ramp texture of LightPass into a texture that can be read back. In
 * both, set_ramp comes before the ramp is used.
 */
#include "qv-scene/lighting.hpp"

#include <gmock/gmock.h>

#include "qv-scene/half.hpp"
#include "qv-scene/tests/scene_fixture.hpp"

using namespace qv_scene;
using qv_math::V3;

namespace {

// Colour in target 0, normal in target 1.
const demo::ShaderPair solid = {"0solid",
                                {.assembly = R"(vs_3_0
                                    dcl_position v0
                                    dcl_normal v1
                                    dcl_position o0
                                    dcl_texcoord o1
                                    dp4 o0.x, v0, c0
                                    dp4 o0.y, v0, c1
                                    dp4 o0.z, v0, c2
                                    dp4 o0.w, v0, c3
                                    mov o1, v1)",
                                 .constants = {{"TransViewProj", "c0", 4}}},
                                {.assembly = R"(ps_3_0
                                    def c0, 0.5, 1, 0, 0
                                    dcl_texcoord v0
                                    mov oC0, c0.y
                                    mad oC1.xyz, v0, c0.x, c0.x
                                    mov oC1.w, c0.z
                                    mov oC2, c0.z)"}};

// The square over the picture, with the place in it and the direction in which it is seen.
constexpr const char* light_vertices = R"(vs_3_0
    def c0, 1, 0, -1, 2
    dcl_position v0
    dcl_position o0
    dcl_texcoord o1
    dcl_texcoord1 o2
    mad o0.x, v0.x, -c0.w, c0.x
    mad o0.y, v0.y, c0.w, c0.z
    mov o0.z, c0.y
    mov o0.w, c0.x
    sub o1.xy, c0.x, v0
    mov o1.zw, c0.y
    mov r3, v0
    lrp r0, r3.x, c26, c25
    lrp r1, r3.x, c28, c27
    lrp o2, r3.y, r1, r0)";

// Light by the ramp, in the shadow of the third cascade.
constexpr const char* light_pixels = R"(ps_3_0
    def c0, 2, -1, 0.3333333, 0.6666667
    def c1, 0.5, 1, 0, 0
    dcl_texcoord v0
    dcl_texcoord1 v1
    dcl_2d s0
    dcl_2d s1
    dcl_2d s3
    dcl_2d s4
    dcl_2d s6
    texld r0, v0, s3
    mov oDepth.x, r0.x
    mad r1.x, r0.x, c24.x, c24.y
    rcp r1.x, r1.x
    mad r2.xyz, v1, r1.x, c15
    mov r2.w, c1.y
    dp4 r4.x, r2, c49
    dp4 r4.y, r2, c50
    dp4 r4.z, r2, c51
    mad r4.y, r4.y, c0.z, c0.w
    mov r4.w, c1.z
    texld r5, r4, s6
    sge r5.x, r5.x, r4.z
    texld r3, v0, s1
    mad r3.xyz, r3, c0.x, c0.y
    dp3 r3.x, r3, -c22
    mul r3.x, r3.x, r5.x
    mad_sat r3, r3.x, c1.x, c1.x
    texld r6, r3, s4
    texld r7, v0, s0
    mul oC0, r6, r7)";

struct LightingTest : SceneTest {
    // How bright a pixel of the lit picture is.
    static float red_at(std::span<const std::byte> texels, const Targets& targets, const Camera& camera, V3 point) {
        // Follows a world point to its pixel: clip x from -1 to 1 becomes 0 to width, and y is
        // turned over because rows count downwards. The point must lie inside the view, as nothing
        // limits the index.
        const qv_math::V4 clip = camera.view_proj().project(point);
        const auto x = static_cast<std::size_t>((clip.x / clip.w * 0.5f + 0.5f) * static_cast<float>(targets.width));
        const auto y = static_cast<std::size_t>((0.5f - clip.y / clip.w * 0.5f) * static_cast<float>(targets.height));
        // A texel has 8 bytes, four half floats, and red is the first of them, low byte first.
        const std::size_t at = (y * targets.width + x) * 8;
        const unsigned half = std::to_integer<unsigned>(texels[at]) | std::to_integer<unsigned>(texels[at + 1]) << 8;
        // Below 0x400 the exponent is 0, and such tiny values count as nothing. Otherwise 10 bits
        // of fraction follow 5 of exponent with a bias of 15: 0x3800 has exponent 14 and fraction
        // 0, so it is 2^-1 = 0.5. The sign bit is taken to be clear.
        return half < 0x400
                   ? 0
                   : std::ldexp(static_cast<float>(half & 0x3FF) / 1024 + 1, static_cast<int>(half >> 10) - 15);
    }
};

}  // namespace

TEST_F(LightingTest, ABoxCastsItsShadowAwayFromTheSun) {
    add_shaders({solid});
    add_materials({{.name = "stone", .shader = "0solid"}});
    std::vector<demo::ModelPart> parts;
    // The camera draws the opaque pass and the shadow maps the shadow_opaque one, so the same
    // shape is added once for each.
    for (const char* pass : {"opaque", "shadow_opaque"}) {
        parts.push_back({.material = "stone", .pass = pass});
        // A ground of 40 by 40 at y = 0 and a box on it, from -1 to 1 in x and z and from 0 to 2
        // in y.
        parts.back().patch({-20, 0, -20}, {0, 0, 40}, {40, 0, 0}).box({0, 1, 0}, {1, 1, 1});
    }
    Scene scene(device);
    const Report report = add(scene, parts);
    ASSERT_EQ(report.drawn, 2) << testing::PrintToString(report.failures);
    scene.finish();

    ShaderCache shaders;
    const auto vertex = shaders.vertex(device, demo::shaders::assemble(light_vertices));
    const auto pixel = shaders.pixel(device, demo::shaders::assemble(light_pixels), {});
    ASSERT_TRUE(vertex && pixel) << (vertex ? pixel.error().message : vertex.error().message);
    auto light = LightPass::create(device, *vertex, *pixel);
    ASSERT_TRUE(light) << light.error().message;
    LightRig rig;
    rig.travel = {0.7071f, -0.7071f, 0};  // the sun stands in the direction of -x
    // The stops climb evenly from 0 to 1, so the ramp gives back the place at which it is read.
    // light_pixels reads it at 0.5 + 0.5 * (normal against light), and at 0.5 in shadow.
    for (std::size_t i = 0; i < rig.diffuse.size(); ++i) rig.diffuse[i].fill(static_cast<float>(i) / 5);
    light->set_ramp(device, rig);

    const Targets targets(device, 128, 96);
    const Camera camera = Camera::looking_at({0, 12, -10}, {0, 0, 0}, 1, 128.0f / 96, 0.2f, 100);
    const ShadowRig shadows = {.range = 40, .split_weight = 0, .fadeout = 5, .bias = {0.001f, 0.001f, 0.001f}};
    const auto cascades = shadow::fit(camera, {rig.travel[0], rig.travel[1], rig.travel[2]}, shadows, 0.2f);
    const ShadowTargets shadow_targets(device);
    for (std::size_t i = 0; i < cascades.size(); ++i) {
        // All cascades use the one Shadow slot, so each is submitted before the camera of the next
        // is set.
        scene.set_camera_for(cascades[i].camera, {}, ViewSlot::Shadow);
        const SceneView views[] = {{&scene, &cascades[i].camera}};
        qv_gpu::CommandEncoder encoder = device.create_encoder("shadows");
        EXPECT_EQ(shadow_targets.render(encoder, views, i), 1);
        device.submit(std::move(encoder));
    }

    scene.set_camera_for(camera, {}, ViewSlot::Main);
    const SceneView views[] = {{&scene, &camera}};
    qv_gpu::CommandEncoder encoder = device.create_encoder("frame");
    Scene::render_gbuffer(encoder, targets, views);
    light->encode(device, encoder, targets, camera, rig,
                  ShadowInput{shadow_targets.map(), shadow::constants(camera, cascades, shadows)});
    device.submit(std::move(encoder));

    const auto texels = device.read_texture(targets.color).value();
    const auto brightness = [&](V3 point) { return red_at(texels, targets, camera, point); };
    const float ground = brightness({-3, 0, 0});
    // The ground faces up, 45 degrees from the light: 0.5 + 0.7071 / 2 = 0.854.
    EXPECT_NEAR(ground, 0.5f + 0.7071f / 2, 0.02f);
    // The box is 2 high and ends at x = 1. Light falling at 45 degrees carries its shadow to x =
    // 3, so 2 is inside and 4 outside.
    EXPECT_NEAR(brightness({2, 0, 0}), 0.5f, 0.02f) << "in the shadow";
    EXPECT_NEAR(brightness({4, 0, 0}), ground, 0.01f) << "behind the shadow's end";
    EXPECT_NEAR(brightness({0, 2, 0}), ground, 0.01f) << "on top of the box";
    // This side faces -z, at a right angle to the light, so its share of the light is 0 without
    // any shadow.
    EXPECT_NEAR(brightness({0, 1, -1}), 0.5f, 0.02f) << "the side along the light";
}

TEST_F(LightingTest, TheRampRunsThroughTheRigsColours) {
    ShaderCache shaders;
    auto light = LightPass::create(device, *shaders.vertex(device, demo::shaders::assemble(light_vertices)),
                                   *shaders.pixel(device, demo::shaders::assemble(light_pixels), {}));
    ASSERT_TRUE(light);
    LightRig rig;
    // Black, red and white stops, and a last one above 1, which must not be cut off.
    rig.diffuse = {{{0, 0, 0}, {1, 0, 0}, {1, 0, 0}, {1, 0, 0}, {1, 1, 1}, {2, 2, 2}}};
    light->set_ramp(device, rig);

    // A view holds on to its texture, so it can be drawn.
    const qv_gpu::TextureView ramp = light->ramp_view();
    // textureLoad takes texel x for pixel x without filtering, so the copy is exact.
    const auto pipeline = create_pipeline(full_screen + R"(
            @group(0) @binding(0) var ramp: texture_2d<f32>;
            @fragment fn fs(@builtin(position) at: vec4f) -> @location(0) vec4f { return textureLoad(ramp, vec2i(at.xy), 0); })",
                                          {.targets = {{.format = qv_gpu::TextureFormat::Rgba32Float}}});
    const auto target =
        device.create_texture({.label = "copy",
                               .format = qv_gpu::TextureFormat::Rgba32Float,
                               .usage = qv_gpu::TextureUsage::RenderTarget | qv_gpu::TextureUsage::CopySource,
                               .width = 256});
    qv_gpu::CommandEncoder encoder = device.create_encoder("copy");
    {
        qv_gpu::RenderPass pass = encoder.begin_pass({.colors = {{&target.view(), qv_gpu::Color{}}}});
        pass.set_pipeline(pipeline);
        pass.set_bind_group(0, device.create_bind_group("copy", pipeline.bind_group_layout(0), {{0, &ramp}}));
        pass.draw(3);
    }
    device.submit(std::move(encoder));
    const std::vector<float> texels = floats_of(target);
    // Texel i stands at (i + 0.5) / 256 * 5 between the six stops: texel 0 at 0.00977, and texel
    // 255 at 4.99, which is 1 + 0.99 between the last stops 1 and 2.
    EXPECT_NEAR(texels[0], 0.009765625f, 1e-5);             // the first step from stop 0 to stop 1
    EXPECT_NEAR(texels[3], 0.3f * 0.009765625f / 2, 1e-5);  // its luma against that of the last stop
    EXPECT_NEAR(texels[255 * 4], 1.990234375f, 1e-3);
    EXPECT_NEAR(texels[255 * 4 + 3], 1.990234375f / 2, 1e-3);
}
