/*
 * Runs the post-processing chain on small scenes and compares the bytes it shows with a reference
 * computed on the CPU or with values worked out by hand. A chain test calls make first, fills the
 * Scene target, then has the chain draw into a readable picture. The scenes are of one colour,
 * apart from a single broken pixel in one test, so one pixel can stand for the picture. The
 * remaining tests need no GPU and check target sizes, the order of the stages and the blur
 * weights.
 */
#include "qv-render/post.hpp"

#include <cmath>
#include <cstring>

#include "qv-render/graph.hpp"
#include "qv-render/targets.hpp"
#include "qv-render/tests/off_screen.hpp"

namespace qv_render {
namespace {

TEST(RenderTargets, ShrinkWithTheSurface) {
    const auto sizes = [](std::uint32_t width, std::uint32_t height) {
        std::vector<Extent> extents;
        for (const auto id : {TargetId::Scene, TargetId::HalfScreenHdr, TargetId::QuartScreenHdr,
                              TargetId::EightScreenHdr, TargetId::AlOne, TargetId::ColorCube}) {
            extents.push_back(targets::extent(id, width, height));
        }
        return extents;
    };
    EXPECT_EQ(sizes(1920, 1080),
              (std::vector<Extent>{{1920, 1080}, {960, 540}, {480, 270}, {240, 135}, {16, 16}, {1024, 32}}));
    // A side never shrinks to 0, not even for a surface without width. The last two targets keep
    // their size whatever the surface is.
    EXPECT_EQ(sizes(0, 1), (std::vector<Extent>{{1, 1}, {1, 1}, {1, 1}, {1, 1}, {16, 16}, {1024, 32}}));
}

TEST(PostGraph, NothingIsReadBeforeItIsWritten) {
    EXPECT_TRUE(graph::dataflow_errors(graph::stages()).empty());
    const auto stages = graph::stages();
    // Backwards, the tone mapper comes first and finds its input not yet written.
    const std::vector<Stage> reversed(stages.rbegin(), stages.rend());
    EXPECT_EQ(graph::dataflow_errors(reversed)[0], "ToneMap reads AL_One_ before it is written");
}

class PostChainTest : public OffScreen {
protected:
    // Has to run before the other helpers, which use both optionals without asking whether they
    // are filled.
    void make(std::uint32_t width, std::uint32_t height) {
        targets_ = RenderTargets::create(*device_, Caps::probe(*adapter_), width, height).value();
        chain_.emplace(PostChain::create(*device_).value());
    }

    void fill_scene(const qv_gpu::Color& colour) {
        auto encoder = device_->create_encoder("scene");
        (void)encoder.begin_pass({.colors = {{.view = &targets_->view(TargetId::Scene), .clear = colour}}});
        device_->submit(std::move(encoder));
    }

    // The middle pixel of the picture that the scene becomes.
    std::array<int, 3> shown(const PostParams& params) {
        const auto picture = create_target(64, 64);
        auto encoder = device_->create_encoder("post");
        const auto drawn = chain_->frame(*device_, encoder, *targets_, params, picture.view(), picture.format());
        EXPECT_TRUE(drawn) << drawn.error();
        device_->submit(std::move(encoder));
        const auto pixels = device_->read_rgba8(picture).value();
        const auto* middle = pixels.data() + (32 * 64 + 32) * 4;
        return {middle[0], middle[1], middle[2]};
    }

    // Reads the first float of the AlOne target, so it tells the exposure as the last submitted
    // work left it.
    float adapted_exposure() {
        const auto bytes = device_->read_texture(targets_->texture(TargetId::AlOne)).value();
        float value = 0;
        std::memcpy(&value, bytes.data(), sizeof value);
        return value;
    }

    std::optional<RenderTargets> targets_;
    std::optional<PostChain> chain_;
};

// Cuts off at 1 and rounds to the nearest step, as storing in an 8-bit target does: 0.5 becomes
// 128. Negative values are not cut off.
std::array<int, 3> bytes_of(const Rgb& colour) {
    std::array<int, 3> bytes{};
    for (std::size_t i = 0; i < 3; ++i) bytes[i] = static_cast<int>(std::lround(std::min(colour[i], 1.0f) * 255));
    return bytes;
}

void expect_near(const std::array<int, 3>& shown, const std::array<int, 3>& expected) {
    // One step of 255 is allowed, since GPU and CPU may round differently.
    for (std::size_t i = 0; i < 3; ++i) EXPECT_NEAR(shown[i], expected[i], 1);
}

TEST_F(PostChainTest, TheEyeAdaptsToAGreyScene) {
    make(64, 64);
    fill_scene({0.5, 0.5, 0.5, 1});
    const PostParams params{.luminance_blurs = 1, .adaptation = {.rate = 1, .pull = 1, .scale = 1, .offset = 0}};
    auto encoder = device_->create_encoder("adapt");
    chain_->adapt(*device_, encoder, *targets_, params, 1);
    device_->submit(std::move(encoder));
    // The result lies just below 1 / 0.5 = 2, and the tolerance is narrow enough that 2 itself
    // would fail.
    EXPECT_NEAR(adapted_exposure(), 1.9996f, 0.0001f);
}

TEST_F(PostChainTest, TheToneMapShowsWhatTheFormulaSays) {
    make(64, 64);
    const Tone plain{.white = 4, .exposure = {.key = 0.5f, .blend = 1}};
    const Tone filmic{.filmic = true, .white = 1.2f, .filmic_denominator = 0.4f, .filmic_scale = 1.1f};
    struct Case {
        Tone tone;
        Rgb scene;
    };
    // Both curves also get a black scene, whose brightness of 0 is the edge case for the exposure.
    for (const auto& [tone, scene] : {Case{plain, {0.5f, 0.25f, 0.125f}}, Case{filmic, {2, 0.5f, 0.25f}},
                                      Case{filmic, {0, 0, 0}}, Case{plain, {0, 0, 0}}}) {
        fill_scene({scene[0], scene[1], scene[2], 1});
        PostParams params{.adaptation = {.rate = 1}, .tone = tone};
        const auto picture = shown(params);
        // The exposure is read after shown has run the frame, so the reference works with the
        // value that this frame left behind.
        expect_near(picture, bytes_of(post::reference::tonemap(tone, scene, adapted_exposure(), {})));
    }
}

TEST_F(PostChainTest, BrightPartsGlow) {
    make(64, 64);
    fill_scene({2, 1, 1, 1});
    PostParams params{.bright = {.threshold = 0.5f, .tint = {1, 0.5f, 0.25f}},
                      .bloom_blurs = 1,
                      .bloom_sigma = 2,
                      .tone = {.white = 2, .bloom_power = 1, .gamma = false}};
    const auto glow = post::reference::bright(params.bright, {2, 1, 1}, 0);
    // The brightness of {2, 1, 1} is 2 * 0.2125 + 0.7875 = 1.2125. What exceeds the threshold is
    // kept in proportion, so red glows with 2 * 0.7125 / 1.2125 = 1.175; its tint is 1 and changes
    // nothing.
    EXPECT_NEAR(glow[0], 2 * (1.2125f - 0.5f) / 1.2125f, 1e-5f);
    // Blurring a scene of one colour leaves it as it is, so the unblurred glow can serve as the
    // reference.
    expect_near(shown(params), bytes_of(post::reference::tonemap(params.tone, {2, 1, 1}, 0, glow)));
}

// The game's shaders multiply 0 by infinity here and there. One such pixel must not light up the picture.
TEST_F(PostChainTest, WhatIsNoNumberDoesNotGlow) {
    make(64, 64);
    // Bits of 16-bit floats, written straight into the Scene target: 0x3400 is 2^-2 = 0.25, and
    // 0x7E00 has all exponent bits and a fraction bit set, which makes it NaN.
    constexpr std::uint16_t quarter = 0x3400, no_number = 0x7E00;
    std::vector<std::uint16_t> scene(std::size_t{64} * 64 * 4, quarter);
    const PostParams params{.adaptation = {.rate = 1},
                            .bright = {.threshold = 0.5f},
                            .bloom_blurs = 1,
                            .bloom_sigma = 2,
                            .tone = {.white = 4, .bloom_power = 1}};
    const auto show = [&] {
        device_->write_texture(targets_->texture(TargetId::Scene), qv_gpu::bytes_of(scene));
        return shown(params);
    };
    const auto expected = show();
    // This is the red of the top left pixel. The middle pixel is the one compared, so a difference
    // could come only from steps that spread or average pixels.
    scene.front() = no_number;
    EXPECT_EQ(show(), expected);
}

TEST_F(PostChainTest, GradingTintsFromTheTopAndDarkensTheEdges) {
    make(64, 64);
    fill_scene({0.5, 0.5, 0.5, 1});
    PostParams params{.tone = {.white = 1, .gamma = false}};
    const auto ungraded = shown(params);
    // The vignette begins far outside the picture here, so a grade without a tint must change
    // nothing.
    params.grade = Grade{.vignette_inner = 5, .vignette_outer = 6};
    expect_near(shown(params), ungraded);
    params.grade->tint = {1, 0, 0};
    params.grade->tint_amount = 1;
    params.grade->gradient_extent = 1;  // half way down, half of the tint is left
    const auto half_tinted = shown(params);
    // Half a red tint moves red half way to 255 and halves green. Row 32 has its centre at 32.5 /
    // 64 = 0.508, slightly past the middle, hence the wider tolerance.
    EXPECT_NEAR(half_tinted[0], (255 + ungraded[0]) / 2, 4);
    EXPECT_NEAR(half_tinted[1], ungraded[1] / 2, 4);
    // Now even the middle lies beyond the outer edge of the vignette and turns black.
    params.grade->vignette_inner = -2;
    params.grade->vignette_outer = -1;
    expect_near(shown(params), {0, 0, 0});
}

// One cube swaps red and blue, the other changes nothing; half way between them the two channels are alike.
TEST_F(PostChainTest, ColourCubesGradeThePicture) {
    make(64, 64);
    const auto create_cube = [&](bool swaps) {
        std::vector<std::uint8_t> texels;
        // The cube lies flat as 32 slices side by side: red runs within a slice, blue picks the
        // slice and green the row. A colour is thus found at x = blue * 32 + red, y = green, and
        // the loops must nest in this order.
        for (int green = 0; green < 32; ++green) {
            for (int blue = 0; blue < 32; ++blue) {
                for (int red = 0; red < 32; ++red) {
                    for (const int channel : {swaps ? blue : red, green, swaps ? red : blue, 31}) {
                        // Spreads 0 to 31 over 0 to 255, so the 31 given as alpha becomes 255.
                        texels.push_back(static_cast<std::uint8_t>(channel * 255 / 31));
                    }
                }
            }
        }
        return device_->create_texture({.label = "cube", .width = 1024, .height = 32}, qv_gpu::bytes_of(texels))
            .value();
    };
    const auto swapping = create_cube(true), plain = create_cube(false);
    fill_scene({0.5, 0.25, 0.125, 1});
    PostParams params{.tone = {.white = 1, .gamma = false},
                      .grade = Grade{.cube_amount = 1, .vignette_inner = 5, .vignette_outer = 6}};
    // Blend 0 shows the first cube of the pair alone, with red and blue swapped. At 0.5 both
    // channels meet at (32 + 128) / 2 = 80.
    for (const auto& [blend, expected] : {std::pair{0.0f, std::array{32, 60, 128}}, {0.5f, std::array{80, 60, 80}}}) {
        chain_->set_cubes(std::pair{swapping.create_view({}), plain.create_view({})});
        params.grade->cube_blend = blend;
        expect_near(shown(params), expected);
    }
}

TEST_F(PostChainTest, CopiesOutOfTheRangeOfAScreen) {
    make(8, 8);
    fill_scene({0.5, 0.25, 0, 1});
    const auto picture = create_target(8, 8);
    auto encoder = device_->create_encoder("copy");
    // Draws this one pass by itself, without the rest of the chain, so nothing but the copy shapes
    // the result.
    chain_->draw(*device_, encoder, PostPass::copy(true), {}, {.tex_a = &targets_->view(TargetId::Scene)},
                 picture.view(), picture.format());
    device_->submit(std::move(encoder));
    const auto pixels = device_->read_rgba8(picture).value();
    expect_near({pixels[0], pixels[1], pixels[2]}, {127, 42, 0});  // half of 0.5 / 0.5 and of 0.25 / 0.75
}

TEST_F(PostChainTest, AnOutputThatEncodesItselfIsRefused) {
    make(8, 8);
    const auto picture = create_target(8, 8);
    auto encoder = device_->create_encoder("post");
    // The picture itself is not sRGB; the format passed along is what gets refused.
    const auto drawn =
        chain_->frame(*device_, encoder, *targets_, {}, picture.view(), qv_gpu::TextureFormat::Bgra8UnormSrgb);
    ASSERT_FALSE(drawn);
    EXPECT_TRUE(drawn.error().ends_with(" is sRGB: the tone mapper already applies the sRGB encoding"));
}

TEST(Gaussian, WeightsSumUpAndSigmaZeroIsABox) {
    const auto flat = post::gaussian({0.5f, 1}, {1, 0}, 0);
    // Thirteen equal weights of 1 / 13 add up to 1. Entry i belongs to offset i - 6, so the last
    // one lies 6 * 0.5 = 3 along x.
    EXPECT_FLOAT_EQ(flat.c[0][2], 1 / 13.0f);
    EXPECT_FLOAT_EQ(flat.c[12][0], 3);
    const auto round = post::gaussian({1, 1}, {0, 1}, 1);
    // The ratio of the weights at offsets 1 and 0 does not depend on how they were scaled to their
    // sum.
    EXPECT_FLOAT_EQ(round.c[7][2] / round.c[6][2], std::exp(-0.5f));
}

}  // namespace
}  // namespace qv_render
