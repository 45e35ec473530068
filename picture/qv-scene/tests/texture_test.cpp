/*
 * Tests the way from asset bytes to GPU objects: textures through texture::upload, and pixel
 * shaders through ShaderCache and pipeline::pixel_source. Uploads run on two devices, the
 * fixture's own and a plain one without block compression, and both must accept the same images
 * and show nearly the same picture. Pictures are compared by drawing them into a target and
 * reading that back. The last test only compares shader text and needs no device.
 */
#include "qv-scene/texture.hpp"

#include <gmock/gmock.h>

#include "qv-gpu/tests/gpu_fixture.hpp"
#include "qv-scene/pipeline.hpp"
#include "writers/shaders.hpp"
#include "writers/textures.hpp"

using namespace qv_scene;
using qv_assets::texture::Dds;

namespace {

struct TextureTest : GpuTest {
    // A device on which compressed textures have to be unpacked.
    static qv_gpu::Device create_plain_device() {
        // Nothing but a label is asked for. WebGPU enables optional features only on request, so
        // block compression is off here even if the adapter supports it.
        return qv_gpu::Instance().adapters().front().create_device({.label = "without compression"}).value();
    }
};

// The first texels of a texture, as a shader reads them.
std::vector<std::uint8_t> sampled(const qv_gpu::Device& device, const GpuTexture& texture) {
    // textureLoad reads level 0 at the pixel's own position, without a sampler or filtering. The
    // target below has the texture's size, so each pixel shows exactly one texel.
    const auto shader = device.create_shader_module("read", full_screen + R"(
        @group(0) @binding(0) var picture: texture_2d<f32>;
        @fragment fn fs(@builtin(position) at: vec4f) -> @location(0) vec4f { return textureLoad(picture, vec2i(at.xy), 0); })");
    const auto pipeline = device.create_render_pipeline({.label = "read",
                                                         .vertex = {&*shader},
                                                         .fragment = qv_gpu::ShaderEntry{&*shader},
                                                         .targets = {{.format = qv_gpu::TextureFormat::Rgba8Unorm}}});
    const qv_gpu::Texture target =
        device.create_texture({.label = "target",
                               .usage = qv_gpu::TextureUsage::RenderTarget | qv_gpu::TextureUsage::CopySource,
                               .width = texture.texture.width(),
                               .height = texture.texture.height()});
    qv_gpu::CommandEncoder encoder = device.create_encoder("read");
    {
        // The pass lives in its own block so that it ends before the encoder is submitted; an
        // encoder can't be finished while a pass is open.
        qv_gpu::RenderPass pass = encoder.begin_pass({.colors = {{&target.view(), qv_gpu::Color{}}}});
        pass.set_pipeline(*pipeline);
        pass.set_bind_group(
            0, device.create_bind_group("read", pipeline->bind_group_layout(0), {{0, &texture.texture.view()}}));
        pass.draw(3);
    }
    device.submit(std::move(encoder));
    return device.read_rgba8(target).value();
}

}  // namespace

TEST_F(TextureTest, LooksTheSameWhetherTheGpuOrTheProcessorUnpacksIt) {
    const auto picture = demo::Picture::paint(16, 8, [](std::uint32_t x, std::uint32_t y) {
        return demo::Colour{static_cast<std::uint8_t>(x * 16), static_cast<std::uint8_t>(y * 30), 200, 255};
    });
    // The parsed image refers to these bytes instead of owning them, so they are kept in a
    // variable that outlives both uploads.
    const demo::Bytes file = demo::textures::dds(picture, demo::Pixels::bc1);
    const Dds image = Dds::parse(file).value();
    const qv_gpu::Device plain = create_plain_device();
    const auto compressed = texture::upload(device, image, false);
    const auto unpacked = texture::upload(plain, image, false);
    ASSERT_TRUE(compressed && unpacked);
    EXPECT_EQ(compressed->texture.format(), qv_gpu::TextureFormat::Bc1RgbaUnorm);
    EXPECT_EQ(unpacked->texture.format(), qv_gpu::TextureFormat::Rgba8Unorm);

    const auto from_gpu = sampled(device, *compressed), from_processor = sampled(plain, *unpacked);
    ASSERT_EQ(from_gpu.size(), 16 * 8 * 4);
    for (std::size_t i = 0; i < from_gpu.size(); ++i) {
        // Decoders may round the blended colours of a BC1 block differently, hence the tolerance
        // of 1.
        ASSERT_NEAR(from_gpu[i], from_processor[i], 1) << "byte " << i;
    }
    // Byte 60 is the red of the top row's last texel, painted 240 against 0 at the left. This
    // catches two pictures that agree only because both are blank; the wide margin allows for
    // lossy compression.
    EXPECT_GT(from_gpu[4 * 15], from_gpu[0] + 150) << "red grows to the right";
}

TEST_F(TextureTest, TakesWhatGpusCanHave) {
    using enum qv_assets::texture::Format;
    using enum qv_assets::texture::Shape;
    // Half a mebibyte is enough for every image that should be taken, so the other cases fail for
    // their shape or level count, not for lack of bytes.
    const std::vector<std::uint8_t> bytes(1 << 19);
    struct Case {
        const char* what;
        Dds image;
        bool taken;
    };
    const auto image = [&](qv_assets::texture::Format format, std::uint32_t size, std::uint32_t mips = 1,
                           qv_assets::texture::Shape shape = Flat, std::uint32_t depth = 1) {
        return Dds{.payload = bytes,
                   .width = size,
                   .height = size,
                   .depth = depth,
                   .mip_count = mips,
                   .format = format,
                   .shape = shape};
    };
    Dds short_of_bytes = image(Bc1, 64);
    // BC1 takes half a byte per texel, so 64 by 64 needs 2048 bytes; this leaves 2047.
    short_of_bytes.payload = short_of_bytes.payload.first(64 * 64 / 2 - 1);
    // A side of 256 has 9 levels, from 256 down to 1, so 10 is one too many. The huge count must
    // be turned down as well, without working through its levels. Both devices have to give the
    // same answer, so a part block is refused even where the texture would be unpacked.
    const Case cases[] = {{"whole blocks", image(Bc1, 8), true},
                          {"part of a block", image(Bc1, 6), false},
                          {"uncompressed", image(Bgra8, 6), true},
                          {"all levels", image(Bc3, 256, 9), true},
                          {"more levels than there are", image(Bc3, 256, 10), false},
                          {"billions of levels", image(Bc3, 256, 0xFFFFFFFF), false},
                          {"nothing", image(Bgra8, 0), false},
                          {"cube", image(Bc3, 16, 5, Cube), true},
                          {"volume", image(Bgra8, 8, 4, Volume, 4), true},
                          {"compressed volume", image(Bc1, 8, 1, Volume, 4), false},
                          {"too few bytes", short_of_bytes, false}};
    const qv_gpu::Device plain = create_plain_device();
    for (const Case& test : cases) {
        EXPECT_EQ(texture::upload(device, test.image, false).has_value(), test.taken) << test.what;
        EXPECT_EQ(texture::upload(plain, test.image, true).has_value(), test.taken) << test.what << ", unpacked";
    }
}

struct ShaderCacheTest : GpuTest {};

TEST_F(ShaderCacheTest, BuildsEachShaderOnceForEachAlphaTest) {
    const demo::Bytes code = demo::shaders::assemble("ps_3_0\ndcl_texcoord v0\nmov oC0, v0");
    // A running count shared by the whole process, so only the difference from an earlier reading
    // means anything.
    const auto built = [] { return pipeline::timings()[3]; };
    const double before = built();
    ShaderCache shaders;
    const auto plain = shaders.pixel(device, code, {}).value();
    const auto tested = shaders.pixel(device, code, 127).value();
    // The third request repeats the first and gets the same shader back. The threshold is part of
    // what is looked up, so the count rises by 2, not 1 or 3.
    EXPECT_EQ(shaders.pixel(device, code, {}).value(), plain);
    EXPECT_NE(plain, tested);
    EXPECT_EQ(built() - before, 2);

    const auto broken = shaders.pixel(device, demo::Bytes{1, 2, 3}, {});
    ASSERT_FALSE(broken);
    EXPECT_EQ(broken.error().stage, BuildError::Stage::Parse);
}

TEST(PixelSource, GetsItsOwnGroupAndAnAlphaTest) {
    const std::string shader =
        "@group(0) @binding(0) var<uniform> cf: array<vec4<f32>, 224>;\n"
        "@group(1) @binding(0) var tex_s0: texture_2d<f32>;\n"
        "struct PsIn {\n  @location(2) @interpolate(perspective, centroid) v0: vec4<f32>,\n}\n"
        "@fragment fn fs_main(a: PsIn) -> PsOut {\n}\n";
    // Without a threshold only two things change: the constants move from group 0 to group 2, and
    // the interpolation attribute goes. Textures stay in group 1.
    EXPECT_EQ(pipeline::pixel_source(shader, {}),
              "@group(2) @binding(0) var<uniform> cf: array<vec4<f32>, 224>;\n"
              "@group(1) @binding(0) var tex_s0: texture_2d<f32>;\n"
              "struct PsIn {\n  @location(2) v0: vec4<f32>,\n}\n"
              "@fragment fn fs_main(a: PsIn) -> PsOut {\n}\n");
    // WGSL doesn't let an entry point be called, so the old body becomes fs_inner and a new
    // fs_main wraps it. The threshold is 127 / 255 = 0.49803922, and alpha equal to it is
    // discarded too.
    EXPECT_THAT(pipeline::pixel_source(shader, 127), testing::EndsWith("fn fs_inner(a: PsIn) -> PsOut {\n}\n"
                                                                       "@fragment fn fs_main(a: PsIn) -> PsOut {\n"
                                                                       "  let o = fs_inner(a);\n"
                                                                       "  if (!(o.oc0.a > 0.49803922)) { discard; }\n"
                                                                       "  return o;\n}\n"));
    // A threshold of 0 is still a test, unlike none at all: it discards alpha of exactly 0. At 255
    // even full alpha of 1 is discarded.
    EXPECT_THAT(pipeline::pixel_source(shader, 0), testing::HasSubstr("o.oc0.a > 0.0)"));
    EXPECT_THAT(pipeline::pixel_source(shader, 255), testing::HasSubstr("o.oc0.a > 1.0)"));
}
