/*
 * Pins down how mode texts are read and what is made of them. The first tests parse deliberately
 * untidy text and look up raw strings, numbers, flags, lists and curves; the later ones build
 * complete rules from a setup and check the defaults for missing or unusable values. Mode names,
 * file paths and the display of points are checked with plain tables.
 */
#include "qv-modes/setup.hpp"

#include <gmock/gmock.h>

#include "qv-modes/results.hpp"

namespace qv_modes {
namespace {

using setup::Kind;
using setup::Rules;
using ModeSetup = setup::Setup;  // the tests have a Setup of their own
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Optional;

TEST(Setup, KeepsTheValuesOfItsSections) {
    // Quotes protect an equals sign or brackets, while an unquoted value ends before its bracketed
    // remark. A stray quote closes the value early and a missing one lets it run to the end of the
    // line. A header counts even without its colon, and an entry indented with a space instead of
    // a tab is ignored.
    const ModeSetup setup = ModeSetup::parse(
        "!directory: /RaceSetup/\r\n"
        "/RaceSetup/Players:\r\n"
        "\t'Max players' = 'many';\r\n"
        "\t'001;Skill' = 'some';\r\n"
        "/Logic/Laps:\n"
        "\t'a = b' = 'kept (so)' ;\n"
        "\tTwice = 'first';\n"
        "\tTwice = 'last';\n"
        "\tPlain = Time Trial (Race, Time Trial);\n"
        "\tFile = air-strike/Helicopter.params;\t# a comment\n"
        "\tOpen = 'the player's;\n"
        "/Logic/Laps (old)\n"
        "\tTwice = never (;\n"
        " Twice = blank;\n"
        "/Last::\n"
        "\tOpen = 'to the end ;\n");
    // The last of several equal keys wins, section names are case-sensitive, and a numbered key is
    // found only under its full name.
    const std::tuple<const char*, const char*, std::optional<std::string_view>> values[] = {
        {"Players", "Max players", "many"},    {"Players", "001;Skill", "some"},
        {"Players", "Skill", std::nullopt},    {"Logic/Laps", "a = b", "kept (so)"},
        {"Logic/Laps", "Twice", "last"},       {"logic/laps", "Twice", std::nullopt},
        {"Logic/Laps", "Plain", "Time Trial"}, {"Logic/Laps", "File", "air-strike/Helicopter.params"},
        {"Logic/Laps", "Open", "the player"},  {"Logic/Laps (old)", "Twice", "never"},
        {"Last", "Open", "to the end"},
    };
    for (const auto& [section, key, value] : values) EXPECT_EQ(setup.get(section, key), value) << key;
}

TEST(Setup, ReadsValuesAsNumbersFlagsListsAndCurves) {
    const ModeSetup setup = ModeSetup::parse(
        "/A:\n"
        "\tNumber = 2.9 (0.0, 4.0);\n"
        "\tWord = True;\n"
        "\tOn = true;\n"
        "\tBrackets = [0 10 20] (0, 30);\n"
        "\tBrackets_TimeMax = 4;\n"
        "\tBrackets_OrdinateScale = 2;\n"
        "\tOne = [5];\n"
        "\tQuoted = '2.5';\n"
        "\tRow = '1 2 word 3';\n");
    EXPECT_EQ(setup.num("A", "Number"), 2.9f);
    // Whole numbers are cut, not rounded: 2.9 gives 2. A value that is no number gives the
    // fallback.
    EXPECT_EQ(setup.whole("A", "Number", 7u), 2u);
    EXPECT_EQ(setup.num("A", "Word"), std::nullopt);
    EXPECT_EQ(setup.whole("A", "Word", 7u), 7u);
    EXPECT_TRUE(setup.flag("A", "On"));
    // Only the lowercase word counts as true.
    EXPECT_FALSE(setup.flag("A", "Word"));
    EXPECT_THAT(setup.list("A", "Number"), ElementsAre(2.9f));
    EXPECT_THAT(setup.list("A", "Brackets"), ElementsAre(0, 10, 20));
    EXPECT_THAT(setup.list("A", "Missing"), IsEmpty());
    EXPECT_EQ(setup.num("A", "Quoted"), 2.5f);
    // A row of several values is no single number, but as a list it yields its numbers and skips
    // the word.
    EXPECT_EQ(setup.num("A", "Row"), std::nullopt);
    EXPECT_THAT(setup.list("A", "Row"), ElementsAre(1, 2, 3));

    ASSERT_TRUE(setup.curve("A", "Brackets"));
    // By default the points cover 0 to 1, so 0.25 lies halfway between 0 and 10, and the ordinate
    // scale of 2 turns 5 into 10. With TimeMax the range is 0 to 4, and 1 is the same spot.
    EXPECT_EQ(setup.curve("A", "Brackets")->eval(0.25f), 10);
    EXPECT_EQ(setup.curve("A", "Brackets", "TimeMax")->eval(1), 10);
    EXPECT_EQ(setup.curve("A", "One"), std::nullopt);
}

TEST(Setup, TellsTheRulesOfAMode) {
    // Each section but the first holds something unusual: a negative player count, a lap count
    // that is no number, and rankings with a gap and an unknown key.
    const auto rules = Rules::from_setup(ModeSetup::parse(
        "/RaceSetup/Game Mode:\n\tType = 'Air Strike';\n"
        "/RaceSetup/Players:\n\t'Max players' = -2;\n"
        "/RaceSetup/Logic/Laps:\n\t'Override Default Number of Laps' = true;\n\t'Number of Laps' = many;\n"
        "/RaceSetup/Logic/Ranking/Ranking 1:\n\t'Rank By' = 'Distance Raced';\n\t'Sort By' = 'Highest First';\n"
        "/RaceSetup/Logic/Ranking/Ranking 2:\n\t'Rank By' = 'Looks';\n"
        "/RaceSetup/Logic/Ranking/Ranking 5:\n\t'Rank By' = 'Tug-of-War';\n"));
    ASSERT_TRUE(rules);
    EXPECT_EQ(rules->kind, Kind::AirStrike);
    EXPECT_EQ(rules->max_players, 0u);
    // Laps are overridden but unreadable, so the default of 3 applies.
    EXPECT_THAT(rules->laps, Optional(3u));
    EXPECT_EQ(rules->wait_before_end, -1);
    // The unknown criterion is dropped and the gap before number 5 skipped, with the order kept.
    // Without a sort entry the lowest comes first.
    EXPECT_THAT(rules->ranking, ElementsAre(rank::Criterion{rank::Key::DistanceRaced, true},
                                            rank::Criterion{rank::Key::TugOfWar, false}));

    const auto plain =
        Rules::from_setup(ModeSetup::parse("/Game Mode:\n\tType = Race;\n/Logic/Laps:\n\t'Number of Laps' = 5;\n"));
    ASSERT_TRUE(plain);
    // A lap count has no effect unless the override is switched on.
    EXPECT_EQ(plain->laps, std::nullopt);
    EXPECT_EQ(plain->max_players, 8u);
    EXPECT_EQ(Rules::from_setup(ModeSetup::parse("/Game Mode:\n\tType = race;\n")), std::nullopt);
}

TEST(Kind, IsKnownByTheNamesOfTheSeason) {
    EXPECT_EQ(setup::kind_of_season_mode("Nemesis"), Kind::Survival);
    EXPECT_EQ(setup::kind_of_season_mode("HelicopterRevenge"), Kind::AirRevenge);
    EXPECT_EQ(setup::kind_of_season_mode("nemesis"), std::nullopt);
    EXPECT_EQ(setup::file_of("TimeTrial"), "gamelogic/gamemodes/timetrial.params");
}

TEST(Points, AreShownInGroupsOfThreeDigits) {
    // Zeros inside a group must be kept, as in 1,005, and negative points are not grouped.
    const std::pair<std::int32_t, const char*> texts[] = {
        {999, "999"}, {1005, "1,005"}, {1234567, "1,234,567"}, {20000000, "20,000,000"}, {-1500, "-1500"}};
    for (const auto& [points, text] : texts) EXPECT_EQ(results::points_text(points), text);
}

}  // namespace
}  // namespace qv_modes
