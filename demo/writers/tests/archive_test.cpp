/*
 * Checks the archive writer against bytes written out by hand and against a separate decoder. The
 * fixed cases pin down the header, the table and the size in front of packed contents. The round
 * trips run both compressors and compare what unpack() makes of their output with the input.
 */
#include "writers/archive.hpp"

#include <gmock/gmock.h>

#include <array>
#include <string>

namespace demo {
namespace {

// Unpacks a stream the slow and obvious way, with a real ring.
Bytes unpack(const Bytes& stream) {
    std::array<std::uint8_t, 4096> ring = {};
    // Writing starts 18 bytes before the ring's end, 18 being the longest copy (15 + 3). Copies
    // name absolute places in the ring, so another start would fetch the wrong bytes.
    std::size_t head = 4078;
    Bytes out;
    const auto put = [&](std::uint8_t byte) {
        out.push_back(byte);
        ring[head] = byte;
        head = (head + 1) % ring.size();
    };
    for (std::size_t at = 0; at < stream.size();) {
        const int flags = stream.at(at++);
        // The lowest bit comes first, and the stream may end before all eight are used.
        for (int bit = 0; bit < 8 && at < stream.size(); ++bit) {
            if (flags >> bit & 1) {
                put(stream.at(at++));
                continue;
            }
            const int low = stream.at(at++);
            const int high = stream.at(at++);
            // 0xEE 0xF9 gives place 0xFEE = 4078 and 9 + 3 = 12 bytes. After a literal "ab" only
            // two of them are there yet, so the copy goes on to read what it has just put and
            // repeats the pair.
            const int place = low | (high & 0xF0) << 4;
            for (int i = 0; i < (high & 0x0F) + 3; ++i) put(ring[static_cast<std::size_t>(place + i) % ring.size()]);
        }
    }
    return out;
}

// Numbers with few different values, so that there is something to find again at all distances.
Bytes noise(std::size_t size, std::uint32_t values) {
    Bytes bytes;
    std::uint32_t state = 1;
    while (bytes.size() < size) {
        // The low bits of such a generator repeat after a few steps, so the value is taken from
        // bit 16 upwards.
        state = state * 1664525 + 1013904223;
        bytes.push_back(static_cast<std::uint8_t>((state >> 16) % values));
    }
    return bytes;
}

// The contents start at 24 + 2 * 20 = 64, and "xyz" follows at 64 + 9 = 73. The table is sorted by
// the last number of each entry, which for "ABC" comes from the lower-case letters: (97 * 31 + 98)
// * 31 + 99 = 0x17862.
TEST(Archive, HasTheHeaderTheSortedTableAndTheContentsInTheGivenOrder) {
    const Bytes packed = {14, 0, 0, 0, 0x03, 'a', 'b', 0xEE, 0xF9};
    // clang-format off
    const Bytes expected = {
        0, 0, 1, 0,  0, 0, 0, 0,   2, 0, 0, 0,  0, 0, 0, 0,   0, 0, 0, 0,  0, 0, 0, 0,
        0, 0, 0, 0,  73, 0, 0, 0,  3, 0, 0, 0,  3, 0, 0, 0,   0x62, 0x78, 0x01, 0x00,  // abc
        1, 0, 0, 0,  64, 0, 0, 0,  9, 0, 0, 0,  14, 0, 0, 0,  0x8C, 0xAA, 0x4E, 0xCA,  // abc.stream
        14, 0, 0, 0, 0x03, 'a', 'b', 0xEE, 0xF9,
        'x', 'y', 'z',
    };
    // clang-format on
    EXPECT_EQ(archive::write({{"abc.stream", packed, Packing::prepared}, {"ABC", to_bytes("xyz")}}), expected);
}

TEST(Archive, PackedContentsBeginWithTheirSize) {
    // With one entry the contents start at 24 + 20 = 44.
    const Bytes literals = archive::write({{"a", to_bytes("123456789"), Packing::literals}});
    EXPECT_EQ(Bytes(literals.begin() + 44, literals.end()),
              ByteBuilder().u32(9).u8(0xFF).text("12345678").u8(1).text("9").bytes);

    const Bytes packed = archive::write({{"a", to_bytes("ababababababab"), Packing::lzss}});
    EXPECT_EQ(Bytes(packed.begin() + 44, packed.end()), (Bytes{14, 0, 0, 0, 0x03, 'a', 'b', 0xEE, 0xF9}));
}

TEST(Archive, CompressedStreamsUnpackToTheInput) {
    const Bytes inputs[] = {{},
                            to_bytes("a"),
                            to_bytes("abcabcabcabc"),
                            Bytes(100'000, 7),
                            noise(20'000, 2),
                            noise(20'000, 5),
                            noise(20'000, 256)};
    for (const Bytes& input : inputs) {
        SCOPED_TRACE(input.size());
        // The compressors' own output has no size in front, so unpack() starts at a flag byte.
        EXPECT_EQ(unpack(archive::compress(input)), input);
        EXPECT_EQ(unpack(archive::compress_as_literals(input)), input);
    }
    // Two bytes for each copy of 18, and a flag byte for eight of them.
    EXPECT_LT(archive::compress(Bytes(18'000, 7)).size(), 2'150u);
}

}  // namespace
}  // namespace demo
