/*
 * Decodes small blocks and compares some of their pixels, as red, green, blue and alpha, with
 * known values. The two colour blocks hold the same end colours in opposite order and serve again
 * as the colour half of the BC2 and BC3 blocks. Their index byte 0xE4 gives pixels 0 to 3 the
 * palette entries 0 to 3.
 */
#include "qv-assets/bcdecode.hpp"

#include <gmock/gmock.h>

namespace {

using qv_assets::bcdecode::decode;
using qv_assets::texture::Format;
using testing::ElementsAre;
using Bytes = std::vector<std::uint8_t>;

// Some bytes of a picture, four for each pixel.
Bytes part(const std::optional<Bytes>& picture, std::size_t first, std::size_t count) {
    // An empty list fails the comparison that follows, where a short picture would be read past
    // its end.
    if (!picture || picture->size() < first + count) return {};
    return {picture->begin() + static_cast<std::ptrdiff_t>(first),
            picture->begin() + static_cast<std::ptrdiff_t>(first + count)};
}

const Bytes four_colours = {0x10, 0x84, 0x34, 0x12, 0xE4, 0x1B, 0x00, 0x00};
const Bytes three_colours = {0x34, 0x12, 0x10, 0x84, 0xE4, 0x1B, 0x00, 0x00};

TEST(BlockDecoding, MixesTheColoursOfABlock) {
    // 0x8410 widens to 132, 130, 132 and 0x1234 to 16, 69, 165. Pixel 2 lies a third of the way
    // between them: (2 * 132 + 16) / 3 is 93, rounded down.
    EXPECT_THAT(part(decode(Format::Bc1, 4, 4, four_colours), 0, 16),
                ElementsAre(132, 130, 132, 255, 16, 69, 165, 255, 93, 109, 143, 255, 54, 89, 154, 255));
    // The other order of the end colours leaves one step between them, and a hole.
    EXPECT_THAT(part(decode(Format::Bc1, 4, 4, three_colours), 8, 8), ElementsAre(74, 99, 148, 255, 0, 0, 0, 0));
}

TEST(BlockDecoding, ReadsAlphaOnItsOwn) {
    Bytes bc2 = {0xF0, 0x08, 0, 0, 0, 0, 0, 0};  // pixels 0 to 3: 0, 15, 8, 0
    bc2.insert(bc2.end(), three_colours.begin(), three_colours.end());
    // Four bits of alpha are multiplied by 17, so 8 gives 136. The colours are mixed in thirds
    // here, although their order would leave a hole in BC1.
    EXPECT_THAT(part(decode(Format::Bc2, 4, 4, bc2), 0, 16),
                ElementsAre(16, 69, 165, 0, 132, 130, 132, 255, 54, 89, 154, 136, 93, 109, 143, 0));

    // Pixels 0 to 3 take the steps 1, 2, 6 and 7 of a palette, three bits each.
    const int steps = 1 | 2 << 3 | 6 << 6 | 7 << 9;
    const auto bc3 = [&](std::uint8_t first, std::uint8_t last) {
        Bytes block = {first, last, steps & 0xFF, steps >> 8, 0, 0, 0, 0};
        block.insert(block.end(), four_colours.begin(), four_colours.end());
        const Bytes row = part(decode(Format::Bc3, 4, 4, block), 0, 16);
        return Bytes{row.at(3), row.at(7), row.at(11), row.at(15)};
    };
    // With the larger end first, step 2 is (6 * 200 + 60) / 7 = 180. The other way round it is (4
    // * 60 + 200) / 5 = 88, and steps 6 and 7 are 0 and 255.
    EXPECT_THAT(bc3(200, 60), ElementsAre(60, 180, 100, 80));
    EXPECT_THAT(bc3(60, 200), ElementsAre(200, 88, 0, 255));
}

TEST(BlockDecoding, CutsBlocksAtTheEdge) {
    Bytes blocks = four_colours;
    blocks.insert(blocks.end(), three_colours.begin(), three_colours.end());
    const auto picture = decode(Format::Bc1, 5, 3, blocks);
    ASSERT_TRUE(picture);
    EXPECT_EQ(picture->size(), 5u * 3 * 4);
    // Byte 12 is pixel 3, the last that the first block gives to the row; pixel 4 begins the
    // second block.
    EXPECT_THAT(part(picture, 12, 8), ElementsAre(54, 89, 154, 255, 16, 69, 165, 255)) << "the last two of row 0";

    blocks.pop_back();
    EXPECT_FALSE(decode(Format::Bc1, 5, 3, blocks)) << "a byte is missing";
    // Four bytes for each of these pixels come to nearly 2^66, more than 64 bits can count.
    EXPECT_FALSE(decode(Format::Bc1, 0xFFFFFFFF, 0xFFFFFFFF, blocks));
    EXPECT_FALSE(decode(Format::Bgra8, 1, 1, blocks)) << "not compressed";
}

TEST(BlockDecoding, ReadsTwoChannels) {
    const Bytes block = {10, 5, 0, 0, 0, 0, 0, 0, 20, 7, 1, 0, 0, 0, 0, 0};
    // The index bits are all zero but for the lowest of the second half, so pixel 0 alone takes
    // that half's other end, 7 instead of 20.
    EXPECT_THAT(part(qv_assets::bcdecode::decode_bc5(4, 4, block), 0, 8), ElementsAre(10, 7, 0, 255, 10, 20, 0, 255));
}

}  // namespace
