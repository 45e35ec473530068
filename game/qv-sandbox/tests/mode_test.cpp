/*
 * Checks how the options of a race follow from a season event, its game mode file and the overlay
 * of its track. Every case writes those texts into an archive in memory, builds a season around
 * them and asks for the options of one event, on top of those of a free race. The expected tables
 * are exact draws: a change in the seed or in the order of the random numbers shows up here. The
 * last test covers what must leave the free race untouched.
 */
#include "qv-sandbox/mode.hpp"

#include <gmock/gmock.h>

#include <string>

#include "qv-base/text.hpp"
#include "writers/archive.hpp"

namespace qv_sandbox {
namespace {

using qv_career::career::Career;

// What an event's race is made from: the files of one game mode, and a season in which all events are of that mode.
struct Event {
    // Also gives the file name, in lower case.
    std::string mode;   // as the season calls it
    std::string setup;  // its text
    // Left empty, no overlay is written, which stands for a track without one.
    std::string overlay = {};

    // The selection counts from 0: episode 2 and event 3 are the last of the three episodes with
    // four events each.
    Options options(const Options& free_race = {}, const mode::Selection& selection = {true, 2, 3}) const {
        std::vector<demo::ArchiveEntry> files = {
            {"gamelogic/gamemodes/" + qv_base::ascii_lower(mode) + ".params", demo::to_bytes(setup)}};
        if (!overlay.empty())
            files.push_back({"gamelogic/tracks/docks/params/racesetupoverlay_b2.params", demo::to_bytes(overlay)});
        const demo::Bytes bytes = demo::archive::write(files);
        const auto archive = qv_assets::ark::MemArk::create(bytes).value();

        qv_career::data::Season season;
        season.episodes.resize(3);
        for (auto& episode : season.episodes) {
            episode.events.assign(4, {.game_mode = mode, .track = "Docks", .sub_track = "B", .variation = 2});
        }
        const Career career(season, qv_career::profile::Profile{});
        return mode::options(archive, &career, selection, free_race);
    }
};

// The additional text follows the group, so it may go on with it or open another.
std::string setup_of(const std::string& type, const std::string& more = "") {
    return "/RaceSetup/Game Mode:\n\t'Type' = '" + type + "';\n" + more;
}

// Eight scores from `best` down by 1000, the first key with this number.
std::string scores(const std::string& section, int number, const std::string& name, int best) {
    // For number 0 and best 7000 the keys run from 000 with 7000 to 007 with 0. Two zeros are
    // fixed, so the numbers must stay below ten.
    std::string text = "/" + section + ":\n";
    for (int player = 1; player <= 8; ++player) {
        text += "\t'00" + std::to_string(number + player - 1) + ";" + name + " Score for player " +
                std::to_string(player) + "' = " + std::to_string(best - 1000 * (player - 1)) + ";\n";
    }
    return text;
}

void expect_table(const std::optional<PlaceTable>& table, const PlaceTable& expected, float tolerance = 0) {
    // Ends this helper before an empty table is read; the calling test goes on.
    ASSERT_TRUE(table);
    for (std::size_t i = 0; i < expected.size(); ++i) EXPECT_NEAR((*table)[i], expected[i], tolerance) << i;
}

TEST(ModeOptions, DrawTheSameOpponentsForAnEventEveryTime) {
    // The key 008 lands in the same group, right after the eight scores.
    const std::string air_strike = scores("RaceSetupOverlay/DCB/AirStrike", 0, "Air Strike", 7000) +
                                   "\t'008;Air Strike max randomness (in points)' = 500;\n";
    const Options strike = Event{"HelicopterSurvival", setup_of("Air Strike"), air_strike}.options();
    // Entry 0 is the player's. The rivals have 7000 down to 1000 plus less than 500 each: 7000 +
    // 230, 6000 + 50 and so on.
    expect_table(strike.heli_table, {0, 7230, 6050, 5180, 4080, 3420, 2400, 1300});
    EXPECT_EQ(strike.mode, "HelicopterSurvival");
    EXPECT_TRUE(strike.race_logic);

    // The second set belongs to episode 9. The event is in episode 2, so nothing near 90000 may
    // appear.
    const std::string survival = scores("RaceSetupOverlay/DCB/Survival/Scores1", 1, "Survival", 8000) +
                                 scores("RaceSetupOverlay/DCB/Survival/Scores2", 1, "Survival", 90000) +
                                 "\t'000;Episode where this scores apply' = 9;\n" +
                                 "/RaceSetupOverlay/DCB/Survival:\n" +
                                 "\t'000;Survival max randomness (in points)' = 500;\n";
    expect_table(Event{"Nemesis", setup_of("Survival"), survival}.options().survival_places,
                 {0, 7200, 6300, 5300, 4000, 3400, 2400, 1400});

    const std::string time_trial =
        "/RaceSetupOverlay/DCB/TimeTrial:\n\t'000;Time difference for last AI vs DCB' = [14 14];\n"
        "\t'001;Time trial max randomness (in seconds)' = 2;\n"
        "\t'002;Time to beat in Season Mode (in seconds)' = 60;\n";
    const Options trial = Event{"TimeTrial", setup_of("Time Trial"), time_trial}.options({.ai = AiOptions{.count = 5}});
    // Even steps of 14 / 6 s after 60 would give 62.333, 64.667 and so on up to 74. The drawn
    // times lie within 2 s of these.
    expect_table(trial.time_trial_times, {-1, 60, 63.562f, 65.331f, 67.422f, 70.425f, 71.361f, 73.630f}, 0.001f);
    EXPECT_EQ(trial.laps, 1u);
    // The five opponents of the free race are taken away.
    EXPECT_EQ(trial.ai->count, 0u);
}

TEST(ModeOptions, AnEliminationHasAFullField) {
    const auto drivers = [](const std::string& more) {
        return Event{"Elimination", setup_of("Elimination", more)}.options().ai.value();
    };
    EXPECT_EQ(drivers("").count, 7u);
    EXPECT_EQ(drivers("").difficulty, 4u);
    EXPECT_FALSE(drivers("").autopilot);
    // With no players allowed there are no drivers; taking the player off 0 must not wrap round to
    // a huge number.
    EXPECT_EQ(drivers("/RaceSetup/Players:\n\t'Max players' = 0;\n").count, 0u);
}

TEST(ModeOptions, KeepAFreeRaceWhereAnEventAddsNothing) {
    // Values that differ from the defaults, so that a lost one shows in the comparison.
    const Options free_race{.level = "docks", .time_trial_times = PlaceTable{}, .laps = 7};
    const Event survival{"Nemesis", setup_of("Survival")};
    EXPECT_EQ(survival.options(free_race), free_race);  // no scores to beat
    EXPECT_EQ((Event{"QuickRace", setup_of("Race")}.options(free_race)), free_race);
    EXPECT_EQ((Event{"QuickRace", "nothing"}.options(free_race)), free_race);
    const Event elimination{"Elimination", setup_of("Elimination")};
    EXPECT_EQ(elimination.options(free_race, {false, 2, 3}), free_race);
    // Event 4 does not exist, as the episode ends with 3.
    EXPECT_EQ(elimination.options(free_race, {true, 2, 4}), free_race);

    const Options trial = Event{"TimeTrial", setup_of("Time Trial")}.options(free_race);  // goes without times
    EXPECT_EQ(trial.mode, "TimeTrial");
    // The table of the free race must not stay behind as times to beat.
    EXPECT_FALSE(trial.time_trial_times);
}

}  // namespace
}  // namespace qv_sandbox
