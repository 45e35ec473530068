/*
 * Builds a sound track bit by bit and checks what MovieSound makes of it: length, level, silence
 * at the end and an identical second pass after a rewind. The steady left channel makes any seam
 * between blocks or fault in the rate conversion show as a changed value.
 */
#include "qv-audio/movie.hpp"

#include <gmock/gmock.h>

namespace qv_audio {
namespace {

// Packets of one block each, in stereo at 22050 Hz: the left channel has a steady value, the right one is silent.
std::vector<std::uint8_t> packet() {
    std::vector<bool> bits(34);
    // Lowest bit first, in the same order in which the bits are later laid into the bytes.
    const auto put = [&](std::uint32_t value, int count) {
        for (int i = 0; i < count; ++i) bits.push_back(value >> i & 1);
    };
    for (const bool left : {true, false}) {
        put(left ? 24 : 0, 5);  // the steady part: 2^24 / 2^23 times 2^22
        put(left ? 1u << 22 : 0, 23);
        put(0, 1);
        put(0, 29);  // the lowest frequency
        for (int band = 0; band < 23; ++band) put(0, 8);
        for (int run = 0; run < 2; ++run) put(1 | 15 << 1, 9);  // silence in 512 frequencies
    }
    // Rounds up to whole 32-bit words: 34 bits and twice 260 make 554, which take 18 words or 72
    // bytes.
    std::vector<std::uint8_t> bytes((bits.size() + 31) / 32 * 4);
    for (std::size_t i = 0; i < bits.size(); ++i) bytes[i / 8] |= static_cast<std::uint8_t>(bits[i] << i % 8);
    return bytes;
}

TEST(MovieSound, PlaysItsPacketsAtTheRateOfTheOutput) {
    const auto bytes = packet();
    auto sound = MovieSound::open({.sample_rate = 22050, .flags = 0x3000, .packets = {bytes, bytes}}, 44100);
    ASSERT_TRUE(sound);
    std::vector<float> first(2 * 5000), second(2 * 5000);
    // The last input frame has no successor to blend towards, so 1920 frames give 1919 steps of
    // two, 3838 frames.
    EXPECT_EQ(sound->render(first), 2u * (2 * 960 - 1)) << "two blocks of 960 frames, twice as many at twice the rate";
    EXPECT_GT(first[0], 0);
    for (std::size_t frame = 0; frame < 3800; ++frame) {
        ASSERT_NEAR(first[2 * frame], first[0], 1e-6) << frame;
        ASSERT_EQ(first[2 * frame + 1], 0) << frame;
    }
    EXPECT_EQ(sound->render(second), 0u);
    sound->rewind();
    sound->render(second);
    EXPECT_EQ(first, second);
}

TEST(MovieSound, RefusesTracksOfTheOtherKind) {
    // The flags differ from the accepted track only in 0x1000, so that bit must mark the DCT kind.
    EXPECT_EQ(MovieSound::open({.sample_rate = 22050, .flags = 0x2000, .packets = {}}, 44100).error(),
              "not a DCT track");
}

}  // namespace
}  // namespace qv_audio
