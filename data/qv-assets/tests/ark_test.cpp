/*
 * Checks the lookup by hash, the reading of plain and packed entries, and the guess at what an
 * entry holds. The archives are written in memory and opened with MemArk, so the expected contents
 * are known from the input. Broken input is covered too: an entry that breaks off, an offset
 * outside the archive and an archive cut short.
 */
#include "qv-assets/ark.hpp"

#include <gmock/gmock.h>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/hashes.hpp"
#include "writers/archive.hpp"

namespace qv_assets::ark {
namespace {

using demo::Packing;
using demo::to_bytes;

TEST(Ark, FindsTheFirstEntryOfAHash) {
    const ArkEntry entries[] = {{.offset = 0, .hash = 5},
                                {.offset = 1, .hash = 7},
                                {.offset = 2, .hash = 7},
                                {.offset = 3, .hash = 0xF0000000}};
    // Addresses are compared, so 7 must give the first of its two entries. 0xF0000000 would sort
    // in front of 5 if hashes were taken as signed.
    EXPECT_EQ(find(entries, 5), &entries[0]);
    EXPECT_EQ(find(entries, 7), &entries[1]);
    EXPECT_EQ(find(entries, 0xF0000000), &entries[3]);
    // Below the first hash, in the two gaps and above the last.
    for (const std::uint32_t absent : {0u, 6u, 8u, 0xFFFFFFFFu}) EXPECT_EQ(find(entries, absent), nullptr);
    EXPECT_EQ(find({}, 0), nullptr);
}

TEST(Ark, CompanionHashNeedsOnlyTheHash) {
    EXPECT_EQ(stream_hash(0x17862), 0xCA4EAA8C);
    EXPECT_EQ(stream_hash(qv_base::path_hash("props/box.model")), qv_base::path_hash("props/box.model.stream"));
}

TEST(Ark, MemoryArchiveReadsWholeEntriesAndHeads) {
    const std::string long_text(5000, 'a');
    const auto bytes = demo::archive::write({{"plain", to_bytes("plain text")},
                                             {"packed", to_bytes(long_text), Packing::literals},
                                             {"short", {9, 0, 0, 0, 0xFF, 'o', 'd', 'd'}, Packing::prepared}});
    const auto archive = MemArk::create(bytes);
    ASSERT_TRUE(archive);
    const auto entry = [&](const char* path) { return *find(archive->entries(), qv_base::path_hash(path)); };

    EXPECT_EQ(archive->read(entry("packed")), to_bytes(long_text));
    // substr() stops at the end of the text, so the largest count must give all 5,000 letters and
    // not fail.
    for (const std::uint32_t count : {0u, 1u, 64u, 4999u, 0xFFFFFFFFu}) {
        EXPECT_EQ(archive->head(entry("packed"), count), to_bytes(long_text.substr(0, count)));
    }
    EXPECT_EQ(archive->head(entry("plain"), 5), to_bytes("plain"));
    // An entry that breaks off cannot be read, but its beginning can be looked at.
    EXPECT_FALSE(archive->read(entry("short")));
    EXPECT_EQ(archive->head(entry("short"), 16), to_bytes("odd"));

    ArkEntry outside = entry("plain");
    outside.offset = 0xFFFFFFF0;
    EXPECT_FALSE(archive->head(outside, 4));
    // The table begins at byte 24 with records of 20 bytes, so 30 bytes end inside the first
    // record.
    EXPECT_FALSE(MemArk::create(std::span(bytes).first(30)));
}

TEST(Ark, SniffsWhatAnEntryHolds) {
    using namespace std::string_view_literals;
    // The sv literals count their zero bytes. The zero is byte 15 behind the fifteen letters and
    // byte 16 behind the sixteen characters, and just the former makes the entry Binary: the first
    // 16 bytes decide.
    const std::pair<std::string_view, Kind> cases[] = {
        {"IRDS"sv, Kind::Irds},
        {"CXF\0"sv, Kind::Cxf},
        {"CXFx a plain text"sv, Kind::Text},
        {"GFX"sv, Kind::Gfx},
        {"\x57\xE0\xE0\x57\x10\xC0\xC0\x10"sv, Kind::Havok},
        {"\x57\xE0\xE0\x57\x10\xC0\xC0"sv, Kind::Binary},
        {"\1\0\b\0"sv, Kind::Model},
        {"!directory: "sv, Kind::Text},
        {"!directory: /"sv, Kind::Params},
        {"fifteen letters\0"sv, Kind::Binary},
        {"sixteen letters.\0"sv, Kind::Text},
        {""sv, Kind::Text},
    };
    for (const auto& [contents, kind] : cases) EXPECT_EQ(sniff(qv_base::bytes_of(contents)), kind) << contents;
}

}  // namespace
}  // namespace qv_assets::ark
