/*
 * Checks that a career profile survives the trip through its text form. What to_text() writes,
 * parse() must read back, and parse() returns the profile together with its warnings, so a test
 * can look at what was kept and at what was reported. played_profile() supplies a profile with
 * values at the far ends of its arrays for the round trip, the cut-off and the damage tests. The
 * others feed in short handwritten texts, whose expected warnings fix the wording and the line
 * numbers.
 */
#include "qv-career/profile.hpp"

#include <gmock/gmock.h>

#include <algorithm>
#include <cstdio>
#include <fstream>

namespace qv_career::profile {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// A profile that differs from a new one everywhere.
Profile played_profile() {
    Profile profile = Profile::named("J\xC3\xB6rg");
    profile.difficulty = 2;
    // 0.1f, 1e-7f and, further down, 1.0f / 3 have no exact decimal form. The tests compare with
    // ==, so the text must carry enough digits to give back the very same float.
    profile.options = {0.1f, 1e-7f, 0.3f, "Controller Config B", false, false, 0};
    profile.current_episode = 4;
    profile.dcb = {0.25f, -1, 3, 1.0f / 3};
    profile.last_positions = {0, 1, 2, 3, 4};
    for (EpisodeProgress& episode : profile.episodes) {
        episode.events.back() = {1, 4640, 83.45f, true};
        episode.stats = {1, 2, 3, 4, 5, 6, 7};
        episode.play_order = 3;
        episode.coming_up = true;
    }
    profile.championship[7][11] = 7;
    profile.leaderboard = {{5, 10}};
    // 2147483647 is the largest signed 32-bit number, placed at the last total and the first best.
    profile.totals.back() = profile.best.front() = 2147483647;
    profile.tutorials[3] = profile.dlc[15] = profile.decals[99] = true;
    profile.reminders[14] = -3;
    // A name with a space in it: the reader must still tell where the name ends and its flag
    // begins.
    profile.quick_play_tracks = {{"damA", true}, {"two words", false}};
    profile.quick_play_modes = {{"QuickRace", true}};
    profile.favourites[2] = "musclecar_12";
    profile.palettes = {{"musclecar_12", 4}};
    // The first number has its top bit set, so it only survives if it is read as an unsigned
    // 64-bit value.
    profile.records.slots[99] = {0xFEDCBA9876543210, 99991655};
    return profile;
}

TEST(Profile, OfANewPlayerIsWrittenInFull) {
    const std::string text = Profile::named("Player").to_text();
    // The exact size and line count pin the format: a key added, dropped or printed differently
    // changes them, and these numbers must then change with it.
    EXPECT_EQ(text.size(), 3373u);
    EXPECT_EQ(std::ranges::count(text, '\n'), 155);
    EXPECT_TRUE(text.starts_with("[profile]\nformat = 1\nname = Player\ndifficulty = 1\naudio_volume = 0.75\n"));
}

TEST(Profile, ReadsBackWhatItWrote) {
    for (const Profile& profile : {Profile(), Profile::named("Player"), played_profile()}) {
        const auto [read, warnings] = Profile::parse(profile.to_text());
        EXPECT_EQ(read, profile);
        EXPECT_THAT(warnings, IsEmpty());
    }
}

TEST(Profile, KeepsNamesOnTheirLine) {
    // Written as it stands, this name would put `difficulty = 9` on a line of its own and be read
    // as a setting. Each line break character becomes one space instead, which is why "\r\n" below
    // turns into two.
    Profile profile = Profile::named("A\ndifficulty = 9");
    profile.favourites[0] = "car\r\n[season]";
    const auto [read, warnings] = Profile::parse(profile.to_text());
    EXPECT_EQ(read.name, "A difficulty = 9");
    EXPECT_EQ(read.difficulty, 1);
    EXPECT_EQ(read.favourites[0], "car  [season]");
    EXPECT_THAT(warnings, IsEmpty());
}

TEST(Profile, TellsOfEachLineThatItCannotUse) {
    const std::pair<const char*, const char*> lines[] = {
        {"name = early", "line 1: ignored `name = early`"},
        {"[profile]\n difficulty = hard", "line 2: ignored `difficulty = hard`"},
        {"[profile]\r\nformat = 2\r\n", "profile format 2, expected 1"},
        {"\n[profile]\nname", "line 3: not key = value"},
        {"[episode 12]\nplay_order = 2", "line 2: episode 12 out of range"},
        {"[episode x]\nplay_order = 2", "line 2: ignored `play_order = 2`"},
        {"[episode 0]\nplay_order = +", "line 2: ignored `play_order = +`"},
        {"[episode 0]\nevent = 1 2 3", "line 2: ignored `event = 1 2 3`"},
        {"[episode 0]\nevent = 1 2 3 0 event = 4 5 6 0", "line 2: ignored `event = 1 2 3 0 event = 4 5 6 0`"},
        {"[episode 0]\nevent = 1 2 nan 0", "line 2: ignored `event = 1 2 nan 0`"},
        {"[championship]\nplayer 8 = 1", "line 2: ignored `player 8 = 1`"},
        {"[championship]\nplayer 0 = 2 o 1", "line 2: ignored `player 0 = 2 o 1`"},
        {"[championship]\nplayer 0 = 1 40000", "line 2: ignored `player 0 = 1 40000`"},
        {"[championship]\nleaderboard = 0 x 1 8", "line 2: ignored `leaderboard = 0 x 1 8`"},
        {"[garage]\nfavourite 3 = car", "line 2: ignored `favourite 3 = car`"},
        {"[garage]\npalette car = red", "line 2: ignored `palette car = red`"},
        {"[records]\nslot 7 = 75bcd15", "line 2: ignored `slot 7 = 75bcd15`"},
        {"[records]\nslot 100 = 1 2", "line 2: ignored `slot 100 = 1 2`"},
        {"[records]\nslot 1 = -1 2", "line 2: ignored `slot 1 = -1 2`"},
        {"[unheard of]\nname = x", "line 2: ignored `name = x`"},
    };
    for (const auto& [text, warning] : lines) {
        // A text that stops before its [records] section counts as cut off and would add a second
        // warning, so the section is appended to each case.
        const auto [profile, warnings] = Profile::parse(std::string(text) + "\n[records]\n");
        EXPECT_THAT(warnings, ElementsAre(warning)) << text;
        // A refused line leaves nothing behind: `player 0 = 1 40000` fails at its second number,
        // and the 1 before it is not kept either.
        EXPECT_EQ(profile, Profile()) << text;
    }
}

TEST(Profile, ReadsListsAsFarAsTheyGo) {
    // Lists may be shorter or longer than their place. Two dcb numbers fill two of four, the lone
    // 5 after the pair 4 10 is dropped, and so are the last two of ten tutorials. A flag spelled
    // `yes` reads as false without a warning.
    const auto [profile, warnings] = Profile::parse(
        "; a remark\n  # another\n"
        "[profile]\nvibration = yes\n"
        "[season]\ndcb = 1 3\n"
        "[championship]\nleaderboard = 4 10 5\nplayer 2 = 1 2\n"
        "[stats]\ntutorials = 1 0 true yes 1 1 1 1 1 1\n"
        "[episode 3]\nplay_order = 2\nevent = broken\nevent = 1 2 3 1 more\n"
        "[records]\nslot 7 = 75bcd15 3E8\n");
    // Remarks count as lines, which makes this the fourteenth.
    EXPECT_THAT(warnings, ElementsAre("line 14: ignored `event = broken`"));
    EXPECT_FALSE(profile.options.vibration);
    EXPECT_THAT(profile.dcb, ElementsAre(1, 3, 0, 0));
    EXPECT_THAT(profile.leaderboard, ElementsAre(DriverPoints{4, 10}));
    EXPECT_EQ(profile.championship[2][1], 2);
    EXPECT_THAT(profile.tutorials, ElementsAre(true, false, true, false, true, true, true, true));
    EXPECT_EQ(profile.episodes[3].play_order, 2);
    // The broken event still uses up place 0, so the next one lands in place 1. Were it skipped
    // without a place, all later events would shift.
    EXPECT_EQ(profile.episodes[3].events[1], (EventResult{1, 2, 3, true}));
    // Records are hexadecimal in either case of letters: 75bcd15 is 123456789 and 3E8 is 1000.
    EXPECT_EQ(profile.records.slots[7], (records::Records::Slot{123456789, 1000}));
}

TEST(Profile, TellsWhenItIsCutOff) {
    const std::string text = played_profile().to_text();
    EXPECT_THAT(Profile::parse("").warnings, IsEmpty());  // a new one
    // The last round takes away only the final character, so even that small a loss must be told.
    for (std::size_t size = 1; size < text.size(); ++size) {
        const std::string cut = text.substr(0, size);
        if (cut.ends_with("[records]\n")) continue;  // so does a career without records end
        EXPECT_FALSE(Profile::parse(cut).warnings.empty()) << size;
    }
}

TEST(Profile, IsReadAfterEditorsAndNewerPrograms) {
    // The three bytes in front are the UTF-8 byte order mark that some editors add. An unknown
    // section after the records costs one warning and changes nothing else.
    const auto [profile, warnings] =
        Profile::parse("\xEF\xBB\xBF" + played_profile().to_text() + "[friends]\nfriend = Ann\n");
    EXPECT_EQ(profile, played_profile());
    EXPECT_THAT(warnings, ElementsAre(testing::HasSubstr("ignored `friend = Ann`")));
}

TEST(Profile, SurvivesDamageWithoutLosingTheRest) {
    const std::string text = played_profile().to_text();
    for (std::size_t i = 0; i < text.size(); i += 7) {
        std::string damaged = text;
        // XOR with 0x55 always changes the byte: `1` (0x31) becomes `d` (0x64), and an underscore
        // (0x5F) becomes a line break (0x0A), which splits its line in two.
        damaged[i] = static_cast<char>(damaged[i] ^ 0x55);
        const auto [profile, warnings] = Profile::parse(damaged);
        int changed = 0;  // two where one episode's section now bears the other's number
        // played_profile() gives all its episodes the same values, so the first one serves as the
        // pattern for each of them.
        for (const EpisodeProgress& episode : profile.episodes) changed += episode != played_profile().episodes[0];
        EXPECT_LE(changed, 2) << i;
        EXPECT_LE(warnings.size(), 11u) << i;  // a whole section without its name, and no more
    }
}

}  // namespace
}  // namespace qv_career::profile
