/*
 * Builds DDS images and texture containers with the demo writers, parses them and compares layout,
 * names and errors with fixed values. Failures are compared as text, including the position that
 * the parser names. Many expected offsets rest on small_image being 136 bytes long, so a change to
 * it or to the writers' layout shifts them. Damage runs cover the container parser and both
 * readers of companion data.
 */
#include "qv-assets/texture.hpp"

#include <gmock/gmock.h>

#include <functional>

#include "qv-assets/bcdecode.hpp"
#include "qv-base/testing/damage.hpp"
#include "writers/textures.hpp"

namespace {

using demo::Bytes;
using demo::DdsHeader;
using demo::textures::Texture;
using qv_assets::bytes::Range;
using qv_assets::texture::Dds;
using qv_assets::texture::Format;
using qv_assets::texture::Shape;
using qv_assets::texture::Sxet;
using testing::ElementsAre;

// Gives success a text of its own, so that a case which should fail but parses shows up as a
// mismatch.
template <typename T>
std::string error_of(const std::expected<T, qv_assets::bytes::Error>& result) {
    return result ? "no error" : result.error().text();
}

TEST(DdsImage, ReadsWhatItsWriterPaints) {
    // Each half fills exactly one 4×4 block with a single colour, so block compression loses
    // nothing that the comparison could see.
    const auto picture = demo::Picture::paint(8, 4, [](auto x, auto) {
        return x < 4 ? demo::Colour{255, 0, 0, 255} : demo::Colour{0, 0, 255, 0};
    });
    for (const auto& [pixels, format] :
         {std::pair(demo::Pixels::bc1, Format::Bc1), std::pair(demo::Pixels::bc3, Format::Bc3),
          std::pair(demo::Pixels::plain, Format::Bgra8)}) {
        const Bytes file = demo::textures::dds(picture, pixels);
        const auto image = Dds::parse(file);
        ASSERT_TRUE(image) << image.error().text();
        EXPECT_EQ(image->format, format);
        EXPECT_EQ(image->mip_count, 4u);
        const auto largest = image->subresource(0, 0);
        ASSERT_TRUE(largest);
        if (format == Format::Bgra8) {
            EXPECT_THAT(largest->first(4), ElementsAre(0, 0, 255, 255));
            continue;
        }
        const auto decoded = qv_assets::bcdecode::decode(format, 8, 4, *largest);
        ASSERT_TRUE(decoded);
        const std::uint8_t blue_alpha = format == Format::Bc3 ? 0 : 255;
        // Bytes 12 to 19 are pixels 3 and 4 of the first row: the last of the red block and the
        // first of the blue one.
        EXPECT_THAT(std::span(*decoded).subspan(12, 8), ElementsAre(255, 0, 0, 255, 0, 0, 255, blue_alpha));
    }
}

TEST(DdsImage, LaysOutLevelsAndFaces) {
    // A 5×3 face takes two blocks of 8 bytes, then one block each for 2×1 and 1×1: 16 + 8 + 8 = 32
    // bytes, and six faces make 192.
    const Bytes cube = demo::textures::dds(DdsHeader{.width = 5, .height = 3, .mips = 3, .cube = true}, Bytes(192));
    const auto image = Dds::parse(cube);
    ASSERT_TRUE(image) << image.error().text();
    EXPECT_EQ(image->shape, Shape::Cube);
    const auto levels = image->mips();
    ASSERT_EQ(levels.size(), 3u);
    EXPECT_EQ(levels[0].padded_width, 8u);
    EXPECT_EQ(levels[0].padded_height, 4u);
    EXPECT_EQ(levels[0].size, 16u);
    EXPECT_EQ(levels[1].width, 2u);
    EXPECT_EQ(levels[1].height, 1u);
    EXPECT_EQ(levels[2].offset, 24u);

    // The last level of the last face must end exactly where the payload does.
    const auto last = image->subresource(5, 2);
    ASSERT_TRUE(last);
    EXPECT_EQ(last->data() + last->size(), image->payload.data() + image->payload.size());
    EXPECT_FALSE(image->subresource(6, 0));
    EXPECT_FALSE(image->subresource(0, 3));

    // Three slices of one 16-byte block, then a single slice, since the depth halves with each
    // level: the second level starts at 48. DXT2 is BC2 with premultiplied alpha.
    const Bytes volume = demo::textures::dds(DdsHeader{.mips = 2, .depth = 3, .code = "DXT2"}, Bytes(3 * 16 + 16));
    const auto solid = Dds::parse(volume);
    ASSERT_TRUE(solid) << solid.error().text();
    EXPECT_EQ(solid->shape, Shape::Volume);
    EXPECT_EQ(solid->format, Format::Bc2);
    EXPECT_TRUE(solid->premultiplied);
    EXPECT_EQ(solid->mips()[1].offset, 48u);
}

TEST(DdsImage, SaysWhatIsWrongWithAFile) {
    const auto file = [](DdsHeader header, std::size_t payload) { return demo::textures::dds(header, Bytes(payload)); };
    // For missing bytes the position is where the file would have to end, not where it does: 128 +
    // 8 = 0x88 for a payload one byte short. Likewise 0xFFFFFFFF levels of 8 bytes each end at
    // 0x800000078.
    const std::pair<Bytes, const char*> cases[] = {
        {{}, "dds magic @0x0"},
        {{'D', 'D', 'S', ' ', 124, 0, 0, 0}, "dds header @0x80"},
        {file({.code = "DX10"}, 8), "pixel format @0x54"},
        {file({.width = 0}, 8), "dds size @0xc"},
        {file({}, 7), "dds payload @0x88"},
        // Four billion levels that all hold a block, and a volume whose size no 64 bits can hold.
        {file({.mips = 0xFFFFFFFF}, 64), "dds payload @0x800000078"},
        {file({.width = 65536, .height = 65536, .depth = 0xFFFFFFFF, .code = ""}, 64),
         "dds payload @0xffffffffffffffff"},
    };
    for (const auto& [bytes, text] : cases) EXPECT_EQ(error_of(Dds::parse(bytes)), text);
}

Bytes small_image() {
    // 128 bytes of header and one block of 8; the sevens make the payload recognisable.
    return demo::textures::dds(DdsHeader{}, Bytes(8, 7));
}

TEST(TextureContainer, FindsItsImagesAndNames) {
    const Bytes file = demo::textures::container({{11, "a", small_image()}});
    // 40 for the header, 64 for the entry, 28 for the directory, 4 + 136 for the image behind its
    // length, 4 for the tail mark and 8 + 1 for the name.
    EXPECT_EQ(file.size(), 285u);
    const auto sxet = Sxet::parse(file);
    ASSERT_TRUE(sxet) << sxet.error().text();
    ASSERT_EQ(sxet->entries.size(), 1u);
    EXPECT_EQ(sxet->entries[0].identifier, 11u);
    EXPECT_THAT(sxet->images, ElementsAre(Range{136, 272}));
    EXPECT_THAT(sxet->entry_image, ElementsAre(0u));
    EXPECT_EQ(sxet->names.at(0).second, "a");
    ASSERT_TRUE(sxet->dds(file, 0));
    EXPECT_EQ(sxet->dds(file, 0)->payload[0], 7);
    EXPECT_EQ(error_of(sxet->dds(file, 1)), "sxet image index @0x1");
    EXPECT_FALSE(sxet->halves);
}

TEST(TextureContainer, PairsSmallImagesWithFullSizeOnes) {
    const Bytes full = demo::textures::dds(DdsHeader{.width = 8}, Bytes(16));
    const auto [file, companion] =
        demo::textures::streamed_container({{{5, "road", small_image()}, full}, {{6, "wall", small_image()}, full}});
    const auto sxet = Sxet::parse(file);
    ASSERT_TRUE(sxet) << sxet.error().text();
    EXPECT_TRUE(sxet->halves);
    EXPECT_THAT(sxet->entry_image, ElementsAre(0u, std::nullopt, 1u, std::nullopt));
    EXPECT_TRUE(sxet->is_streamed_half(3));
    EXPECT_FALSE(sxet->is_streamed_half(2));

    const auto images = qv_assets::texture::streamtex_images(companion);
    ASSERT_TRUE(images) << images.error().text();
    EXPECT_THAT(*images, ElementsAre(Range{4, 148}, Range{152, 296}));

    // One record of the companion, 4 bytes of length and 144 of image, is also a complete
    // single-image file.
    const auto alone = qv_assets::texture::streamed_bin(std::span(companion).first(148));
    ASSERT_TRUE(alone) << alone.error().text();
    EXPECT_EQ(alone->width, 8u);
}

TEST(TextureContainer, SaysWhatIsWrongWithAFile) {
    const Bytes valid = demo::textures::container({{11, "a", small_image()}});
    // The positions follow from the layout of the valid file. Setting byte 17 makes the entry
    // count 1 + 256 = 257, whose table would end at 40 + 64 × 257 = 0x4068. Setting byte 133 makes
    // the image length 136 + 256 = 392, so the image would end at 136 + 392 = 0x210.
    const std::pair<std::function<void(Bytes&)>, const char*> cases[] = {
        {[](Bytes& file) { file[0] = 0; }, "sxet magic @0x0"},
        {[](Bytes& file) { file.resize(6); }, "read past end @0x4"},
        {[](Bytes& file) { file[17] = 1; }, "sxet table @0x4068"},
        {[](Bytes& file) { file[40] = 1; }, "sxet entry @0x28"},
        {[](Bytes& file) { file[133] = 1; }, "sxet image @0x210"},
        {[](Bytes& file) { file[136] = 0; }, "sxet image count @0x84"},
        {[](Bytes& file) { file[108] = 1; }, "sxet dir @0x68"},
        {[](Bytes& file) { file[128] = 4; }, "sxet dir offset @0x78"},
        {[](Bytes& file) { file[272] = 0; }, "sxet tail @0x110"},
        {[](Bytes& file) { file[280] = 2; }, "sxet name @0x114"},
        {[](Bytes& file) { file.resize(276); }, "sxet name count @0x110"},
    };
    for (const auto& [damage, text] : cases) {
        Bytes file = valid;
        damage(file);
        EXPECT_EQ(error_of(Sxet::parse(file)), text);
    }
}

TEST(TextureContainer, SurvivesDamage) {
    qv_base::expect_survives_damage(demo::textures::container({{11, "a", small_image()}}), [](auto bytes) {
        const auto sxet = Sxet::parse(bytes);
        if (!sxet) return false;
        const auto image = sxet->dds(bytes, 0);
        return image && image->mips().size() > 0;
    });
    const Bytes full = small_image();
    // A streamed container takes the pairing path in Sxet::parse, where the one above goes through
    // the directory.
    const auto streamed = demo::textures::streamed_container({{{5, "road", full}, full}});
    qv_base::expect_survives_damage(streamed.container, Sxet::parse);
    qv_base::expect_survives_damage(streamed.companion, qv_assets::texture::streamtex_images);
    qv_base::expect_survives_damage(streamed.companion, qv_assets::texture::streamed_bin);
}

}  // namespace
