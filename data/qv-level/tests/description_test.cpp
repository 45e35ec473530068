/*
 * Builds descriptions of whole levels from small archives in memory and checks what is listed,
 * what is reported missing and what is recorded as a failure. City opens lists of entries as
 * archives and owns them, while its LevelArchives only points to them, so a City has to live until
 * build has returned. A test that needs another stream or resident archive opens it through the
 * same City and puts the pointer in place before it builds.
 */
#include "qv-level/description.hpp"

#include <gmock/gmock.h>

#include <deque>

#include "files.hpp"
#include "writers/archive.hpp"
#include "writers/places.hpp"
#include "writers/powerplay.hpp"
#include "writers/route.hpp"

namespace qv_level::description {
namespace {

using demo::to_bytes;
using testing::ElementsAre;
using testing::FieldsAre;
using testing::IsEmpty;

using Entries = std::vector<demo::ArchiveEntry>;

// The archives of a level "city".
class City {
public:
    explicit City(const Entries& level, const std::vector<Entries>& powerplays = {}) {
        archives.level_name = "city";
        archives.level = open(level);
        // The stream archive is present but empty until a test sets its own.
        archives.stream = open({});
        for (const Entries& entries : powerplays) archives.powerplays.push_back(open(entries));
    }

    const ArkSource* open(const Entries& entries) {
        return &opened_.emplace_back(
            *qv_assets::ark::MemArk::create(bytes_.emplace_back(demo::archive::write(entries))));
    }

    LevelArchives archives;

private:
    // Deques, because emplace_back on them leaves earlier elements where they are; in a vector,
    // growth would move them away from the pointers that open has given out. The bytes are
    // declared first so that they are destroyed after the archives made from them.
    std::deque<demo::Bytes> bytes_;
    std::deque<qv_assets::ark::MemArk> opened_;
};

TEST(LevelDescription, NamesWhatNoLevelCanDoWithout) {
    // The sector info calls for 2 stream textures, and only number 001 is supplied. So entry 0 is
    // not found, and entry 1 is found with the 7 bytes of "picture".
    City city({{"sectors/city.sectorinfo", demo::sector_info({}, 2)}});
    city.archives.stream = city.open({{"city.streamtex.001", to_bytes("picture")}});
    const auto level = LevelDescription::build(city.archives);
    // The sector info exists, so only the other two required files are named.
    EXPECT_THAT(level.missing_files, ElementsAre("physics/city.hkcoll", "physics/city.hkrbxs"));
    EXPECT_THAT(level.failures, IsEmpty());
    EXPECT_THAT(level.subtracks, IsEmpty());
    ASSERT_EQ(level.stream_textures.size(), 2u);
    EXPECT_FALSE(level.stream_textures[0].found);
    EXPECT_TRUE(level.stream_textures[1].found);
    EXPECT_EQ(level.stream_textures[1].size, 7u);
}

// Each broken file adds its own entry to the failures and the rest are still read. The hkcoll file
// holds the same single byte as two of the others, yet no failure is expected for it; it only must
// not be listed as missing.
TEST(LevelDescription, GoesOnAfterFilesThatCannotBeRead) {
    const City city({{"sectors/city.sectorinfo", to_bytes("x")},
                     {"physics/city.hkcoll", to_bytes("x")},
                     {"physics/city.hkrbxs", to_bytes("x")},
                     {"cameras/camerasplines.xml", to_bytes("<s><Spline/></s>")},
                     {"subtracks/b/city.triggers", to_bytes("<t><Trigger/></t>")}});
    const auto level = LevelDescription::build(city.archives);
    EXPECT_THAT(level.missing_files, IsEmpty());
    EXPECT_THAT(level.failures, ElementsAre(FieldsAre("sectors/city.sectorinfo", "read past end @0x0"),
                                            FieldsAre("physics/city.hkrbxs", "not a readable Havok packfile @0x0"),
                                            FieldsAre("cameras/camerasplines.xml", "missing spline ID @0x0"),
                                            FieldsAre("subtracks/b/city.triggers", "missing posAndScale @0x0")));
    ASSERT_EQ(level.subtracks.size(), 1u) << "a subtrack is there even when its only file is broken";
    EXPECT_EQ(level.subtracks[0].letter, U'b');
}

// The two plays name four different timelines. "Plays\\Crane" and "plays/crane.xml" lead to the
// same file but are kept as two entries, each under its own spelling; "gone" is reported once
// although both plays name it; "bad" exists but cannot be read, so it is a failure and not
// missing.
TEST(LevelDescription, ReadsEachTimelineOnceWhereverItIsNamed) {
    const auto plays =
        demo::powerplay::definitions({{.id = "one", .timelines = {"Plays\\Crane", "gone"}},
                                      {.id = "two", .timelines = {"gone", "Plays\\Crane", "plays/crane.xml", "bad"}}});
    // The definitions lie in the first power play archive and the crane's timeline in the second,
    // so the search has to cover both.
    const City city({},
                    {{{"environments/levels/city/subtracks/c/city.powerplays", plays}, {"bad.xml", to_bytes("<t/>")}},
                     {{"plays/crane.xml", demo::powerplay::timeline({.id = "crane", .seconds = 1})}}});
    const auto level = LevelDescription::build(city.archives);
    ASSERT_EQ(level.subtracks.size(), 1u);
    const Subtrack& subtrack = level.subtracks[0];
    ASSERT_EQ(subtrack.timelines.size(), 2u);
    EXPECT_EQ(subtrack.timelines[0].name, "Plays\\Crane");
    EXPECT_EQ(subtrack.timelines[1].name, "plays/crane.xml");
    EXPECT_EQ(subtrack.timelines[1].timeline.id, "crane");
    EXPECT_THAT(subtrack.missing_timelines, ElementsAre("gone"));
    EXPECT_THAT(level.failures, ElementsAre(FieldsAre("bad.xml", "no TimeLine element @0x0")));
}

TEST(LevelDescription, HasAnAiTrackOnlyWithAllFilesOfTheRoute) {
    const std::vector<demo::RoadNode> loop = {{{0, 0, 0}, 0, 10}, {{0, 0, 50}, 1.5f, 10}, {{50, 0, 50}, 3, 10}};
    const std::string folder = "event/racing/tracklogic/a/track.";
    Entries route = {{folder + "lip", demo::route::network(loop)},
                     {folder + "linkorigins", demo::route::link_origins(loop)},
                     {folder + "checkpoints", demo::route::start_line(loop, {0, 0.5f})},
                     {folder + "logicinfo", demo::route::logic_info(loop)},
                     {folder + "nis", demo::route::section_switches({{0, "main", true}})}};
    // The City is a temporary that lasts until the end of this statement, long enough for build;
    // the checks below use only the description.
    const auto complete = LevelDescription::build(City(route).archives);
    ASSERT_EQ(complete.subtracks.size(), 1u);
    ASSERT_TRUE(complete.subtracks[0].ai_track);
    // A closed loop of three nodes has three links.
    EXPECT_EQ(complete.subtracks[0].ai_track->lip.links.size(), 3u);
    EXPECT_EQ(complete.subtracks[0].ai_track->routes.size(), 1u);

    // Takes the last byte from the link origins and from the nis file. Two files are now broken,
    // but the route is read as a set, so one failure under "track.*" stands for both, and the
    // subtrack stays without an AI track.
    route[1].contents.pop_back();
    route[4].contents.pop_back();
    const auto broken = LevelDescription::build(City(route).archives);
    ASSERT_EQ(broken.subtracks.size(), 1u);
    EXPECT_FALSE(broken.subtracks[0].ai_track);
    EXPECT_THAT(broken.failures,
                ElementsAre(FieldsAre("event/racing/tracklogic/a/track.*", "count exceeds data @0x4")));

    // Now the nis file is gone altogether. The link origins are still one byte short, but no
    // failure is expected: a set with a file missing is not read, nor does it make a subtrack.
    route.pop_back();
    const auto incomplete = LevelDescription::build(City(route).archives);
    EXPECT_THAT(incomplete.subtracks, IsEmpty());
    EXPECT_THAT(incomplete.failures, IsEmpty());
}

TEST(LevelDescription, ListsTheLightRigsOfThisLevel) {
    City city({{"lightrigs/dusk/dusk.gbx", to_bytes("rig")}});
    // The three lines differ in spacing, case and line ending. The town line belongs to another
    // level and is dropped; dusk has a file of 3 bytes in the level archive; fog has none, so it
    // is listed without a size.
    city.archives.resident = city.open(
        {{"environments/subtracklightrigs.txt", to_bytes("City : A : Dusk\r\ntown : a : noon\ncity:b:fog\n")}});
    const auto level = LevelDescription::build(city.archives);
    EXPECT_THAT(level.light_rigs,
                ElementsAre(FieldsAre("dusk", U'a', testing::Optional(3u)), FieldsAre("fog", U'b', std::nullopt)));
}

}  // namespace
}  // namespace qv_level::description
