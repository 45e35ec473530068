/*
 * Follows takedown sequences from their names to the frames they play. Groups of parameters are
 * written as text and read into a library beside one fixed camera, "Roadside"; from that library
 * the tests build scenarios, look them up by name and step a player through their shots.
 * Checksums, style names and the choice between two cameras are tested on their own.
 */
#include "qv-camera/takedown.hpp"

#include <gmock/gmock.h>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/hashes.hpp"
#include "writers/cameras.hpp"

namespace {

using namespace qv_camera;
using demo::ParameterGroup;
using testing::ElementsAre;
using Kind = StyleChoice::Kind;

constexpr float tick = 1.0f / 60;

TEST(Takedowns, AreFoundByTheirChecksums) {
    // This is the usual CRC-32 check value 0xCBF43926 with all its bits flipped: the register
    // before the final inversion.
    EXPECT_EQ(qv_base::crc32_register("123456789"), 0x340BC6D9u);
    EXPECT_EQ(takedown::key("Crash"), 0x28170F20u);
    EXPECT_THAT(takedown::lookup_names("Crash", 3), ElementsAre("Crash3", "Crash"));
    EXPECT_THAT(takedown::lookup_names("Crash", 1), ElementsAre("Crash"));
}

TEST(Takedowns, ReadTheirStyles) {
    EXPECT_EQ(StyleChoice::parse(" 'Select By Name' ").kind, Kind::SelectByName);
    // Case matters: in lower case the words no longer select by name but count as a name
    // themselves.
    EXPECT_EQ(StyleChoice::parse("select by name").kind, Kind::Named);
    EXPECT_EQ(StyleChoice::parse("None").kind, Kind::None);
    EXPECT_EQ(StyleChoice::parse("Velocity Prediction").preset, 12);
}

Library library(const std::vector<ParameterGroup>& groups) {
    Library cameras;
    cameras.add_cameras_xml(qv_base::text_of(demo::cameras::cinematics({{"FixedToWorldCamera", "A", "Roadside"}})));
    cameras.add_params(qv_base::text_of(demo::params::write("/TD/TakeDownSequences", groups)));
    return cameras;
}

TEST(Takedowns, AreBuiltFromTheirGroups) {
    // Shots keep the order in which their number first turns up, and a subgroup is enough for
    // that: Shot2/Cut_Criteria puts shot 2 ahead of shot 1. "Shot1x" and a number too large for 32
    // bits make no shot, and "Settings" is a group without a scenario.
    const Library cameras = library({
        {"Crash/Shot2/Cut_Criteria", {{"Time To Cut", 1.5}}},
        {"Crash/Shot1", {{"Enabled", true}}},
        {"Crash/Shot2", {{"Enabled", true}, {"Primary Camera String", "Roadside"}}},
        {"Crash/Shot2/Lighting", {{"Enabled", false}}},
        {"Settings", {{"x", 1}}},
        {"Crash/Shot1x", {{"x", 1}}},
        {"Crash/Shot99999999999", {{"x", 1}}},
        {"Burn/Shot0", {{"Enabled", true}}},
    });
    const Director found = director::build(cameras.takedown_sets().at(0));
    EXPECT_EQ(found.groups.size(), 3u);
    ASSERT_EQ(found.scenarios.size(), 2u);
    const Scenario& crash = found.scenarios[0];
    EXPECT_EQ(crash.path, "/TD/TakeDownSequences/Crash");
    EXPECT_EQ(crash.name, "Crash");
    ASSERT_EQ(crash.shots.size(), 2u);
    EXPECT_EQ(crash.shots[0].number, 2u);
    EXPECT_TRUE(crash.shots[0].enabled);
    EXPECT_EQ(crash.shots[0].cut.time_to_cut, 1.5f);
    EXPECT_EQ(crash.shots[0].primary.camera, "Roadside");

    const SequenceTable table(cameras);
    EXPECT_EQ(table.find("BURN", 2), 1u);
    EXPECT_EQ(table.find("Flood", 0), std::nullopt);
}

TEST(Takedowns, PlayTheirShotsOneAfterTheOther) {
    const auto shot = [](const std::string& name, const std::string& style) -> ParameterGroup {
        return {name, {{"Enabled", true}, {"Primary Camera String", "Roadside"}, {"Primary Camera Style", style}}};
    };
    const auto cut = [](const std::string& name, double time) -> ParameterGroup {
        return {name + "/Cut_Criteria", {{"Cut After Specified Time", true}, {"Time To Cut", time}}};
    };
    const Library cameras = library({shot("Crash/Shot1", "Select By Name"),
                                     cut("Crash/Shot1", 0),
                                     {"Crash/Shot2", {{"Enabled", false}}},
                                     shot("Crash/Shot3", "Select By Name"),
                                     cut("Crash/Shot3", 0.045),
                                     shot("Crash/Shot4", "Powerplay Scrolling")});
    TakedownPlayer player(cameras, takedown::scenarios(cameras).at(0));
    std::vector<std::size_t> shots;
    while (const auto frame = player.update(tick, {})) shots.push_back(frame->shot);
    // Frames count the enabled shots only, so index 1 is Shot3. A cut time of 0 still shows one
    // frame; 0.045 s is passed at the third tick, 0.05 s. Shot4 gives no frame.
    EXPECT_THAT(shots, ElementsAre(0, 1, 1, 1));
    EXPECT_FALSE(player.update(tick, {}));
}

TEST(Takedowns, DrawTheSecondaryCamera) {
    Shot shot;
    shot.secondary_chance = 0.3f;
    EXPECT_EQ(&shot.select(0.2f), &shot.primary);  // it has no style
    shot.secondary.style.kind = Kind::SelectByName;
    EXPECT_EQ(&shot.select(0.2f), &shot.secondary);
    // The draw must lie below the chance, so 0.3 against 0.3 stays with the primary camera.
    EXPECT_EQ(&shot.select(0.3f), &shot.primary);
}

}  // namespace
