/*
 * Builds small dictionaries byte by byte and checks what Dict makes of them: which texts it finds,
 * what it answers for those it lacks, and which files it refuses. Entries hold hashes, so the
 * constants below must belong to the identifiers that the tests ask for.
 */
#include "qv-frontend/dict.hpp"

#include <gmock/gmock.h>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/testing/damage.hpp"
#include "writers/bytes.hpp"

namespace qv_frontend {
namespace {

using testing::Optional;

std::uint32_t hash(std::string_view key, std::uint32_t seed) {
    return dict::lookup2(qv_base::bytes_of(key), seed);
}

// Identifiers are hashed with the seed 7.
constexpr std::uint32_t lap = 0x0B9FDC5B, quit = 0x8B433693, umlaut = 0xAE08A8CF, gone = 0xEAF3B891, bad = 0x754F98D2;

struct Entry {
    std::uint32_t hash;
    std::string_view text;  // none for an entry without one
};

// Writes a header of 20 bytes, a record of 12 for each entry, then the texts in the same order.
// There must be an entry, as the header holds their number less one.
demo::Bytes dictionary(const std::vector<Entry>& entries) {
    demo::ByteBuilder file;
    file.text("DICT").u32(0).u32(7).u32(0).u32(static_cast<std::uint32_t>(entries.size() - 1));
    std::size_t text = 20 + 12 * entries.size();
    for (const Entry& entry : entries) {
        // Offsets count from the fifth byte behind the record's start. With a single entry the
        // text begins at 32 and the record at 20, so 32 - 25 = 7 is written.
        const std::size_t counted_from = file.size() + 5;
        file.u32(entry.hash);
        // A null pointer means no text and is written as offset 0; an empty text has a pointer and
        // gets an offset.
        file.u32(entry.text.data() ? static_cast<std::uint32_t>(text - counted_from) : 0).u32(0);
        if (entry.text.data()) text += entry.text.size() + 1;
    }
    for (const Entry& entry : entries)
        if (entry.text.data()) file.nul_text(entry.text);
    return file.bytes;
}

TEST(Dictionary, HashesAsItsFilesDo) {
    EXPECT_EQ(hash("text_main_menu", 0), 0x4835AA7D);
    // lookup2 works on blocks of twelve bytes, so no bytes and exactly twelve are its edge cases.
    EXPECT_EQ(hash("", 7), 0x17C6F823);
    EXPECT_EQ(hash("twelve bytes", 7), 0xC3B5E7EB);
}

TEST(Dictionary, FindsTextsByIdentifier) {
    const auto dict = Dict::parse(
        dictionary({{quit, "old"}, {lap, "Tour"}, {gone, {}}, {umlaut, ""}, {bad, "\xFF"}, {quit, "Quitter"}}));
    ASSERT_TRUE(dict);
    EXPECT_THAT(dict->get("TEXT_LAP"), Optional(std::string_view("Tour")));
    // Of two entries with the same hash the later one counts.
    EXPECT_EQ(dict->text("text_Quit"), "Quitter");
    EXPECT_EQ(dict->text("TEXT_übung"), "");
    EXPECT_EQ(dict->text("TEXT_ÜBUNG"), "TEXT_ÜBUNG");  // only the case of ASCII letters does not matter
    // An entry without a text, one whose text is not valid UTF-8 and one that does not exist look
    // the same to the caller.
    for (const char* missing : {"TEXT_GONE", "TEXT_BAD", "TEXT_OTHER"}) {
        EXPECT_FALSE(dict->get(missing)) << missing;
        EXPECT_EQ(dict->text(missing), missing);
    }
}

TEST(Dictionary, RefusesWhatDoesNotFit) {
    const demo::Bytes valid = dictionary({{lap, "Tour"}});
    const auto changed = [&](std::size_t position, std::uint32_t value) {
        demo::ByteBuilder file{valid};
        return file.patch_u32(position, value).bytes;
    };
    EXPECT_TRUE(Dict::parse(valid));
    EXPECT_FALSE(Dict::parse({valid.begin(), valid.begin() + 20}));
    EXPECT_FALSE(Dict::parse(changed(0, 0)));
    EXPECT_FALSE(Dict::parse(changed(16, 0xFFFFFFFF)));  // four billion entries
    EXPECT_FALSE(Dict::parse(changed(24, 0xFFFFFFF0)));
    // Without its final zero byte the text is lost, but not the dictionary.
    const auto unterminated = Dict::parse({valid.begin(), valid.end() - 1});
    ASSERT_TRUE(unterminated);
    EXPECT_FALSE(unterminated->get("TEXT_LAP"));
}

TEST(Dictionary, SurvivesDamage) {
    qv_base::expect_survives_damage(dictionary({{lap, "Tour"}, {quit, "Quitter"}}), [](auto file) {
        const auto dict = Dict::parse({file.begin(), file.end()});
        if (dict) dict->get("TEXT_QUIT");
        return dict.has_value();
    });
}

}  // namespace
}  // namespace qv_frontend
