/*
 * Pins down how the reader of movie bytes behaves and how records and shapes build on it. Each
 * test lays out a few bytes by hand and reads them back in order through a Reader, whose position
 * and first error are shared by the calls made on it. A wrong width in one record would shift
 * whatever comes after, so the tests also look at the position, at ok() or at later fields.
 */
#include "qv-gfx-formats/reader.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "qv-gfx-formats/shape.hpp"
#include "qv-gfx-formats/types.hpp"
#include "writers/bytes.hpp"

namespace qv_gfx_formats {
namespace {

using demo::Bytes;
using testing::ElementsAre;

// Runs read on a fresh Reader and gives back the first error it kept, or an empty text if nothing
// failed. What read itself returns is dropped.
template <typename Read>
std::string error_of(const Bytes& bytes, Read read) {
    Reader in(bytes);
    read(in);
    const auto result = in.result(0);
    return result ? "" : result.error().message;
}

TEST(Reader, TakesBitsFromTheHighestAndBytesFromTheNextBoundary) {
    const Bytes bytes = {0b111'00000, 0b1'0000000, 0x34, 0x12, 0b11111'000};
    Reader in(bytes);
    EXPECT_EQ(in.bits(3), 7U);
    EXPECT_EQ(in.bits(6), 1U);  // goes on into the second byte
    // The seven bits left in the second byte are skipped, since u16 starts at a byte boundary, and
    // the low byte comes first.
    EXPECT_EQ(in.u16(), 0x1234);
    EXPECT_EQ(in.sbits(5), -1);
    EXPECT_EQ(in.sbits(0), 0);
    EXPECT_EQ(in.position(), 5U);
    EXPECT_TRUE(in.ok());
}

TEST(Reader, DecodesEveryByteOfATextAsOneCharacter) {
    const Bytes bytes = {0xE9, 0, 2, 'h', 0xFC, 0};
    Reader in(bytes);
    EXPECT_EQ(in.cstr(), "é");
    EXPECT_EQ(in.pstr(), "hü");
    EXPECT_EQ(in.pstr(), "");
}

TEST(Reader, KeepsTheFirstErrorAndGivesZerosFromThenOn) {
    const Bytes bytes(0x20, 0xFF);
    Reader in(bytes);
    in.raw(0x1F);
    EXPECT_EQ(in.u16(), 0);
    // One 0xFF byte is left, but after the failure even a read that would fit gives 0.
    EXPECT_EQ(in.bits(8), 0U);
    EXPECT_EQ(in.remaining(), 0U);
    EXPECT_EQ(in.result(0).error().message, "truncated: need 2 bytes at 0x1f of 0x20");
    EXPECT_EQ(debug(in.result(0).error()), "FormatError(\"truncated: need 2 bytes at 0x1f of 0x20\")");

    EXPECT_EQ(error_of({1, 2}, [](Reader& r) { r.bits(17); }), "truncated in a bit field");
    EXPECT_EQ(error_of({0, 'a'}, [](Reader& r) { r.u8(), r.cstr(); }), "unterminated string at 0x1");
    EXPECT_EQ(error_of({1}, [](Reader& r) { r.seek(9), r.u8(); }), "truncated: need 1 bytes at 0x9 of 0x1");
}

TEST(BasicRecords, LeaveOutWhatTheFileLeavesOut) {
    const Bytes empty = {0x00, 0x00};
    Reader in(empty);
    // Five zero bits make the Rect and seven the Matrix; each is filled up to a whole byte.
    EXPECT_EQ(Rect::read(in), Rect{});
    EXPECT_EQ(Matrix::read(in), Matrix{});
    EXPECT_EQ(in.position(), 2U);

    // has_scale, 18 bits each: 65536 and -32768; no rotation; no translation.
    const Bytes scaled = {0b1'10010'01, 0x00, 0x00, 0b11'100000, 0x00, 0b00'0'00000};
    Reader matrix(scaled);
    EXPECT_THAT(*Matrix::read(matrix).scale, ElementsAre(1.0F, -0.5F));
    EXPECT_TRUE(matrix.ok());

    // Multipliers only, without alpha: 4 bits each.
    const Bytes darker = {0b01'0100'01, 0b01'0010'00, 0b11'000000};
    Reader colours(darker);
    const ColorTransform transform = ColorTransform::read(colours, false);
    // 0101, 0010 and 0011 run on across the byte borders; alpha is not in the bytes and stays at
    // 256, a factor of one.
    EXPECT_THAT(*transform.mult, ElementsAre(5, 2, 3, 256));
    EXPECT_FALSE(transform.add);
}

TEST(Shapes, ReadStylesOfEveryVersion) {
    // One gradient with two stops, one line: mitred, limit 2, with a fill of its own that repeats.
    const Bytes version4 = {1,    0x13, 0x00, 0xC2, 0, 1,    2, 3,    4,    255,  5, 6, 7,   8,
                            0x80, 0xFF, 1,    20,   0, 0x28, 0, 0x00, 0x02, 0x42, 9, 0, 0x00};
    Reader in(version4);
    const Styles styles = shape::styles(in, 4);
    ASSERT_TRUE(in.ok()) << in.result(0).error().message;
    const auto& gradient = std::get<Gradient>(styles.fills.at(0));
    // 0x80, 0xFF is -128 as a signed little-endian number, and -128 / 256 is -0.5.
    EXPECT_EQ(gradient.focal_point, -0.5F);
    EXPECT_EQ(gradient.stops.at(1).color, (Rgba{5, 6, 7, 8}));
    const LineStyle& line = styles.lines.at(0);
    EXPECT_EQ(line.extra->miter_limit, 2.0F);
    const auto& bitmap = std::get<BitmapFill>(*line.fill);
    EXPECT_EQ(bitmap.bitmap_id, 9);
    EXPECT_TRUE(bitmap.repeating);
    EXPECT_FALSE(bitmap.smoothed);

    const Bytes colourless = {3, 0x10, 0, 0, 0x10, 0, 0, 0x10, 0, 0, 0};  // gradients
    Reader short_in(colourless);
    EXPECT_EQ(shape::styles(short_in, 1).fills.size(), 3U);

    EXPECT_EQ(error_of({1, 0x11}, [](Reader& r) { r.u8(), shape::fill_style(r, true); }), "fill style type 0x11");
}

TEST(Shapes, GoOnWithTheWidthsThatNewStylesBring) {
    // A change of styles (one plain fill), then fill style 1 in one bit, a short edge (-1, 1), the end.
    const Bytes records = {0b0'10000'00,  1,           0x00, 9, 9, 9, 0, 0b0001'0000, 0b0'00010'1'1,
                           0b1'0000'1'11, 0b01'000000, 0};
    // Reading starts with no bits for fill or line numbers; the byte 0b0001'0000 after the new
    // styles sets one bit for fills. Were the old width kept, the edge after it would be read one
    // bit early.
    Reader in(records);
    const std::vector<ShapeRecord> read = shape::records(in, 0, 0, 1);
    ASSERT_TRUE(in.ok()) << in.result(0).error().message;
    ASSERT_EQ(read.size(), 3U);
    EXPECT_EQ(std::get<StyleChange>(read[0]).new_styles->fills.size(), 1U);
    EXPECT_EQ(std::get<StyleChange>(read[1]).fill_style0, 1);
    EXPECT_EQ(std::get<Straight>(read[2]).dx, -1);
    EXPECT_EQ(std::get<Straight>(read[2]).dy, 1);
}

}  // namespace
}  // namespace qv_gfx_formats
