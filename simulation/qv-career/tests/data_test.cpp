/*
 * Feeds short texts to the readers of the game's data files and checks what they keep, what they
 * drop and which defaults they fill in. Much of the input is broken on purpose, since the readers
 * must get through sloppy files without losing the good parts. The last tests follow a board from
 * its name through the hash to a slot, and a time to its value and back.
 */
#include "qv-career/data.hpp"

#include <gmock/gmock.h>

#include "qv-career/records.hpp"
#include "qv-career/tags.hpp"

namespace qv_career {
namespace {

using career::Outcome;
using testing::ElementsAre;
using testing::Pair;

// The comment runs to "-->" in spite of the '>' inside it, and the last tag is dropped because it
// never closes. In the second Car the semicolon, the unquoted value and the open quote cost no
// more than themselves, and both IDs are kept.
TEST(Tags, AreScannedWithWhatTheyHold) {
    const auto tags = data::tags(
        "<?xml version=\"1.0\"?><!-- <Car ID=\"hidden\"/> > -->"
        "<Car ID = \"a > b\" /><Car\n ID=\"one\" ; CarSelectOrder=\" 7 \" ID=\"two\" Broken=x Half=\"1/></Car><open");
    ASSERT_EQ(tags.size(), 3u);
    // The cut leaves the quote open, so the attribute is lost but the tag stays.
    EXPECT_EQ(tags[0].get("ID"), std::nullopt) << "a tag ends at the first >";
    EXPECT_EQ(tags[1].name, "Car");
    EXPECT_TRUE(tags[1].self_closing);
    EXPECT_THAT(tags[1].attributes, ElementsAre(Pair("ID", "one"), Pair("CarSelectOrder", " 7 "), Pair("ID", "two")));
    EXPECT_EQ(tags[1].integer("CarSelectOrder"), 7);
    EXPECT_TRUE(tags[2].closing);

    // 2147483648 is one more than an int32 holds; it gives 0 and is not clipped.
    const std::pair<const char*, int> numbers[] = {{"-12", -12}, {"+3", 3},         {"+", 0},
                                                   {"3x", 0},    {"2147483648", 0}, {"", 0}};
    for (const auto& [text, number] : numbers)
        EXPECT_EQ((data::Tag{.attributes = {{"n", text}}}.integer("n")), number) << text;
}

// Events outside an episode are ignored. Episodes are addressed by their position, not their
// number: the one numbered 3 is at index 0.
TEST(Season, IsReadFromTheGamesText) {
    const auto season = data::Season::parse(R"(<Season>
        <Event GameMode="Lost"/>
        <Episode Number="3">
          <Event GameMode="QuickRace" Track="Dam" SubTrack="B" LightRigName="dusk" Variation="2"/>
          <Event Type="Championship">
            <FixedCar Name="slow" name="fast"/>
            <UnlockCriteria Type="Powerplays" Data="4"/>
            <UnlockCriteria Type="Credits" Data="9"/>
            <UnlockCriteria Type="Looks" Data="9"/>
          </Event>
        </Episode>
        <InitialCars><Car Name="first"/></InitialCars>
        <UnlockableBasicCars><Car Name="basic" Credits="2500"/></UnlockableBasicCars>
        <UnlockableEliteCars><Car Name="elite" ChampionshipPoints="30" NumEpisodesThatMustBeFinished="2"/></UnlockableEliteCars>
        <UnlockableDLCCars><Car Name="extra"/></UnlockableDLCCars>
        <ChampionshipUnlockThresholds><Threshold Credits="100"/></ChampionshipUnlockThresholds>
        <ChampionshipPointRewards><Reward Points="10"/><Reward Points="8"/></ChampionshipPointRewards>
        <EventCreditRewards><Reward Points="500"/></EventCreditRewards>
        </Season>)");
    ASSERT_EQ(season.episodes.size(), 1u);
    EXPECT_EQ(season.episodes[0].number, 3);
    ASSERT_EQ(season.episodes[0].events.size(), 2u);

    const data::Event& last = season.episodes[0].events[1];
    EXPECT_EQ(last.kind, data::Event::Championship);
    // Attribute names are matched with their case, so "name" is taken and "Name" is not.
    EXPECT_EQ(last.fixed_car, "fast");
    // A criterion of an unknown type is dropped. The one for credits has no counter and is told by
    // its empty first field.
    EXPECT_THAT(last.unlock, ElementsAre(data::UnlockCriterion{Outcome::PowerplaysTriggered, 4},
                                         data::UnlockCriterion{std::nullopt, 9}));
    EXPECT_THAT(season.initial_cars, ElementsAre("first"));
    EXPECT_EQ(season.basic_cars.at(0).credits, 2500);
    // The elite car names no credits, which reads as 0.
    EXPECT_EQ(season.elite_cars.at(0).credits, 0);
    EXPECT_EQ(season.elite_cars.at(0).finished_episodes, 2);
    EXPECT_THAT(season.dlc_cars, ElementsAre("extra"));
    EXPECT_THAT(season.thresholds, ElementsAre(100));
    EXPECT_THAT(season.championship_rewards, ElementsAre(10, 8));
    EXPECT_THAT(season.event_rewards, ElementsAre(500));

    EXPECT_EQ(season.rig_request(0, 0)->sub_track, U'B');
    EXPECT_EQ(season.rig_request(0, 0)->light_rig, "dusk");
    // The second event has no sub-track, so the request falls back to 'A'. An index past the last
    // event or episode gives no request.
    EXPECT_EQ(season.rig_request(0, 1)->sub_track, U'A');
    EXPECT_FALSE(season.rig_request(0, 2));
    EXPECT_FALSE(season.rig_request(1, 0));
}

// A new episode ends the open event, which stays with the episode it began in. The car that
// follows stands in no event and must not create one.
TEST(Season, SurvivesAnEventThatIsNotClosed) {
    const auto season = data::Season::parse(
        "<Episode Number=\"1\"><Event GameMode=\"QuickRace\"><Episode Number=\"2\"/><FixedCar Name=\"lost\"/>");
    ASSERT_EQ(season.episodes.size(), 2u);
    EXPECT_EQ(season.episodes[0].events.at(0).game_mode, "QuickRace");
    EXPECT_TRUE(season.episodes[1].events.empty());
}

// A track outside a game mode and a play mode of another name are both passed over. Modes are
// found by name in any case, but not by the name they have on a split screen.
TEST(Catalog, ListsModesAndTheirTracks) {
    const auto catalog = data::Catalog::parse(R"(
        <Track Name="lost"/>
        <PlayMode Name="SinglePlayer"><PlayableGameMode Name="QuickRace"/></PlayMode>
        <PlayMode Name="Alone"><PlayableGameMode Name="Nobody"/></PlayMode>
        <GameMode Name="QuickRace" SplitScreenName="Duel"><Track Name="dam" SubTrack="A"/></GameMode>)");
    EXPECT_THAT(catalog.single_player, ElementsAre("QuickRace"));
    EXPECT_TRUE(catalog.multi_player.empty());
    const data::GameMode* mode = catalog.mode("quickrace");
    ASSERT_TRUE(mode);
    EXPECT_EQ(mode->split_screen_name, "Duel");
    EXPECT_EQ(mode->multiplayer_name, std::nullopt);
    EXPECT_THAT(mode->tracks, ElementsAre(Pair("dam", "A")));
    EXPECT_FALSE(catalog.mode("duel"));
}

// Values are taken under the two known headings, with either kind of line end. What stands in
// brackets behind a number is ignored, and lines whose value is no number, such as "true" or
// "easy", are skipped.
TEST(Difficulty, TakesValuesWithAndWithoutARange) {
    const auto info = data::DcbInfo::parse(
        "/Season/DCB Values per Episode:\r\n\t'Enabled' = true;\r\n\t'000;Episode 1' = 0.1;\r\n"
        "\t'001;Episode 2' = 0.2 (0.0, 1.0);\n\t'x' = easy;\n\t'002;Episode 3' = 1e-05 (float);\n"
        "/Season/Min Vehicle Skill:\n\t'000;Episode 1' = 3;\n/Season/Other:\n\t'000;Episode 1' = 7;\n");
    EXPECT_THAT(info.per_episode, ElementsAre(0.1f, 0.2f, 1e-05f));
    EXPECT_THAT(info.min_skill, ElementsAre(3));
}

// "b" has no order and counts as 0, between -5 and 2. "c" and "d" share 2 and come out as they
// stand in the text. A car without an ID and the tag "Cars" are left out.
TEST(Cars, AreListedInOrderOfSelection) {
    EXPECT_THAT(
        data::car_ids(
            "<Car ID=\"c\" CarSelectOrder=\"2\"/><Car ID=\"a\" CarSelectOrder=\"-5\"/>"
            "<Cars ID=\"x\"/><Car CarSelectOrder=\"0\"/><Car ID=\"b\"></Car><Car ID=\"d\" CarSelectOrder=\"2\"/>"),
        ElementsAre("a", "b", "c", "d"));
}

// The ID is matched whole and in any case: "coupe_1" finds the line, "coupe" does not.
TEST(Cars, AreDescribedOnALineOfTheirOwn) {
    const std::string_view text =
        "<Cars>\n <Car ID=\"Coupe_1\" AudioFile=\"Low V8\"/>\n <Car ID=\"van\" AudioFile=\"van/>\n";
    const auto line = data::car_line(text, "coupe_1");
    ASSERT_TRUE(line);
    EXPECT_EQ(data::car_attribute(*line, "AudioFile"), "Low V8");
    EXPECT_EQ(data::car_attribute(*line, "ChaseCamFile"), std::nullopt);
    EXPECT_EQ(data::car_attribute(*data::car_line(text, "VAN"), "AudioFile"), std::nullopt) << "not closed";
    EXPECT_EQ(data::car_line(text, "coupe"), std::nullopt);
}

TEST(Boards, AreFoundInAnyCase) {
    std::string text =
        "<!-- <Leaderboard Name=\"OLD\"/> --><Leaderboard Id=\"1\" Name=\"Dam_\xC3\xA4_QuickRace\"/><Leaderboard />";
    for (int i = 0; i < 120; ++i) text += "<Leaderboard Name=\"B" + std::to_string(i) + "\"/>";
    const auto boards = records::Boards::parse(text);
    // The commented board and the one without a name do not count, so the first board and 99 of
    // the 120 make up the 100.
    EXPECT_EQ(boards.names.size(), 100u);
    // Capitals go beyond ASCII: the two bytes of a small a-umlaut become those of the capital one.
    EXPECT_EQ(records::board_name("dam", "\xC3\xA4", "QuickRace"), "DAM_\xC3\x84_QUICKRACE");
    ASSERT_TRUE(boards.find("DAM_\xC3\x84_QUICKRACE"));
    EXPECT_EQ(*boards.find("DAM_\xC3\x84_QUICKRACE"), "Dam_\xC3\xA4_QuickRace");
    EXPECT_FALSE(boards.find("OLD"));
}

TEST(Boards, HashTheirNames) {
    EXPECT_EQ(records::key_hash("DOWNTOWN_A_QUICKRACE"), 1353788949u);
    // 97 * 961 + 98 * 31 + 99 = 96354.
    EXPECT_EQ(records::key_hash("abc"), 96354u);
    // The byte counts as -1, and the mask clears the top bit.
    EXPECT_EQ(records::key_hash("\xFF"), 0x7FFFFFFFu);
}

TEST(Records, KeepTheBestValueOfEachBoard) {
    records::Boards boards;
    for (int i = 0; i < 101; ++i) boards.names.push_back("B" + std::to_string(i));
    records::Records records;
    // A slot with nothing but an upper half still counts as free. B0 is put there and must leave
    // the 7 alone.
    records.slots[0].key = std::uint64_t{7} << 32;  // a free slot
    EXPECT_FALSE(records.update(boards, "B0", 0));
    EXPECT_FALSE(records.update(boards, "C", 5));
    EXPECT_TRUE(records.update(boards, "b0", 5));
    // Recorded, though 3 is less than 5: the result tells of a slot, not of an improvement.
    EXPECT_TRUE(records.update(boards, "B0", 3));
    EXPECT_EQ(records.best(boards, "B0"), 5u);
    EXPECT_EQ(records.best(boards, "B1"), std::nullopt);
    EXPECT_EQ(records.slots[0].key >> 32, 7u);

    for (int i = 1; i < 100; ++i) EXPECT_TRUE(records.update(boards, boards.names[static_cast<std::size_t>(i)], 1));
    // There are 101 boards for 100 slots. B100 finds none free, while B99 already has its own and
    // can still rise.
    EXPECT_FALSE(records.update(boards, "B100", 1));
    EXPECT_TRUE(records.update(boards, "B99", 2));
    EXPECT_EQ(records.used(), 100u);
}

// 2e9 s is more than the 1000000 s the number covers, so nothing is left of it. In the other
// direction, a value above the number reads as no time at all, and 0 as the full 100000000
// hundredths: 16666 minutes and 40 seconds.
TEST(Records, HoldTimesAsWhatTheyLeaveOfANumber) {
    EXPECT_EQ(records::time_value(83.456f), 99991655u);
    EXPECT_EQ(records::time_value(-1), 0u);
    EXPECT_EQ(records::time_value(2e9f), 0u);
    EXPECT_EQ(records::format_time(99991655), "01:23.45");
    EXPECT_EQ(records::format_time(200000000), "00:00.00");
    EXPECT_EQ(records::format_time(0), "16666:40.00");
    EXPECT_TRUE(records::is_time_mode("TimeTrial"));
    EXPECT_FALSE(records::is_time_mode("Nemesis"));
}

}  // namespace
}  // namespace qv_career
