/*
 * Checks the way from a binary save to a career profile, and the way back for records. Helpers
 * build saves from the inside out: leaf_of() packs values, node_of() puts them under a hashed tag,
 * and save_of() adds the top node and the header and scrambles the bytes. The import tests run on
 * such saves, full_save() being the richest, while the tree and leaf tests work on plain bytes or
 * single nodes. The save holds hashes in place of names, so import_ needs a list of words to turn
 * them back.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <string>

#include "qv-base/testing/damage.hpp"
#include "qv-career/hash.hpp"
#include "qv-career/leaf.hpp"
#include "qv-career/original.hpp"
#include "qv-career/records.hpp"

namespace qv_career {
namespace {

using bin::Bytes;
using bin::Item;
using bin::Node;
using bin::Tree;
using leaf::Value;
using original::import_;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

using Values = std::vector<std::pair<std::string, Value>>;

// Packs the values one after another, adding neither a count nor an end mark. Their order matters,
// as a reader stops at the first name that it does not know.
Item leaf_of(const Values& values) {
    Bytes bytes;
    for (const auto& [name, value] : values) leaf::put(bytes, name, value);
    return {bytes};
}

// The values become one leaf in front of the children, and an empty list gives no leaf at all.
// Only the hash of the name is stored.
Item node_of(const std::string& name, const Values& values, const std::vector<Item>& children = {}) {
    Node node{.tag = hash::node(name)};
    if (!values.empty()) node.items.push_back(leaf_of(values));
    node.items.insert(node.items.end(), children.begin(), children.end());
    return {node};
}

// The upper half is the format version, 3, and the lower half may hold anything. In the file this
// is EF BE 03 00, low byte first.
constexpr std::uint32_t head = 0x00030000 | 0xBEEF;

Bytes save_of(const std::vector<Item>& sections, const char* root = "Root") {
    return bin::scramble(Tree{{node_of(root, {}, sections)}, head}.encode());
}

// "moonB" and "moon buggy" appear in full_save() but not here, so the import has to do without
// their words.
const original::Names names{{"damA"}, {"QuickRace"}, {"musclecar 12"}};

// Every section with something in it.
Bytes full_save() {
    // 123456789 as eight bytes, low byte first: 0x075BCD15. LH99 and RS99 both get it, so slot 99
    // must end up with the number twice.
    const Bytes value = {0x15, 0xCD, 0x5B, 0x07, 0, 0, 0, 0};
    Bytes decals(100);
    // Any value but zero should unlock a decal; the import test expects this 7 to become true.
    decals[99] = 7;
    return save_of({
        node_of("Settings", {{"Version", 1.0f}},
                {node_of("Settings", {{"MusicVolume", 0.25f},
                                      {"VibrationEnabled", false},
                                      {"Control Variation", "\xC3\xA4"},
                                      {"Difficulty", 2}})}),
        node_of("QuickRace", {{"Version", 1.7f}, {"reminder14", 5}}),
        node_of("GameProgression", {{"Version", 2.2f}, {"HasPlayedTutorial", true}},
                {node_of("Total", {{"TimeSpentWatchingYourselfGetWrecked", 99}}), node_of("Best", {{"Crashes", 3}})}),
        node_of(
            "SeasonMode",
            {{"Version", 1.04f}, {"CurrentEpisode", 1u}, {"NemesisDCB", 0.5f}, {"mLastEventsFinishingPositions[4]", 3}},
            {node_of("newQuickPlayTracks", {{"damA", true}, {"moonB", false}}),
             node_of("newQuickPlayGameModes", {{"QuickRace", true}}),
             node_of("Episode11", {{"PlayOrder", 0}},
                     {node_of("Event5", {{"Position", 1}, {"Time", 83.5f}, {"ShownUnlockedAnim", true}}),
                      node_of("Episode", {{"RivalsWrecked", 4}})}),
             node_of(
                 "championship", {},
                 {node_of("championshipTable", {}, {node_of("player7", {{"episode11", std::int16_t{6}}})}),
                  node_of("leaderboard", {}, {node_of("index1", {{"playerIndex", 3}, {"championshipPoints", 10}})})})}),
        node_of("TrackRecords", {{"Version", 1.08f}, {"LH99", value}, {"RS99", value}}),
        node_of("Unlockables", {{"Version", 1.01f}}, {node_of("DLC", {{"Unlock15", true}})}),
        node_of("Garage",
                {{"Version", 1.2f}, {"FavouriteVehicle1", hash::crc("musclecar 12")}, {"FavouriteVehicle2", 7u}},
                {node_of("musclecar 12", {{"PaletteIndex", 4}}), node_of("moon buggy", {{"PaletteIndex", 1}})}),
        node_of("Controls", {}, {node_of("DecalQuilletsPC", {{"Unlocked", decals}})}),
        node_of("Online", {{"Version", 1.01f}},
                {node_of("KWData", {{"KWLogin", "J\xC3\xB6rg"}, {"KWPassword", "secret"}})}),
    });
}

TEST(SaveNames, AreChecksums) {
    EXPECT_EQ(hash::crc("Root"), 0x4939A99Au);
    // The usual CRC-32 of "abc" is 0x352441C2. This is its complement, so the final inversion of
    // the standard checksum is left out.
    EXPECT_EQ(hash::crc("abc"), 0xCADBBE3Du);
    EXPECT_EQ(hash::crc(""), 0xFFFFFFFFu);
    EXPECT_EQ(hash::crc("\xE2\x82\xAC"), hash::crc("?")) << "a character beyond Latin-1";
    EXPECT_EQ(hash::node("Foo(1)"), 0xB57292BEu);
    // Parentheses become underscores before a node's name is hashed, so crc() on the raw name
    // would not find such a node.
    EXPECT_EQ(hash::node("Foo(1)"), hash::crc("Foo_1_"));
}

TEST(Save, IsImportedWhole) {
    const auto imported = import_(full_save(), names);
    ASSERT_TRUE(imported) << imported.error().text();
    EXPECT_THAT(imported->messages, IsEmpty());

    // Starts from a new profile and sets only what full_save() contains, so the comparison at the
    // end also shows that nothing else was touched. The name comes from KWLogin.
    profile::Profile expected = profile::Profile::named("J\xC3\xB6rg");
    expected.options.music_volume = 0.25f;
    expected.options.vibration = false;
    expected.options.control_variation = "\xC3\xA4";
    expected.difficulty = 2;
    expected.reminders[14] = 5;
    // Named values have fixed places in the profile's arrays: HasPlayedTutorial is tutorial 7, the
    // time spent watching is total 24, Crashes is best 1, NemesisDCB is dcb 2 and RivalsWrecked is
    // stat 6.
    expected.tutorials[7] = true;
    expected.totals[24] = 99;
    expected.best[1] = 3;
    expected.current_episode = 1;
    expected.dcb[2] = 0.5f;
    expected.last_positions[4] = 3;
    // A hash without a known word is kept as `#` and its eight hex digits, so the track is not
    // lost. The order of the save is kept as well.
    expected.quick_play_tracks = {{"damA", true},
                                  {"#" +
                                       [] {
                                           // Eight digits and the terminating zero.
                                           char text[9];
                                           std::snprintf(text, sizeof text, "%08x", hash::crc("moonB"));
                                           return std::string(text);
                                       }(),
                                   false}};
    expected.quick_play_modes = {{"QuickRace", true}};
    expected.episodes[11].play_order = 0;
    // The saved event has a position and a time but no score, so the score keeps the -1 of a new
    // profile.
    expected.episodes[11].events[5] = {1, -1, 83.5f, true};
    expected.episodes[11].stats[6] = 4;
    expected.championship[7][11] = 6;
    // The save has index1 but no index0: the gap is left out, and the entry becomes the first of
    // the list.
    expected.leaderboard = {{3, 10}};
    expected.records.slots[99] = {123456789, 123456789};
    expected.dlc[15] = true;
    // FavouriteVehicle2 holds 7, which is the hash of no known car. Its place stays as in a new
    // profile, and no message is given.
    expected.favourites[1] = "musclecar 12";
    expected.decals[99] = true;
    ASSERT_EQ(imported->profile.palettes.size(), 2u);
    EXPECT_EQ(imported->profile.palettes.at("musclecar 12"), 4);
    // The second palette belongs to a car whose word is unknown. Its key is not spelled out here:
    // the count and the known car are checked above, then the map is taken over so that the rest
    // can be compared whole.
    expected.palettes = imported->profile.palettes;
    EXPECT_EQ(imported->profile, expected);
}

TEST(Save, SkipsSectionsOfOtherVersions) {
    const auto settings = node_of("Settings", {{"Version", 1.0f}});
    struct Case {
        std::vector<Item> sections;
        const char* message;
    };
    // A settings section of the right version goes with the first two cases, because its absence
    // alone gives a message, as the last case shows. Other absent sections pass without one.
    const Case cases[] = {
        {{settings, node_of("QuickRace", {{"Version", 1.5f}})},
         "QuickRace: version Some(1.5), expected 1.7; section skipped"},
        {{settings, node_of("SeasonMode", {{"reminder0", 1}})},
         "SeasonMode: version None, expected 1.04; section skipped"},
        {{node_of("Settings", {{"Version", 2.0f}})}, "Settings: version Some(2.0), expected 1; section skipped"},
        {{}, "Settings: version None, expected 1; section skipped"},
    };
    for (const auto& [sections, message] : cases) {
        const auto imported = import_(save_of(sections), names);
        ASSERT_TRUE(imported);
        EXPECT_THAT(imported->messages, ElementsAre(message));
        EXPECT_EQ(imported->profile, profile::Profile());
    }
    // A wrong top node is a message too, not a failure of the import.
    EXPECT_THAT(import_(save_of({settings}, "Tree"), names)->messages, ElementsAre("the top node is not `Root`"));
}

TEST(Save, IsReadWhateverItWasScrambledWith) {
    const bin::ScrambleTable other = {1, 2, 3, 4};
    // Scrambling twice with the same table restores the bytes, so this call unscrambles.
    Bytes plain = bin::scramble(full_save());
    for (int before_the_first_node = 0; before_the_first_node < 6; ++before_the_first_node) {
        const Bytes scrambled = bin::scramble(plain, other);
        // read() is not given the table. It must find it from the bytes alone, and write() must
        // then reproduce the file exactly.
        const auto save = bin::Save::read(scrambled);
        ASSERT_TRUE(save) << before_the_first_node;
        EXPECT_EQ(save->table, other);
        EXPECT_EQ(save->write(), scrambled);
        // Puts one more byte right after the four-byte header, so the first node starts at byte 4,
        // then 5, up to 9. That covers every alignment to a group of four bytes.
        plain.insert(plain.begin() + 4, 7);
    }
}

TEST(Save, TakesRecordsInPlaceOfItsOwn) {
    records::Records records;
    records.slots[0] = {1, 2};  // the save has no place for these
    records.slots[99] = {0x1122334455667788, 42};
    const Bytes before = full_save();
    // Records are written over the values already in the save, so the size stays the same and slot
    // 0, which has no entry there, is dropped.
    const auto after = records::export_(before, records);
    ASSERT_TRUE(after);
    EXPECT_EQ(after->size(), before.size());
    auto expected = import_(before, names)->profile;
    expected.records = {};
    expected.records.slots[99] = records.slots[99];
    EXPECT_EQ(import_(*after, names)->profile, expected);
    // Three bytes are too few even for the header, so there is nothing to write into.
    EXPECT_FALSE(records::export_(Bytes(3), records));
}

TEST(SaveTree, RefusesWhatDoesNotMatch) {
    const Bytes begin = {0xF0, 0x0D, 0xAB, 0xCD}, end = {0xDE, 0xAD, 0xDC, 0xBA}, other_end = {0xDE, 0xCA, 0xDC, 0xBA},
                header = {9, 9, 3, 0};
    const auto joined = [](std::initializer_list<Bytes> parts) {
        Bytes all;
        for (const Bytes& part : parts) all.insert(all.end(), part.begin(), part.end());
        return all;
    };
    Bytes deep = header;
    // Each level takes eight bytes, a begin marker and a tag, so the 65th starts at 4 + 64 * 8 =
    // 516. The error expected below names that byte and not the end at 524: nesting stops at 64
    // levels.
    for (int i = 0; i < 65; ++i) deep = joined({deep, begin, {1, 0, 0, 0}});
    // The byte in a message tells what went wrong. A tag cut short is reported at its begin
    // marker, 5 after one byte of leaf, while a node that never ends is reported at the end of the
    // file, 12.
    const std::pair<Bytes, const char*> cases[] = {
        {{0, 0, 3}, "file shorter than its header"},
        {{0, 0, 4, 0}, "bin version 4, expected 3"},
        {joined({header, end}), "unbalanced begin/end markers near byte 4"},
        {joined({header, other_end}), "unbalanced begin/end markers near byte 4"},
        {joined({header, {1}, begin, {0, 0, 0}}), "unbalanced begin/end markers near byte 5"},
        {joined({header, begin, {0, 0, 0, 0}}), "unbalanced begin/end markers near byte 12"},
        {deep, "unbalanced begin/end markers near byte 516"},
    };
    for (const auto& [bytes, message] : cases) {
        const auto tree = Tree::parse(bytes);
        ASSERT_FALSE(tree) << message;
        EXPECT_EQ(tree.error().text(), message);
    }

    // Either end marker closes a node, and encoding must give back the one that was read, or an
    // untouched save would change when written.
    for (const Bytes& marker : {end, other_end}) {
        const Bytes node = joined({header, begin, {7, 0, 0, 0}, {1, 2}, marker});
        const auto tree = Tree::parse(node);
        ASSERT_TRUE(tree);
        EXPECT_EQ(tree->root()->tag, 7u);
        EXPECT_EQ(tree->encode(), node);
    }

    // The last two bytes are half a begin marker, which counts as plain leaf data. A tree without
    // a node parses and encodes, but has no root and cannot be imported.
    const Bytes leaf_only = joined({header, {1, 2, 3, 0xF0, 0x0D}});
    const auto tree = Tree::parse(leaf_only);
    ASSERT_TRUE(tree);
    EXPECT_FALSE(tree->root());
    EXPECT_EQ(tree->encode(), leaf_only);
    EXPECT_EQ(import_(bin::scramble(leaf_only), names).error().text(), "file shorter than its header");
}

TEST(SaveLeaf, IsReadUpToWhatItDoesNotKnow) {
    const auto read = [](const Values& values, bool flags_only = false) {
        return leaf::Fields::of(*node_of("n", values).node(), leaf::kinds(), flags_only);
    };
    // Of two equal names the first counts. Reading ends at the unknown name, so Position behind it
    // is not found although its name is known.
    const auto fields = read({{"Score", 1}, {"Score", 2}, {"Time", 0.5f}, {"unheard of", 3}, {"Position", 4}});
    EXPECT_EQ(fields.int_("Score"), 1);
    EXPECT_EQ(fields.float_("Time"), 0.5f);
    // A value is only given out as its own kind: Time is there, but as a float and not as a flag.
    EXPECT_EQ(fields.flag("Time"), std::nullopt);
    EXPECT_EQ(read({{"Time", std::nanf("")}}).float_("Time"), std::nullopt) << "no time would ever beat it";
    EXPECT_EQ(fields.int_("Position"), std::nullopt);
    // With flags_only the table of kinds is set aside: unknown names are read as well, and even
    // Time counts as a flag.
    EXPECT_THAT(read({{"anything", true}, {"Time", true}}, true).values,
                ElementsAre(Pair(hash::crc("anything"), Value(true)), Pair(hash::crc("Time"), Value(true))));

    Bytes cut = *leaf_of({{"Score", 1}, {"KWLogin", "name"}}).leaf();
    // Cuts the last letter off the login. A value that runs past the end is dropped, and the score
    // before it stays.
    cut.pop_back();
    EXPECT_EQ(leaf::Fields::of({.items = {{cut}}}, leaf::kinds()).values.size(), 1u);
}

TEST(Save, SurvivesDamage) {
    qv_base::expect_survives_damage(full_save(),
                                    [](std::span<const std::uint8_t> bytes) { return import_(bytes, names); });
}

}  // namespace
}  // namespace qv_career
