// The texts that tune the drivers.

#include <gmock/gmock.h>

#include "qv-ai/dcb.hpp"
#include "qv-ai/difficulty.hpp"
#include "qv-ai/drivers.hpp"
#include "qv-ai/percar.hpp"
#include "qv-base/byte_cursor.hpp"
#include "writers/archive.hpp"
#include "writers/params.hpp"

using namespace qv_ai;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Writes the groups in the text form that the loaders read, below a root directory. Some tests
// write such a text by hand instead, to reach forms like 1e-05 or a list that starts with a whole
// number.
std::string text(std::string_view directory, const std::vector<demo::ParameterGroup>& groups) {
    const demo::Bytes bytes = demo::params::write(directory, groups);
    return {bytes.begin(), bytes.end()};
}

TEST(Difficulty, ReadsWhatItKnowsAndNamesTheRest) {
    const auto loaded = difficulty::load(
        text("/Difficulty", {{"Any",
                              {{"01;Speed multiplier", std::vector<double>{0.8, 0.9, 1, 1.1}},
                               {"Player 3 Initial Distance", -50},
                               {"Player 8 Initial Distance", 1},
                               {"Player 3  Final Distance", 1},
                               {"Powerplay chances multiplier when player is in the 1st", 1},
                               {"Powerplay chances multiplier when player is in the 2 place", 0.5},
                               {"Fail Safe mechanism enabled", 1},
                               {"Distance for the AI just ahead of the player to start reducing it's skill", 99.5},
                               {"Time to set the AI players a skill of 1 at the beginning of the race", "long"}}},
                             {"Another", {{"Fail Safe mechanism enabled", false}}}}));
    // The five are the speed list, the initial distance of player 3, the chance for place 2, the
    // distance of 99.5 and the switch in the second group. Group names don't matter, and a number
    // with a semicolon before a name is dropped. Names must fit to the letter, so two spaces or
    // "1st" are refused, and so are values of the wrong type, such as 1 for a switch.
    EXPECT_EQ(loaded.applied, 5u);
    EXPECT_THAT(loaded.refused,
                ElementsAre("Player 8 Initial Distance", "Player 3  Final Distance",
                            "Powerplay chances multiplier when player is in the 1st", "Fail Safe mechanism enabled",
                            "Time to set the AI players a skill of 1 at the beginning of the race"));
    const DifficultySetting& settings = loaded.settings;
    // Distances are stored under the player's number itself, chances by place under the place less
    // one, so place 2 is at index 1.
    EXPECT_EQ(settings.initial_distance[3], -50);
    EXPECT_EQ(settings.powerplay_chance_by_place[1], 0.5f);
    EXPECT_EQ(settings.next_ahead_reduced_from, 99.5f);
    EXPECT_FALSE(settings.fail_safe);
}

TEST(Difficulty, NamesValuesThatAreNone) {
    const auto loaded =
        difficulty::load("/D:\n\t'Speed multiplier' = 1e-05;\n\t'Fail Safe mechanism enabled' = true;\n");
    // The exponent form isn't taken as a number. Its entry is refused by name, and reading goes on
    // with the next one.
    EXPECT_THAT(loaded.refused, ElementsAre("Speed multiplier"));
    EXPECT_EQ(loaded.applied, 1u);
}

TEST(Difficulty, IsFoundByItsNumber) {
    const auto bytes = demo::archive::write({{"gamelogic/difficultymodifiers/champ.params",
                                              demo::to_bytes("/D:\n\t'Player 3 Initial Distance' = -50;\n")}});
    const auto resident = qv_assets::ark::MemArk::create(bytes);
    // Number 3 stands for the file named champ. Number 4 is a valid number whose file isn't in
    // this archive, while 5 is past the last one; the two errors differ.
    EXPECT_EQ(difficulty::load_numbered(*resident, 3)->initial_distance[3], -50);
    EXPECT_EQ(difficulty::load_numbered(*resident, 4).error(), "no difficulty file");
    EXPECT_EQ(difficulty::load_numbered(*resident, 5).error(), "difficulty file out of range");
}

TEST(Difficulty, ScalesSpeedsBySkill) {
    DifficultySetting settings = difficulty::load("").settings;
    // With no list set, the factor is 1 at this skill.
    EXPECT_EQ(settings.speed_multiplier_at(0.3f), 1);
    EXPECT_TRUE(settings.set("Speed multiplier", std::vector<float>{0.8f, 0.9f, 1, 1.1f}));
    // A single number is refused and leaves the earlier list in place, which the values below
    // still come from.
    EXPECT_FALSE(settings.set("Speed multiplier", 2.0f));
    EXPECT_FLOAT_EQ(settings.speed_multiplier_at(0), 0.8f);
    // The four values are spread evenly over skills from 0 to 1. A skill of 1/6 is 0.5 steps
    // along, halfway between 0.8 and 0.9.
    EXPECT_FLOAT_EQ(settings.speed_multiplier_at(1 / 6.0f), 0.85f);
    // Skills outside 0 to 1 are held at the ends: 2 gives the last value, and -1 below gives the
    // first.
    EXPECT_FLOAT_EQ(settings.speed_multiplier_at(2), 1.1f);
    EXPECT_FLOAT_EQ(settings.engine_speed_factor(-1), 0.8f);
    // No skill at all gives the last value, as a skill of 1 would.
    EXPECT_FLOAT_EQ(settings.engine_speed_factor({}), 1.1f);
    // The flag puts the list aside. The factor is then the third argument, or 1 if there is none.
    EXPECT_EQ(settings.engine_speed_factor(0, true), 1);
    EXPECT_EQ(settings.engine_speed_factor(0, true, 3), 3);
    // The list begins with a whole number, and the fraction after it must not be lost: halfway
    // between 1 and 0.5 is 0.75.
    const auto whole_first = difficulty::load("/D:\n\t'Speed multiplier' = [1 0.5];\n").settings;
    EXPECT_FLOAT_EQ(whole_first.speed_multiplier_at(0.5f), 0.75f);
    // An empty list is accepted and gives 0, unlike a list that was never set, which gives 1.
    settings.set("Speed multiplier", std::vector<float>());
    EXPECT_EQ(settings.speed_multiplier_at(0.5f), 0);
}

TEST(PerCarTable, HoldsTheSpeedsOfEachCar) {
    PerCarTable table;
    const std::size_t refused =
        table.apply(text("/QVAI/PerCarInfo", {{"Roadster/Driving",
                                               {{"Max Speed for Turn Radius of 20 meters", 45},
                                                {"Max Speed for Turn Radius of 40 meters", 50.5},
                                                {"Max Speed for Turn Radius of 60 meters", true},
                                                {"Sideways factor", 1}}},
                                              {"Roadster/Drift", {{"Sideways factor", 2}}},
                                              {"Roadster", {{"Sideways factor", 3}}},
                                              {"Roadster/Driving/Extra", {{"Sideways factor", 3}}}}));
    // Refused are the switch given as a speed, the sideways factor under Driving, where it doesn't
    // belong, and the two groups at the wrong depth, Roadster alone and Roadster/Driving/Extra.
    EXPECT_EQ(refused, 4u);
    const PerCarInfo* roadster = table.get("Roadster");
    ASSERT_TRUE(roadster);
    EXPECT_EQ(roadster->max_mph_radius_20, 45);
    EXPECT_EQ(roadster->max_mph_radius_40, 50.5f);
    // The refused value leaves the field at 0.
    EXPECT_EQ(roadster->max_mph_radius_60, 0);
    EXPECT_EQ(roadster->sideways_factor, 2);
    // Both spellings lead to the same entry, not to a second one with equal values.
    EXPECT_EQ(table.get("roadster"), roadster) << "races know cars by names in lower case";
    EXPECT_EQ(table.get("Coupe"), nullptr);
}

TEST(RaceSetupDcb, ReadsChoicesAndIncrements) {
    // The place is appended as a digit to make the full name of an entry.
    const std::string player = "Player DCB increment for leaderboard position ";
    const RaceSetupDcb values =
        RaceSetupDcb::parse(text("/RaceSetupStatic/DCB", {{"", {{"Max Player DCB allowed", 8}}},
                                                          {"Difficulty Choice", {{"01;Easy", 0.25}, {"Hard", true}}},
                                                          {"Survival", {{player + "8", -0.5}}}}));
    EXPECT_EQ(values.easy, 0.25f);
    EXPECT_EQ(values.medium, 0.5f);
    // The text gives a switch here, which isn't taken, so the default stands, as it does for
    // medium, which the text leaves out.
    EXPECT_EQ(values.hard, 0.8f);
    EXPECT_EQ(values.max_player_value, 8);
    EXPECT_EQ(values.increment(RaceSetupDcb::Survival, 8), -0.5f);
    EXPECT_EQ(values.increment(RaceSetupDcb::Race, 1), 0);
    // Places count from 1 to 8. A valid place without an entry gives 0, but a place outside gives
    // no value, so a caller can tell the two apart.
    for (const std::size_t place : {0, 9}) EXPECT_EQ(values.increment(RaceSetupDcb::Race, place), std::nullopt);
}

TEST(Drivers, AreReadFromTheirDatabase) {
    const auto roster =
        drivers::parse(text("/AIDriversDatabase", {{"Team1/Ace", {{"Name", "Ace"}, {"DriverSkill", 0.5}}},
                                                   {"Team2/Ace", {{"DriverSkill", 1}}},
                                                   {"Team1/Ace/VehicleDesc",
                                                    {{"Color Red", 1},
                                                     {"Number", 7.5},
                                                     {"Level for Achievement 1", 10},
                                                     {"Level for Achievement 2", "none"},
                                                     {"Level for Achievement 3", 20}}},
                                                   {"Team2/Ace", {{"Name", "Second"}}},
                                                   {"Team1", {{"Name", "Nobody"}}}}));
    // A driver is a group two levels deep, and the full path tells drivers apart, so the two named
    // Ace are separate. Team1 alone is one level deep and makes no driver.
    ASSERT_EQ(roster.size(), 2u);
    EXPECT_EQ(roster[0].name, "Ace");
    EXPECT_EQ(roster[0].skill, 0.5f);
    // A number of 7.5 isn't whole and is passed over.
    EXPECT_EQ(roster[0].number, 0);
    EXPECT_THAT(roster[0].colour, ElementsAre(1, 0, 0, 0));
    // The level that isn't a number is left out and the next one moves up, so positions in this
    // list need not match the numbers in the text.
    EXPECT_THAT(roster[0].achievement_levels, ElementsAre(10, 20));
    EXPECT_EQ(roster[1].name, "Second");
    // A second group for the same driver replaces the first as a whole instead of adding to it.
    // The deeper VehicleDesc group, in contrast, adds to Team1/Ace and keeps its name and skill.
    EXPECT_EQ(roster[1].skill, 0) << "the later group names none";
    EXPECT_THAT(drivers::parse("/Other/Team1/Ace:\n\t'Name' = 'Ace';\n"), IsEmpty());
}

}  // namespace
