/*
 * Checks the decoding of Bink videos from the file header down to single symbols and colours.
 * decode runs the whole path: it parses the file, makes one Decoder and feeds it the video packet
 * of each frame in order, giving all pictures or the first error. The tests run it on a stored
 * video, on a video written from painted pictures and on faulty headers. Others go straight to
 * colour conversion, symbol trees and packets.
 */
#include "writers/video.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "every_block.hpp"
#include "qv-base/testing/damage.hpp"
#include "qv-gfx-formats/bink.hpp"
#include "qv-gfx-formats/bink_video.hpp"

namespace qv_gfx_formats {
namespace {

using bink_video::Decoder;
using bink_video::Frame;
using demo::ByteBuilder;
using demo::Bytes;

// Decodes all of a video; the last picture, or what went wrong.
std::expected<std::vector<Frame>, FormatError> decode(std::span<const std::uint8_t> file) {
    const auto video = Bink::parse(file);
    if (!video) return std::unexpected(video.error());
    auto decoder = Decoder::create(*video);
    if (!decoder) return std::unexpected(decoder.error());
    std::vector<Frame> frames;
    for (std::uint32_t i = 0; i < video->frames; ++i) {
        const auto packets = video->packets(i);
        if (!packets) return std::unexpected(FormatError{"no packet"});
        // One decoder serves all frames, because a picture may take over parts of the one before;
        // the order must stay.
        const auto frame = decoder->decode(packets->video);
        if (!frame) return std::unexpected(frame.error());
        frames.push_back(**frame);
    }
    return frames;
}

TEST(Videos, DecodeEveryKindOfBlock) {
    const auto frames = decode(every_block);
    ASSERT_TRUE(frames) << frames.error().message;
    ASSERT_EQ(frames->size(), 2U);
    const auto row = [&](std::size_t frame, std::size_t y) {
        const auto from = frames->at(frame).y.pixels.begin() + static_cast<std::ptrdiff_t>(32 * y);
        return std::vector<int>(from, from + 32);
    };
    // So many pixels of each value, then single ones.
    const auto pixels = [](std::initializer_list<std::pair<std::size_t, int>> alike,
                           std::initializer_list<int> rest = {}) {
        std::vector<int> all;
        for (const auto& [count, value] : alike) all.insert(all.end(), count, value);
        all.insert(all.end(), rest);
        return all;
    };
    EXPECT_EQ(row(0, 0),
              pixels({{12, 235}, {4, 16}}, {150, 147, 141, 132, 124, 115, 109, 106, 16, 17, 18, 19, 20, 21, 22, 23}));
    EXPECT_EQ(row(0, 8), pixels({{1, 50}, {2, 60}, {2, 70}, {2, 80}, {1, 97}, {8, 235}, {8, 220}, {8, 100}}));
    EXPECT_EQ(row(0, 16),
              pixels({{16, 200}}, {30, 30, 220, 220, 30, 30, 220, 220, 30, 30, 220, 220, 30, 30, 220, 220}));
    // Against picture 0 the eight values from 160 on are each 10 higher, the next two go up and
    // down by 8, and the last six are the same.
    EXPECT_EQ(row(1, 0), pixels({{16, 235}}, {160, 157, 151, 142, 134, 125, 119, 116, 24, 9, 18, 19, 20, 21, 22, 23}));
    EXPECT_EQ(row(1, 8), pixels({{13, 235}, {11, 220}, {8, 17}}));
}

TEST(Videos, ShowThePicturesTheyWereMadeOf) {
    // Odd sizes; colours change in whole squares of two pixels, so that nothing is lost between them.
    const auto painted = [](int shift) {
        return demo::Picture::paint(37, 21, [&](std::uint32_t x, std::uint32_t y) {
            // The remainder stays below 12, so that red ends at 220 and blue at 30, both within a
            // byte. At x 5, y 4 without a shift the square is 4: red 80, blue 170.
            const auto square = static_cast<std::uint8_t>((x / 2 + y / 2 + static_cast<std::uint32_t>(shift)) % 12);
            return demo::Colour{static_cast<std::uint8_t>(20 * square), 128,
                                static_cast<std::uint8_t>(250 - 20 * square), 255};
        });
    };
    // The second picture repeats the first and the third differs, so both unchanged and changed
    // content is covered.
    const std::vector<demo::Picture> pictures = {painted(0), painted(0), painted(3)};
    const auto frames = decode(demo::video(pictures, 25));
    ASSERT_TRUE(frames) << frames.error().message;
    for (std::size_t i = 0; i < pictures.size(); ++i) {
        const std::vector<std::uint8_t> rgba = frames->at(i).to_rgba();
        ASSERT_EQ(rgba.size(), 4U * 37 * 21);
        int worst = 0;
        for (std::size_t at = 0; at < rgba.size(); ++at)
            worst = std::max(worst, std::abs(rgba[at] - pictures[i].pixels[at / 4][at % 4]));
        // Rounding on the way to luma and chroma and back may cost a few steps, so a channel may
        // be off by up to 4.
        EXPECT_LE(worst, 4) << "picture " << i;
    }
}

TEST(Videos, ConvertStudioRangeColours) {
    Frame frame = Frame::blank(1, 1);
    EXPECT_EQ(frame.u.pixels.size(), 64U);
    // Zero chroma is far below the neutral 128: that lifts green, while red and blue fall below 0
    // and are held there.
    EXPECT_THAT(frame.to_rgba(), testing::ElementsAre(0, 135, 0, 255));
    frame.u.pixels[0] = frame.v.pixels[0] = 128;
    frame.y.pixels[0] = 235;
    EXPECT_THAT(frame.to_rgba(), testing::ElementsAre(255, 255, 255, 255));
    frame.y.pixels[0] = 16;
    EXPECT_THAT(frame.to_rgba(), testing::ElementsAre(0, 0, 0, 255));
}

TEST(VideoTrees, OrderTheirSymbols) {
    const auto symbols = [](std::uint8_t low, std::uint8_t high) {
        const Bytes packet = {low, high};
        Bits in(packet, 0);
        const auto order = Tree::read(in).symbols;
        return std::vector<int>(order.begin(), order.end());
    };
    // Codebook 1; the listed symbol 5, then the others; or pairs that change places where a bit is set.
    EXPECT_THAT(symbols(0x11, 0x05), testing::ElementsAre(5, 0, 1, 2, 3, 4, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15));
    EXPECT_THAT(symbols(0x81, 0x02), testing::ElementsAre(1, 0, 2, 3, 5, 4, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15));
    EXPECT_THAT(symbols(0xF0, 0xFF), testing::ElementsAre(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15));
}

Bytes header(std::uint32_t frames, std::uint32_t width, std::uint32_t tracks, std::initializer_list<std::uint32_t> rest,
             std::uint32_t height = 8) {
    ByteBuilder file;
    file.text("BIKi").u32(0).u32(frames).u32(0).u32(0).u32(width).u32(height).u32(30).u32(0).u32(0).u32(tracks);
    for (const std::uint32_t word : rest) file.u32(word);
    return file.bytes;
}

TEST(VideoFiles, AreCheckedBeforeTheyAreDecoded) {
    // One frame needs two offsets: with a single one the file ends at 0x30. The low bit is not
    // part of an offset, so 0x35 and 0x34 mark the same place and do not count as decreasing.
    const std::pair<Bytes, std::string_view> cases[] = {
        {{'B', 'I'}, "bink: bad signature"},
        {ByteBuilder().text("BIKi").fill(16).bytes, "bink: truncated at 0x14"},
        {header(1, 0, 0, {}), "bink: implausible header"},
        {header(1, 8, 33, {}), "bink: implausible header"},
        {header(1, 8, 0, {0x34}), "bink: truncated at 0x30"},
        {header(1, 8, 0, {0x200, 0x100}), "bink: frame offsets not increasing"},
        {header(1, 0x4000, 0, {0x35, 0x34}, 0x4000), "bink: 16384 x 16384 pixels are too many"},
        {header(2, 8, 0, {0x101, 0x100, 0x200}), "no packet"},
    };
    for (const auto& [file, message] : cases) EXPECT_EQ(decode(file).error().message, message);

    Bytes old(std::begin(every_block), std::end(every_block));
    old[3] = 'g';
    EXPECT_EQ(decode(old).error().message, "bink: revision g is not decoded");
    old[3] = 0xE9;
    EXPECT_EQ(decode(old).error().message, "bink: revision é is not decoded");
}

TEST(VideoFiles, CutSoundFromPictures) {
    // One track; a frame with an empty sound packet and two bytes of video.
    Bytes file = header(1, 8, 1, {0, 0x0001BB80, 7, 0x41, 0x46});
    // The header and its five further words make up 64 bytes, so the packet starts at 0x40, which
    // is the offset 0x41 without its low bit.
    file.resize(0x40);
    file.insert(file.end(), {0, 0, 0, 0, 5, 6});
    const auto video = Bink::parse(file);
    ASSERT_TRUE(video) << video.error().message;
    // Only the low 16 bits of 0x0001BB80 are the rate, 48000.
    EXPECT_EQ(video->tracks.at(0).sample_rate, 0xBB80);
    EXPECT_EQ(video->tracks.at(0).id, 7U);
    EXPECT_EQ(video->fps(), 30);
    const auto packets = video->packets(0);
    ASSERT_TRUE(packets);
    EXPECT_TRUE(packets->audio.at(0).empty());
    EXPECT_THAT(packets->video, testing::ElementsAre(5, 6));
    EXPECT_FALSE(video->packets(1));
}

TEST(VideoFiles, SurviveDamage) {
    qv_base::expect_survives_damage(every_block, decode);
}

}  // namespace
}  // namespace qv_gfx_formats
