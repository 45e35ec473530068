/*
 * Puts chunk files together word by word and checks how the parser nests them, answers queries and
 * reports errors. A file is a version followed by one root chunk, and a chunk is a marker, a size
 * in bytes and that many bytes of content, which may hold more chunks.
 */
#include "qv-level/serial.hpp"

#include <gmock/gmock.h>

#include "files.hpp"
#include "qv-base/testing/damage.hpp"

namespace qv_level::serial {
namespace {

constexpr std::uint32_t version = 0x00030000, marker = 0xCDAB0DF0, footer = 0xBADCADDE;

demo::Bytes file(std::initializer_list<std::uint32_t> words) {
    demo::ByteBuilder out;
    for (const std::uint32_t word : words) out.u32(word);
    return out.bytes;
}

// Chunks one inside the other, with nothing else in them. A chunk's header takes 8 bytes, so a
// chunk around n others has the size 8 * n: three levels give 16, 8 and 0.
demo::Bytes nested(std::uint32_t levels) {
    demo::ByteBuilder out;
    out.u32(version);
    for (std::uint32_t i = levels; i > 0; --i) out.u32(marker).u32((i - 1) * 8);
    return out.bytes;
}

TEST(ChunkFile, QueriesSeeOnlyWhatLiesDirectlyInside) {
    // The size 52 covers the 13 words after it and has to change with them.
    const auto bytes = file({version, marker, 52,       //
                             7, marker, 0, 7, 5,        // a name in front of a chunk, then of its value
                             marker, 12, marker, 4, 9,  // a chunk that begins with a chunk called 9
                             marker, 4, 9});            // a chunk called 9
    const auto root = parse(bytes);
    ASSERT_EQ(error_of(root), "no error");
    // The first 7 stands before a chunk, so the search goes on to the second 7 and finds 5.
    EXPECT_THAT(root->word_after(7), testing::Optional(5u));
    EXPECT_FALSE(root->word_after(5));
    EXPECT_FALSE(root->word_after(9));
    EXPECT_EQ(root->find(9), root->items.back().chunk.get());
    EXPECT_EQ(root->find(7), nullptr);
    EXPECT_EQ(parse(file({version, marker, 12, footer, 1, footer}))->footers(), 2u);
    qv_base::expect_survives_damage(bytes, parse);
}

TEST(ChunkFile, ErrorsNameTheirPlace) {
    // A size of 6 is first held against the data and only then against the multiple of 4. With
    // 0xFFFFFFFC the end would wrap around to 8 in 32 bits. The eighteenth chunk starts at 4 + 17
    // * 8 = 140 and is refused right after its marker, at 0x90.
    const std::pair<demo::Bytes, std::string_view> cases[] = {
        {file({version, marker, 0}), "no error"},
        {file({}), "read past end @0x0"},
        {file({1, marker, 0}), "unsupported serialisation version @0x0"},
        {file({version}), "read past end @0x4"},
        {file({version, 5, 0}), "missing chunk marker @0x4"},
        {file({version, marker}), "read past end @0x8"},
        {file({version, marker, 6, 0, 0}), "chunk size not a multiple of 4 @0xc"},
        {file({version, marker, 6, 0}), "chunk size exceeds data @0xc"},
        {file({version, marker, 0xFFFFFFFC}), "chunk size exceeds data @0xc"},
        {file({version, marker, 8, marker, 4, 1}), "nested chunk overruns its parent @0x18"},
        {file({version, marker, 4, 1, 2}), "trailing bytes after the root chunk @0x10"},
        {nested(17), "no error"},
        {nested(18), "chunks nested too deep @0x90"},
    };
    for (const auto& [bytes, error] : cases) EXPECT_EQ(error_of(parse(bytes)), error);
}

}  // namespace
}  // namespace qv_level::serial
