/*
 * Tests the code that works on plain bytes: the cursor, sub-ranges, hashes, the PNG writer, and
 * the damage test that other readers rely on. Most cases compare small handmade inputs with exact
 * results, including the place that an error names. The damage test is itself tested with readers
 * that each have one fault, and it has to report that fault with the case that showed it. Two of
 * those faults end the program, so they run as death tests and only in builds with address checks.
 */
#include <gmock/gmock.h>
#include <gtest/gtest-spi.h>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/fatal.hpp"
#include "qv-base/hashes.hpp"
#include "qv-base/png.hpp"
#include "qv-base/testing/damage.hpp"

namespace qv_base {
namespace {

using Bytes = std::vector<std::uint8_t>;
using testing::ElementsAre;

constexpr std::uint64_t largest = ~std::uint64_t{0};

TEST(ByteCursor, ReadsEveryKindOfNumber) {
    // The sizes add up to 33 bytes, and the reads below must follow the same order. -1.5f is
    // 0xBFC00000, stored once in each byte order.
    const Bytes file{0xFE,                                            // u8
                     0x02, 0x01,                                      // u16
                     0xFE, 0xFF,                                      // i16
                     0x04, 0x03, 0x02, 0x01,                          // u32
                     0xFD, 0xFF, 0xFF, 0xFF,                          // i32
                     0x08, 0x07, 0x06, 0x05, 0x04, 0x03, 0x02, 0x01,  // u64
                     0x00, 0x00, 0xC0, 0xBF,                          // f32
                     0x01, 0x02, 0x03, 0x04,                          // u32_be
                     0xBF, 0xC0, 0x00, 0x00};                         // f32_be
    ByteCursor in(file);
    EXPECT_EQ(in.u8(), 0xFE);
    EXPECT_EQ(in.u16(), 0x0102);
    EXPECT_EQ(in.i16(), -2);
    EXPECT_EQ(in.u32(), 0x01020304u);
    EXPECT_EQ(in.i32(), -3);
    EXPECT_EQ(in.u64(), 0x0102030405060708u);
    EXPECT_EQ(in.f32(), -1.5f);
    EXPECT_EQ(in.u32_be(), 0x01020304u);
    EXPECT_EQ(in.f32_be(), -1.5f);
    EXPECT_EQ(in.position(), file.size());
    EXPECT_EQ(in.remaining(), 0u);
}

TEST(ByteCursor, FailedReadsNameTheirPlaceAndStayThere) {
    const Bytes file(16);
    // Starting at 13 leaves three of the 16 bytes. Four are refused without moving the cursor, so
    // the three can still be taken, and the next error stands at 16, or 0x10.
    ByteCursor in(file, 13);
    EXPECT_EQ(in.u32().error(), (ByteError{"read past end", 13}));
    EXPECT_EQ(in.bytes(4).error().at, 13u);
    // 13 plus this count wraps around to 12, which would pass for a place inside the file if the
    // check added the two.
    EXPECT_EQ(in.bytes(largest).error().at, 13u);
    EXPECT_EQ(in.bytes(3)->size(), 3u);
    EXPECT_EQ(in.u32().error().text(), "read past end @0x10");

    // Seeking past the end is allowed, and only the reads there fail. 16 minus this position would
    // wrap around to 18, yet nothing may remain.
    in.seek(largest - 1);
    EXPECT_EQ(in.remaining(), 0u);
    EXPECT_EQ(in.u32().error().at, largest - 1);
    EXPECT_EQ(in.text_until_nul().error(), (ByteError{"unterminated string", largest - 1}));
}

TEST(ByteCursor, FloatsStopInFrontOfTheOneThatDoesNotFit) {
    const Bytes file{0, 0, 0x80, 0x3F, 0, 0, 0, 0x40};
    ByteCursor in(file);
    EXPECT_THAT(*in.f32s<2>(), ElementsAre(1.0f, 2.0f));
    in.seek(0);
    // The two floats that fit are consumed before the third fails, so the cursor stands at 8 and
    // not back at 0.
    EXPECT_EQ(in.f32s<3>().error().at, 8u);
    EXPECT_EQ(in.position(), 8u);
}

TEST(ByteCursor, ReadsTextUpToItsNul) {
    // The length is spelled out because the text contains NULs, and without it the view would end
    // behind "track". The byte 0xFF is not valid UTF-8 and comes back as U+FFFD. The last text
    // starts at 11 and has no NUL.
    ByteCursor in(bytes_of(std::string_view("track\0\0a\xFFz\0open", 15)));
    EXPECT_EQ(in.text_until_nul(), "track");
    EXPECT_EQ(in.text_until_nul(), "");
    EXPECT_EQ(in.text_until_nul(), "a\uFFFDz");
    EXPECT_EQ(in.text_until_nul().error(), (ByteError{"unterminated string", 11}));
    EXPECT_EQ(in.position(), 11u);
}

TEST(SubRange, LiesInsideOrIsNothing) {
    const Bytes file{1, 2, 3, 4};
    EXPECT_THAT(*sub_range(file, 1, 2), ElementsAre(2, 3));
    EXPECT_TRUE(sub_range(file, 4, 0));
    EXPECT_FALSE(sub_range(file, 5, 0));
    EXPECT_FALSE(sub_range(file, 2, 3));
    // In this line and the next, offset plus count wraps around to 1, so a check that added them
    // would accept both.
    EXPECT_FALSE(sub_range(file, 2, largest));
    EXPECT_FALSE(sub_range(file, largest, 2));
}

TEST(Hashes, GiveThePublishedValues) {
    EXPECT_EQ(crc32_register(""), 0xFFFFFFFF);
    EXPECT_EQ(crc32_register("abc"), 0xCADBBE3D);
    EXPECT_EQ(crc32_register("opaque"), 0xF7748979);
    // Going on from the register of "a" gives the same as "abc" in one go, which append_png_chunk
    // needs to join type and data.
    EXPECT_EQ(crc32_register(bytes_of("bc"), crc32_register("a")), 0xCADBBE3D);
    EXPECT_EQ(path_hash(""), 0u);
    // 0x17862 is 96354, which is (97 * 31 + 98) * 31 + 99.
    EXPECT_EQ(path_hash("abc"), 0x17862u);
    // The byte has to count as 255 even where char is signed and would make it -1.
    EXPECT_EQ(path_hash("\xFF"), 255u);
    EXPECT_EQ(fnv1a_32(""), 0x811C9DC5);
    EXPECT_EQ(fnv1a_32("foobar"), 0xBF9CF968);
    EXPECT_EQ(fnv1a_64({}), 0xCBF29CE484222325);
    EXPECT_EQ(fnv1a_64(bytes_of("foobar")), 0x85944171F73967E8);
}

// These bytes were put together with Python's zlib.
TEST(Png, OnePixelMakesThisFile) {
    const Bytes red{255, 0, 0, 255};
    // The 16 bytes of IDAT are two of zlib header, five of block head, the filter byte, four of
    // the pixel and four of Adler sum. That sum is 0x050001FF: 1 + 255 + 255 is 0x01FF, and the
    // running sums add up to 0x0500.
    EXPECT_THAT(encode_png(1, 1, red),
                testing::ElementsAreArray(
                    Bytes{0x89, 0x50, 0x4E, 0x47, 0x0D, 0x0A, 0x1A, 0x0A, 0x00, 0x00, 0x00, 0x0D, 0x49, 0x48, 0x44,
                          0x52, 0x00, 0x00, 0x00, 0x01, 0x00, 0x00, 0x00, 0x01, 0x08, 0x06, 0x00, 0x00, 0x00, 0x1F,
                          0x15, 0xC4, 0x89, 0x00, 0x00, 0x00, 0x10, 0x49, 0x44, 0x41, 0x54, 0x78, 0x01, 0x01, 0x05,
                          0x00, 0xFA, 0xFF, 0x00, 0xFF, 0x00, 0x00, 0xFF, 0x05, 0x00, 0x01, 0xFF, 0xFA, 0x5C, 0x88,
                          0xD1, 0x00, 0x00, 0x00, 0x00, 0x49, 0x45, 0x4E, 0x44, 0xAE, 0x42, 0x60, 0x82}));
}

TEST(Png, SplitsLargePicturesIntoBlocksAndDropsPartOfARow) {
    // With its filter byte a row takes 513 bytes, so 128 rows make 65664, which is 129 more than
    // one block holds. The 7 bytes at the end are the part of a row that is dropped.
    Bytes pixels(128 * 128 * 4 + 7, 200);
    const Bytes file = encode_png(128, 128, pixels);
    const std::uint8_t* const zlib = file.data() + 8 + 25 + 8;  // behind signature, IHDR and the head of IDAT
    EXPECT_THAT(std::span(zlib + 2, 5), ElementsAre(0, 0xFF, 0xFF, 0x00, 0x00));
    EXPECT_THAT(std::span(zlib + 2 + 5 + 65535, 5), ElementsAre(1, 129, 0, 0x7E, 0xFF));
    EXPECT_EQ(load_u32_be(zlib + 2 + 5 + 65535 + 5 + 129), 0x46A00BB9u);
    EXPECT_EQ(file.size(), 63 + 2 * 5 + 128 * 513u);
}

TEST(Png, WidthZeroIsABrokenInvariant) {
    const FatalThrows fatal_throws;
    EXPECT_THROW(encode_png(0, 1, {}), FatalError);
}

// A reader of a count and as many bytes, with one fault each time.
TEST(Damage, FindsTheFaultsOfReaders) {
    // Static, because the statement inside EXPECT_FATAL_FAILURE cannot use local variables that
    // are not.
    static const Bytes valid{3, 0, 0, 0, 10, 20, 30};

    expect_survives_damage(valid, [](std::span<const std::uint8_t> bytes) {
        ByteCursor in(bytes);
        const auto count = in.u32();
        return count && in.bytes(*count);
    });

    EXPECT_FATAL_FAILURE(expect_survives_damage(valid, [](auto) { return false; }), "refuses the undamaged file");
    // The macro wants exactly one failure. Only the cut to two bytes throws, as the changed files
    // keep all seven.
    EXPECT_NONFATAL_FAILURE(expect_survives_damage(valid,
                                                   [](std::span<const std::uint8_t> bytes) {
                                                       if (bytes.size() == 2) throw std::runtime_error("oh");
                                                       return true;
                                                   }),
                            "cut to 2 of 7 bytes: the reader throws: oh");
#ifdef __SANITIZE_ADDRESS__
    // The count of 3 leads to byte 6, the last, which is 30, so the undamaged file is accepted.
    // Cut to four bytes, the file still has its count but no byte 6.
    const auto reads_too_far = [](std::span<const std::uint8_t> bytes) {
        return bytes.size() < 4 || bytes[3 + load_u32(bytes.data())] == 30;
    };
    EXPECT_DEATH(expect_survives_damage(valid, reads_too_far),
                 "heap-buffer-overflow(.|\n)*damage test: cut to 4 of 7 bytes");

    // 0x7F in byte 2 makes the count 8323075, while seven bytes allow 1049276 bytes of memory. The
    // largest count that changes to bytes 0 and 1 can give, 65283, still fits.
    const auto believes_the_count = [content = Bytes()](std::span<const std::uint8_t> bytes) mutable {
        if (bytes.size() >= 4) content.resize(load_u32(bytes.data()));
        return true;
    };
    EXPECT_DEATH(expect_survives_damage(valid, believes_the_count),
                 "too much memory(.|\n)*damage test: byte 2 changed from 0x00 to 0x7f");
#endif
}

}  // namespace
}  // namespace qv_base
