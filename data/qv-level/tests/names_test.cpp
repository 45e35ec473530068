/*
 * Checks how the files of a level are named and where they are looked for. The first tests deal in
 * text alone: paths, debug names, hashes and the list of light rigs. The last one builds archives
 * that hold different contents under the same path, so what comes back shows which archive
 * answered.
 */
#include "qv-level/names.hpp"

#include <gmock/gmock.h>

#include "qv-base/debug.hpp"
#include "qv-level/description.hpp"
#include "writers/archive.hpp"

namespace qv_level {
namespace {

using demo::to_bytes;
using names::LevelFile;

TEST(LevelFile, HasItsPathAndItsNameForReports) {
    struct Case {
        LevelFile file;
        std::string_view path;
        std::string_view debug;
    };
    // The letter and the name matter only to some kinds. A light rig passes 0 for the letter and
    // takes its path from its own name, so "docks" does not appear in it; the track collision and
    // lip files have fixed names too.
    const Case cases[] = {
        {{LevelFile::SectorInfo}, "sectors/docks.sectorinfo", "SectorInfo"},
        {{LevelFile::TrackCollision, 'b'}, "subtracks/b/tl.hkcoll", "TrackCollision('b')"},
        {{LevelFile::Entities, 'b'}, "subtracks/b/docks.entities", "Entities('b')"},
        {{LevelFile::TrackLip, 'a'}, "event/racing/tracklogic/a/track.lip", "TrackLip('a')"},
        {{LevelFile::LightRig, 0, "dusk"}, "lightrigs/dusk/dusk.gbx", "LightRig(\"dusk\")"},
        {{LevelFile::MovingAssets}, "moving_assets.xml", "MovingAssets"},
        {{LevelFile::PowerplayInfo}, "environments/levels/docks/docks_powerplayinfo.dat", "PowerplayInfo"},
        {{LevelFile::PowerplayList, 'c'},
         "environments/levels/docks/subtracks/c/docks.powerplays",
         "PowerplayList('c')"},
        {{LevelFile::PowerplayMovingAssets}, "environments/levels/docks/moving_assets.xml", "PowerplayMovingAssets"},
    };
    for (const Case& test : cases) {
        EXPECT_EQ(test.file.path("docks"), test.path);
        EXPECT_EQ(debug(test.file), test.debug);
    }
}

TEST(Names, FoldTheCaseOfAsciiLetters) {
    // 96354 is 97 * 961 + 98 * 31 + 99, from the codes of a, b and c, not of the capitals.
    EXPECT_EQ(names::hash("ABC"), 96354u);
    EXPECT_EQ(LevelFile{LevelFile::SectorInfo}.hash("X"), names::hash("sectors/x.sectorinfo"));
    // The hash keeps the two slashes apart, while model_path below turns one into the other before
    // it adds the ending.
    EXPECT_NE(names::hash("a\\b"), names::hash("a/b"));
    EXPECT_EQ(names::model_path("Models\\Props\\Box\u00C4"), "models/props/box\u00C4.model");
    // The number is padded to at least three digits, and a longer one is not cut.
    EXPECT_EQ(names::stream_texture_path("docks", 7), "docks.streamtex.007");
    EXPECT_EQ(names::stream_texture_path("docks", 1234), "docks.streamtex.1234");
}

TEST(Names, ReadsWhichLightRigASubtrackHas) {
    // The first five lines are dropped: two parts, four parts, then an empty first, middle and
    // last part. Of "Both" only the first letter is kept, in lower case, and the last line counts
    // without a line break.
    EXPECT_THAT(names::parse_subtrack_rigs("a:b\na:b:c:d\n:b:c\na::c\na:b:\r\n  Metro : Both :\tDusk_Rig \r\nx:y:z"),
                testing::ElementsAre(names::SubtrackRig{"metro", 'b', "dusk_rig"}, names::SubtrackRig{"x", 'y', "z"}));
}

TEST(LevelArchives, LookForAFileWhereItsKindLies) {
    const std::string info = LevelFile{LevelFile::PowerplayInfo}.path("docks");
    const std::string list = LevelFile{LevelFile::PowerplayList, 'a'}.path("docks");
    const std::string lip = LevelFile{LevelFile::TrackLip, 'a'}.path("docks");
    // The first file serves as the level archive, the other two as power play archives in that
    // order. The list is also put into the level archive, where it must not be found, and "broken"
    // can be read only in the last.
    const demo::Bytes files[] = {
        demo::archive::write({{lip, to_bytes("lip")}, {list, to_bytes("in the wrong archive")}}),
        demo::archive::write({{info, to_bytes("first")}, {list, {}}, {"broken", {1}, demo::Packing::prepared}}),
        demo::archive::write({{info, to_bytes("second")}, {list, to_bytes("list")}, {"broken", to_bytes("whole")}}),
    };
    const auto level = qv_assets::ark::MemArk::create(files[0]);
    const auto first = qv_assets::ark::MemArk::create(files[1]);
    const auto second = qv_assets::ark::MemArk::create(files[2]);
    const description::LevelArchives archives{
        .level_name = "docks", .level = &*level, .powerplays = {&*first, &*second}};

    EXPECT_EQ(archives.file({LevelFile::TrackLip, 'a'}), to_bytes("lip"));
    // Both power play archives have this file, and the earlier one wins.
    EXPECT_EQ(archives.file({LevelFile::PowerplayInfo}), to_bytes("first"));
    // Empty entries count as absent, and what one archive cannot read the next one may.
    EXPECT_EQ(archives.file({LevelFile::PowerplayList, 'a'}), to_bytes("list"));
    // With true the search goes through the power play archives; the capital letter in the path
    // makes no difference.
    EXPECT_EQ(archives.by_path(true, "Broken"), to_bytes("whole"));
    EXPECT_EQ(archives.file({LevelFile::CityLod}), std::nullopt);
    EXPECT_TRUE(archives.exists(true, list));
    // The lip file lies in the level archive alone, so a search of the power play archives must
    // miss it.
    EXPECT_FALSE(archives.exists(true, lip));
}

}  // namespace
}  // namespace qv_level
