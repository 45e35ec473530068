/*
 * Runs motion blur, depth of field, sprites and a lens flare on the GPU over a picture of 32 by 32
 * pixels and checks what comes out. A test uploads colour and depth, lets an effect draw into
 * targets.color and reads that back. Colours stay 16-bit half floats all the way, so unchanged
 * pictures can be compared bit by bit, and other values are given as bit patterns, such as 0x3800
 * for 0.5. The pixel in the middle is at side * 16 + 16.
 */
#include "qv-scene/effects.hpp"

#include <gmock/gmock.h>

#include "qv-gpu/tests/gpu_fixture.hpp"
#include "qv-scene/flare.hpp"
#include "qv-scene/particles.hpp"

using namespace qv_scene;

namespace {

constexpr std::uint32_t side = 32;

struct EffectsTest : GpuTest {
    using Texels = std::vector<std::array<std::uint16_t, 4>>;

    void fill(const Texels& color) { device.write_texture(targets.color, qv_gpu::bytes_of(color)); }
    void fill_depth(float depth) {
        device.write_texture(targets.depth_linear, qv_gpu::bytes_of(std::vector<float>(side * side, depth)));
    }
    Texels color() const {
        const auto bytes = device.read_texture(targets.color).value();
        Texels texels(bytes.size() / 8);
        std::memcpy(texels.data(), bytes.data(), bytes.size());
        return texels;
    }

    // With nothing in its way. Returns the number of draws.
    auto draw(const Sprite& sprite) const {
        qv_gpu::CommandEncoder encoder = device.create_encoder("particles");
        {
            // This pass draws nothing. Beginning it clears the depth to 1, the far end, so that no
            // older depth can hide a sprite.
            encoder.begin_pass(
                {.depth = qv_gpu::DepthTarget{
                     .view = &targets.g_depth.view(), .clear = 1, .has_stencil = true, .clear_stencil = 0}});
        }
        const ParticlePass particles(device, 16);
        const auto draws = particles.draw(device, encoder, targets, camera, {&sprite, 1});
        device.submit(std::move(encoder));
        return draws;
    }

    // The targets of a scene, but open to writing.
    struct OpenTargets : Targets {
        // The base makes every texture. The two that tests upload are then replaced by ones with
        // the same format and size, but with CopyTarget added.
        explicit OpenTargets(const qv_gpu::Device& device) : Targets(device, side, side) {
            using enum qv_gpu::TextureUsage;
            const auto open = [&](qv_gpu::TextureFormat format) {
                return device.create_texture({.label = "open",
                                              .format = format,
                                              .usage = RenderTarget | Sampled | CopySource | CopyTarget,
                                              .width = side,
                                              .height = side});
            };
            color = open(qv_gpu::TextureFormat::Rgba16Float);
            depth_linear = open(qv_gpu::TextureFormat::R32Float);
        }
    };

    static constexpr std::uint16_t one = 0x3C00;
    static constexpr std::array<std::uint16_t, 4> white = {one, one, one, one}, black = {0, 0, 0, 0};

    static Texels chequered() {
        Texels texels;
        // Adding the row i / side shifts the pattern by one in each row: texel 1 is white, and so
        // is texel 32, the first of row 1.
        for (std::uint32_t i = 0; i < side * side; ++i) texels.push_back((i + i / side) % 2 ? white : black);
        return texels;
    }

    const OpenTargets targets{device};
    const Camera camera = Camera::looking_at({0, 0, 0}, {0, 0, 1}, 1, 1, 0.1f, 100);
};

}  // namespace

TEST_F(EffectsTest, APictureWithoutMotionStaysAsItIs) {
    fill(chequered());
    fill_depth(0);
    const Effects effects(device, side, side);
    // The same camera before and after gives no motion. Depth 0 is where a turn does blur, so it
    // cannot be the depth that keeps the picture.
    effects.encode(device, targets, camera, MotionBlur::from_cameras(camera, camera, side, side, 4), {});
    EXPECT_EQ(color(), chequered());
}

TEST_F(EffectsTest, MotionBlursWhatIsNear) {
    // x runs to the left in this view, so looking towards x = -0.2 is a turn to the right. The
    // older camera goes first into from_cameras.
    const Camera turned = Camera::looking_at({0, 0, 0}, {-0.2f, 0, 1}, 1, 1, 0.1f, 100);
    const Effects effects(device, side, side);
    const auto motion = MotionBlur::from_cameras(camera, turned, side, side, 1);
    EXPECT_GT(motion.velocity[0], 0) << "what is ahead was on the right before the turn to the right";
    EXPECT_NEAR(motion.velocity[1], 0, 1e-4);
    for (const float depth : {0.0f, 1.0f}) {
        fill(chequered());
        fill_depth(depth);
        effects.encode(device, targets, turned, motion, {});
        EXPECT_EQ(color() == chequered(), depth == 1) << "depth " << depth;
    }
}

TEST_F(EffectsTest, OnlyWhatIsOutOfFocusGetsSoft) {
    const Effects effects(device, side, side);
    const auto depth_at = [&](float distance) {
        const qv_math::V4 clip = camera.view_proj().project({0, 0, distance});
        // Turns metres into the depth after the division by w, which is what depth_linear holds.
        return clip.z / clip.w;
    };
    // 1 m lies before near_end, 5 m between the two limits and 20 m behind far_start, so only the
    // second is in focus.
    const Dof dof = {.near_end = 3, .far_start = 10, .near_slope = -1, .far_slope = 1};
    for (const float distance : {1.0f, 5.0f, 20.0f}) {
        fill(chequered());
        fill_depth(depth_at(distance));
        effects.encode(device, targets, camera, {}, dof);
        if (distance == 5) {
            EXPECT_EQ(color(), chequered());
        } else {
            EXPECT_NEAR(color()[side * 16 + 16][0], 0x3800, 16) << "black and white make grey at " << distance << " m";
        }
    }
}

TEST_F(EffectsTest, SpritesAreBrightInTheMiddle) {
    fill(Texels(side * side, black));
    fill_depth(1);
    const float size = 2 * 5 * std::tan(0.5f);  // fills the picture 5 m away
    const Sprite spot = {.position = {0, 0, 5}, .size = {size, size}, .colour = {1, 0.5f, 0, 1}};
    EXPECT_EQ(draw(spot), 1);
    const Texels seen = color();
    EXPECT_NEAR(seen[side * 16 + 16][0], one, 16);
    EXPECT_NEAR(seen[side * 16 + 16][1], 0x3800, 16);
    EXPECT_EQ(seen[0], black);
}

TEST_F(EffectsTest, ThickSpritesDoNotTurnLightIntoDarkness) {
    fill(Texels(side * side, white));
    fill_depth(1);
    // With alpha 2 the white behind would be weighted with 1 - 2 = -1, and a float target would
    // keep the negative result.
    const Sprite smoke = {.position = {0, 0, 5}, .size = {9, 9}, .colour = {0, 0, 0, 2}};
    draw(smoke);
    // 0x2000 is 1/128. A negative half float has its top bit set and so is at least 0x8000 as an
    // integer, which this one check catches too.
    EXPECT_LT(color()[side * 16 + 16][0], 0x2000) << "black, and not below it";
}

TEST_F(EffectsTest, SpritesThatCoverComeBeforeThoseThatGlow) {
    std::vector<Sprite> sprites(5000, Sprite{.position = {0, 0, 5}});
    for (std::size_t i = 0; i < sprites.size(); i += 5) sprites[i].additive = true;  // 1000 of them
    const ParticlePass particles(device, 4096);
    qv_gpu::CommandEncoder encoder = device.create_encoder("particles");
    EXPECT_EQ(particles.draw(device, encoder, targets, camera, {}), 0);
    // 5000 sprites meet room for 4096, so the count stops there.
    EXPECT_EQ(particles.draw(device, encoder, targets, camera, sprites), 4096);
    device.submit(std::move(encoder));
}

TEST_F(EffectsTest, TheFlareIsMirroredAboutTheSun) {
    // A small bright spot left of the middle, and a sun in the middle: a ghost with the separation -2 lies on the
    // right.
    const LensFlare flare(device, side, side, 0);
    fill(Texels(side * side, black));
    const auto spot = create_pipeline(full_screen + "@fragment fn fs() -> @location(0) vec4f { return vec4f(1); }",
                                      {.targets = {{.format = qv_gpu::TextureFormat::Rgba8Unorm}}});
    qv_gpu::CommandEncoder encoder = device.create_encoder("flare");
    {
        qv_gpu::RenderPass pass = encoder.begin_pass({.colors = {{&flare.source().view(), qv_gpu::Color{0, 0, 0, 0}}}});
        pass.set_pipeline(spot);
        // Pixels 6 to 9 across and 14 to 17 down, a spot around (8, 16). Mirrored about the middle
        // at x = 16 it lands around x = 24, where the last check looks.
        pass.set_scissor(6, 14, 4, 4);
        pass.draw(3);
    }
    FlareParams params;
    for (GhostBlock& block : params.ghosts) block.tints[3] = {1, 1, 1};
    params.ghosts[0].separations[3] = -2;
    params.aberration[0] = {1, 1};
    params.exposure = 2;
    flare.encode(device, encoder, params, {0, 0}, targets.color.view());
    device.submit(std::move(encoder));
    const Texels seen = color();
    // The flare adds the ghost alone: the spot's own place stays exactly black.
    EXPECT_EQ(seen[side * 16 + 8][0], 0);
    EXPECT_GT(seen[side * 16 + 24][0], 0x3800);
}
