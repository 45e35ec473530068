/*
 * Checks the archive reader, the unpacker and the name lookup, with archives from the demo writers
 * and with bytes written by hand. Fields of the table are expected as plain numbers, so a mistake
 * shared by writer and reader would show. lzss is also compared with unpack_with_ring, a slower
 * second unpacker that keeps the 4096 bytes of the ring in memory.
 */
#include "qvark/archive.hpp"

#include <gmock/gmock.h>

#include <array>
#include <random>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/testing/damage.hpp"
#include "qvark/lzss.hpp"
#include "qvark/names.hpp"
#include "writers/archive.hpp"

namespace qvark {
namespace {

using Bytes = std::vector<std::uint8_t>;
using demo::Packing;
using demo::to_bytes;
using testing::ElementsAre;
using testing::Pair;
using testing::UnorderedElementsAre;

TEST(Archive, ListsAndUnpacksItsEntries) {
    // In the packed entry, 14 is the unpacked size and the flag byte 0x03 announces two plain
    // bytes, then a copy. 0xEE and 0xF9 name place 0xFEE = 4078, where the 'a' went, and length 9
    // + 3 = 12. The copy thus reaches 2 bytes back and repeats "ab" from its own output.
    const Bytes archive = demo::archive::write({
        {"abc", to_bytes("xyz")},
        {"abc.stream", {14, 0, 0, 0, 0x03, 'a', 'b', 0xEE, 0xF9}, Packing::prepared},
    });
    const auto entries = parse_table(archive);
    ASSERT_TRUE(entries);
    // Two records end at 24 + 2 * 20 = 64, where the first contents lie; the packed ones follow 3
    // bytes later.
    EXPECT_THAT(*entries, ElementsAre(ArkEntry{0, 64, 3, 3, 0x00017862}, ArkEntry{1, 67, 9, 14, 0xCA4EAA8C}));
    EXPECT_EQ(read_entry(archive, entries->at(0)), to_bytes("xyz"));
    EXPECT_EQ(read_entry(archive, entries->at(1)), to_bytes("ababababababab"));

    // The table alone is enough to list them.
    const std::size_t size = table_size(std::span(archive).first<entry_count_end>());
    EXPECT_EQ(parse_table(std::span(archive).first(size)), entries);
    // One byte less cuts the last record, and then the whole table is refused, not just that
    // entry.
    EXPECT_FALSE(parse_table(std::span(archive).first(size - 1)));
    EXPECT_THAT(parse_table(demo::archive::write({})), testing::Optional(testing::IsEmpty()));
}

TEST(Archive, EntriesThatCannotBeReadGiveNothing) {
    constexpr std::uint32_t far = 0xFFFFFFFF;
    // Three packed entries of 6 bytes, at 0, 6 and 12: a size word, a flag byte for plain bytes
    // and a single 'a'. Only the first size, 1, agrees with that.
    const Bytes archive = {1, 0, 0, 0, 0xFF, 'a', 2, 0, 0, 0, 0xFF, 'a', 255, 255, 255, 255, 0xFF, 'a'};
    // Any flag but 0 means compressed, hence the 7.
    EXPECT_EQ(read_entry(archive, {.flag = 7, .offset = 0, .stored = 6}), to_bytes("a"));
    // The third is too short for a size word, and the fourth wants 19 of 18 bytes. The end of the
    // last, 4 + 0xFFFFFFFD, would wrap to 1 in 32 bits and seem to fit.
    const ArkEntry broken[] = {
        {.flag = 1, .offset = 6, .stored = 6},   // the stream ends early
        {.flag = 1, .offset = 12, .stored = 6},  // 4 GB out of two bytes
        {.flag = 1, .offset = 0, .stored = 3},       {.flag = 0, .offset = 0, .stored = 19},
        {.flag = 0, .offset = 4, .stored = far - 2},
    };
    for (const ArkEntry& entry : broken) EXPECT_FALSE(read_entry(archive, entry)) << entry.offset << entry.stored;
}

TEST(Archive, CountsWhatIsCutOff) {
    // The first two end at 70 and 75. The third has no stored bytes and is not counted at any
    // size.
    const ArkEntry entries[] = {{.offset = 64, .stored = 6}, {.offset = 70, .stored = 5}, {.offset = 75}};
    EXPECT_EQ(count_cut_off(entries, 75), 0u);
    EXPECT_EQ(count_cut_off(entries, 74), 1u);
    EXPECT_EQ(count_cut_off(entries, 69), 2u);
}

TEST(Archive, SurvivesDamage) {
    const Bytes archive = demo::archive::write(
        {{"plain", to_bytes("plain")}, {"packed", to_bytes("packed packed packed packed"), Packing::lzss}});
    qv_base::expect_survives_damage(archive, [](std::span<const std::uint8_t> bytes) {
        const auto entries = parse_table(bytes);
        if (!entries) return false;
        // The results are dropped, as damaged bytes may well give other contents or none. The
        // return value tells only whether the table could be parsed.
        for (const ArkEntry& entry : *entries) read_entry(bytes, entry);
        return true;
    });
}

// The format's definition, step by step, with a real ring.
Bytes unpack_with_ring(std::span<const std::uint8_t> stream, std::size_t expected) {
    // Starts as zeros, so a copy from a place not yet written gives zeros, as
    // copy_from_before_start does in lzss.
    std::array<std::uint8_t, 4096> ring = {};
    std::size_t head = 4078, at = 0;
    Bytes output;
    // Each byte enters the ring at once, so a copy can read what it has just put there itself.
    const auto put = [&](std::uint8_t byte) {
        output.push_back(byte);
        ring[head] = byte;
        head = (head + 1) % 4096;
    };
    while (at < stream.size() && output.size() < expected) {
        const int flags = stream[at++];
        for (int bit = 0; bit < 8 && at < stream.size() && output.size() < expected; ++bit) {
            if (flags & 1 << bit) {
                put(stream[at++]);
            } else if (at + 2 > stream.size()) {
                // One byte is left here. The outer loop still takes it for a flag byte, but no
                // item follows, so the output ends where that of lzss does.
                break;
            } else {
                const std::size_t place = stream[at] | (stream[at + 1] & 0xF0u) << 4;
                const std::size_t length = (stream[at + 1] & 0x0Fu) + 3;
                // Places run on from 4095 to 0.
                for (std::size_t i = 0; i < length; ++i) put(ring[(place + i) % 4096]);
                at += 2;
            }
        }
    }
    // The last copy may go up to 17 bytes too far.
    if (output.size() > expected) output.resize(expected);
    return output;
}

TEST(Lzss, AnyStreamUnpacksAsTheRingSays) {
    std::mt19937 random(1);
    for (int round = 0; round < 3000; ++round) {
        Bytes stream(random() % 1500);
        for (std::uint8_t& byte : stream) byte = static_cast<std::uint8_t>(random());
        // Odd rounds may stop in the middle of a stream. Even rounds reach its end: 1499 bytes
        // unpack to 1499 * 9 = 13491 at most.
        const std::size_t expected = round % 2 ? random() % 6000 : 20'000;
        ASSERT_EQ(lzss(stream, expected), unpack_with_ring(stream, expected)) << "round " << round;
    }
}

TEST(Lzss, UnpacksWhatWasPacked) {
    std::string text;
    // At least 40000 bytes, so the ring is filled many times over.
    for (int i = 0; i < 5000; ++i) text += "entry " + std::to_string(i * i) + "\n";
    EXPECT_EQ(lzss(demo::archive::compress(to_bytes(text)), text.size()), to_bytes(text));
}

TEST(Names, ComeFromTheFirstEntryOrFromAList) {
    // The list's bytes lie first although its name does not sort first. Its line ends of both
    // kinds and its empty line must leave no trace in the names.
    const Bytes archive = demo::archive::write({{"zz", to_bytes("abc\r\n\ndef"), Packing::lzss}, {"a", {1}}});
    const auto names = name_table(archive, *parse_table(archive));
    ASSERT_TRUE(names);
    EXPECT_THAT(*names, ElementsAre("abc", "def"));
    EXPECT_THAT(names_by_hash(*names), UnorderedElementsAre(Pair(96354, "abc"), Pair(99333, "def")));
    // Dropped are the lines without a hash, without a tab and with a hash that is not hexadecimal.
    // A plus sign and capitals are accepted, and the second tab stays in the name.
    EXPECT_THAT(load_names("17862\tabc\n\tx\nno tab\nxyz\tbad\n+Ff\ttwo\twords\r\n"),
                UnorderedElementsAre(Pair(0x17862, "abc"), Pair(0xFF, "two\twords")));
}

TEST(Names, ExtensionFollowsTheFirstBytes) {
    using namespace std::string_view_literals;
    // Three letters are too few even for GFX, CXF needs its zero byte, and a zero among letters
    // rules out text.
    const std::pair<std::string_view, std::string_view> cases[] = {{"GFX"sv, "bin"},        {"GFX\x08"sv, "gfx"},
                                                                   {"CXF\0"sv, "cxf"},      {"CXFx"sv, "txt"},
                                                                   {"\1\0\b\0"sv, "r0108"}, {"a\0bc"sv, "bin"}};
    for (const auto& [contents, extension] : cases) EXPECT_EQ(ext_for(qv_base::bytes_of(contents)), extension);
}

}  // namespace
}  // namespace qvark
