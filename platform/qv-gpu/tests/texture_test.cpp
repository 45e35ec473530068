/*
 * Exercises texture creation, upload, read-back, clearing and copying on a real device, then the
 * format helpers without one. The device tests share the fixture's device and go round in a
 * circle: known bytes or a clear colour go in through the creation and encoder calls, and come
 * back through a read to be compared texel by texel. Refusals are checked by fragments of the
 * error text, so a reworded message can break them.
 */
#include <gmock/gmock.h>

#include "qv-gpu/tests/gpu_fixture.hpp"

using namespace qv_gpu;
using testing::AllOf;
using testing::HasSubstr;

// Counts upwards, so that every texel is different.
std::vector<std::byte> counted_bytes(std::size_t count) {
    std::vector<std::byte> bytes(count);
    // The cast wraps at 256. The largest texture filled here takes 120 bytes, so no value repeats
    // and a level read from the wrong place cannot match by accident.
    for (std::size_t i = 0; i < count; ++i) bytes[i] = static_cast<std::byte>(i);
    return bytes;
}

// Fixes the order in which creation expects its bytes: layer by layer, and within a layer from the
// largest mip to the smallest. A cube face of 2 by 2 takes 16 + 4 bytes, so face 5 starts at 5 *
// 20 = 100.
TEST_F(GpuTest, TexelsGivenAtCreationLandInTheirLayersAndMips) {
    using enum TextureUsage;
    struct Level {
        TextureRegion region;
        std::size_t start;  // in the bytes given at creation
        std::size_t size;
    };
    struct Case {
        TextureDescription texture;
        std::size_t bytes;
        std::vector<Level> levels;
    };
    const TextureUsage usage = Sampled | CopyTarget | CopySource;
    // The volume keeps all slices of a mip together: four of 8 bytes, then two of 4, which puts
    // slice 3 at byte 24. The compressed texture never goes below one block of 8 bytes, even at
    // mip 3, which is a single texel.
    const Case cases[] = {
        {{.label = "cube", .usage = usage, .width = 2, .height = 2, .shape = TextureShape::Cube, .mip_levels = 2},
         6 * (16 + 4),
         {{{.mip = 0, .layer = 0, .layers = 1}, 0, 16},
          {{.mip = 1, .layer = 0, .layers = 1}, 16, 4},
          {{.mip = 0, .layer = 5, .layers = 1}, 100, 16}}},
        {{.label = "volume",
          .usage = usage,
          .width = 2,
          .height = 1,
          .depth = 4,
          .shape = TextureShape::Volume,
          .mip_levels = 2},
         32 + 8,
         {{{.mip = 0}, 0, 32}, {{.mip = 0, .layer = 3}, 24, 8}, {{.mip = 1}, 32, 8}}},
        {{.label = "compressed",
          .format = TextureFormat::Bc1RgbaUnorm,
          .usage = usage,
          .width = 8,
          .height = 4,
          .mip_levels = 4},
         16 + 8 + 8 + 8,
         {{{.mip = 0}, 0, 16}, {{.mip = 1}, 16, 8}, {{.mip = 3}, 32, 8}}},
    };
    for (const Case& test : cases) {
        const auto bytes = counted_bytes(test.bytes);
        const auto texture = device.create_texture(test.texture, bytes);
        ASSERT_TRUE(texture) << texture.error().text;
        for (const Level& level : test.levels) {
            const auto expected = std::vector(bytes.begin() + level.start, bytes.begin() + level.start + level.size);
            EXPECT_EQ(device.read_texture(*texture, level.region).value(), expected)
                << test.texture.label << " from byte " << level.start;
        }
    }
}

TEST_F(GpuTest, ClearThroughAnSrgbViewIsStoredEncoded) {
    using enum TextureUsage;
    const Texture texture = device.create_texture(
        {.label = "menu", .usage = RenderTarget | CopySource, .view_format = TextureFormat::Rgba8UnormSrgb});
    const TextureView view = texture.create_view({.label = "menu", .format = TextureFormat::Rgba8UnormSrgb});
    CommandEncoder encoder = device.create_encoder("clear");
    encoder.begin_pass({.colors = {{&view, Color{0.5, 0, 1, 0.2}}}});
    device.submit(std::move(encoder));
    // Linear 0.5 encodes to about 0.735 in sRGB, which is 188 of 255. Alpha is not encoded, so 0.2
    // is stored as 51.
    EXPECT_EQ(texels_of(texture), (std::vector<Texel>{{188, 0, 255, 51}}));
}

TEST_F(GpuTest, RefusedTextureNamesItsLabelAndTheReason) {
    // Sixteen texels of 4 bytes need 64, and both numbers must appear in the message.
    const auto short_of_data = device.create_texture({.label = "decal", .width = 4, .height = 4}, counted_bytes(60));
    ASSERT_FALSE(short_of_data);
    EXPECT_THAT(short_of_data.error().text, AllOf(HasSubstr("decal"), HasSubstr("64"), HasSubstr("60")));

    // A width of 6 is not a whole number of 4-texel blocks. The library's own refusal comes back
    // before the empty data is measured.
    const auto part_of_a_block =
        device.create_texture({.label = "tyre", .format = TextureFormat::Bc1RgbaUnorm, .width = 6, .height = 4}, {});
    ASSERT_FALSE(part_of_a_block);
    EXPECT_THAT(part_of_a_block.error().text, AllOf(HasSubstr("tyre"), HasSubstr("multiple of the block")));
}

TEST_F(GpuTest, TextureThatNoCardCanHoldIsRefusedForLackOfMemory) {
    const std::uint32_t side = device.limits().texture_2d_side;
    // With a side of 16384 this asks for 2^28 texels of 16 bytes in 256 layers, 2^40 bytes in all.
    const TextureDescription terabyte = {
        .label = "world", .format = TextureFormat::Rgba32Float, .width = side, .height = side, .depth = 256};
    const auto texture = device.create_texture(terabyte, {});
    ASSERT_FALSE(texture);
    EXPECT_THAT(texture.error().text, HasSubstr("Alloc"));
}

TEST_F(GpuTest, CopiesAPartOfOneTextureIntoAnother) {
    using enum TextureUsage;
    const auto from = device.create_texture(
        {.label = "from", .usage = CopyTarget | CopySource, .width = 3, .height = 2}, counted_bytes(24));
    ASSERT_TRUE(from);
    const Texture to =
        device.create_texture({.label = "to", .usage = CopyTarget | CopySource, .width = 2, .height = 2});
    CommandEncoder encoder = device.create_encoder("copy");
    // The height is left at 0 and so reaches to the bottom edge. Column 2 of a row of 12 bytes
    // starts at bytes 8 and 20, and lands in column 1 of the target, whose other texels are still
    // zero.
    encoder.copy_texture(*from, {.x = 2, .width = 1}, to, {.x = 1});
    device.submit(std::move(encoder));
    const std::vector<Texel> expected = {{0, 0, 0, 0}, {8, 9, 10, 11}, {0, 0, 0, 0}, {20, 21, 22, 23}};
    EXPECT_EQ(texels_of(to), expected);
}

TEST(TextureFormat, KnowsItsSrgbTwin) {
    EXPECT_EQ(without_srgb(TextureFormat::Bgra8UnormSrgb), TextureFormat::Bgra8Unorm);
    EXPECT_EQ(without_srgb(TextureFormat::Rgba16Float), TextureFormat::Rgba16Float);
    EXPECT_EQ(with_srgb(TextureFormat::Bc3RgbaUnorm), TextureFormat::Bc3RgbaUnormSrgb);
    EXPECT_TRUE(is_srgb(TextureFormat::Rgba8UnormSrgb));
    EXPECT_FALSE(is_srgb(TextureFormat::Rgba8Unorm));
}

TEST(Surface, PrefersAFormatForOrdinaryPictures) {
    using enum TextureFormat;
    // The float format comes first in the list, so taking the first entry would fail here.
    EXPECT_EQ(preferred_format(std::vector{Rgba16Float, Bgra8UnormSrgb, Bgra8Unorm}), Bgra8UnormSrgb);
    EXPECT_EQ(preferred_format(std::vector{Rgba16Float}), Rgba16Float);
}
