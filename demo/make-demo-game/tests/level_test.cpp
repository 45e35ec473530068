/*
 * Builds the demo level in memory, gives it to the engine's level reader and checks that the
 * description that comes back is whole. The content functions fill one Game, its archives are
 * written to bytes and opened again, and LevelDescription::build joins four of them by pointer.
 * Failures and missing files are looked at first, then the counts for the level, then those of its
 * single subtrack. The counts repeat what the content puts in, so a change to the content has to
 * be followed here.
 */
#include <gmock/gmock.h>

#include <map>

#include "make-demo-game/content/content.hpp"
#include "qv-level/description.hpp"
#include "writers/archive.hpp"

namespace demo {
namespace {

using qv_assets::ark::MemArk;
using testing::IsEmpty;
using testing::SizeIs;

TEST(DemoGame, HasALevelThatTheEngineReadsWhole) {
    Game game;
    // The archives are written after this loop has ended, so what one function adds to an archive
    // that another has begun is still included.
    for (const auto add :
         {add_cameras, add_level, add_powerplays, add_collision, add_textures, add_scenery, add_lighting})
        add(game);
    // A std::map leaves its elements in place when more are added, so the addresses taken from
    // these two maps stay valid for the build and the checks below.
    std::map<std::string, Bytes> files;
    std::map<std::string, MemArk> archives;
    for (const auto& [path, entries] : game.archives) {
        files[path] = archive::write(entries);
        archives.emplace(path, *MemArk::create(files[path]));
    }
    const auto level = qv_level::description::LevelDescription::build({
        .level_name = first_level,
        .level = &archives.at(level_archive(first_level)),
        .stream = &archives.at(stream_sector_archive(first_level)),
        .resident = &archives.at(resident_archive),
        .powerplays = {&archives.at(powerplay_archive)},
    });

    // Each failure is reported with its path and the test goes on, so one run shows them together.
    for (const auto& [path, error] : level.failures) ADD_FAILURE() << path << ": " << error;
    EXPECT_THAT(level.missing_files, IsEmpty());
    // The ASSERT lines stand where the next lines read through the value, which must not happen
    // when it is absent.
    ASSERT_TRUE(level.sector_info);
    EXPECT_TRUE(level.sector_info->consistent());
    EXPECT_THAT(level.sector_info->sectors, SizeIs(16));
    ASSERT_THAT(level.stream_textures, SizeIs(1));
    EXPECT_TRUE(level.stream_textures[0].found);
    ASSERT_TRUE(level.world_mesh);
    EXPECT_EQ(level.world_mesh->subparts, 6u) << "road, earth, yard, the sheet on the yard, the town and the island";
    EXPECT_THAT(level.respot_boxes, SizeIs(4));
    EXPECT_THAT(level.moving_assets, SizeIs(1));
    EXPECT_THAT(level.highlight_tags, SizeIs(1));
    EXPECT_THAT(level.collision_timelines, SizeIs(1));
    ASSERT_THAT(level.camera_splines, SizeIs(1));
    EXPECT_THAT(level.camera_splines[0].points, SizeIs(4));

    ASSERT_THAT(level.subtracks, SizeIs(1));
    const auto& subtrack = level.subtracks[0];
    EXPECT_EQ(subtrack.letter, U'a');
    ASSERT_TRUE(subtrack.entities);
    EXPECT_THAT(subtrack.entities->entities, SizeIs(8));
    EXPECT_THAT(subtrack.triggers, SizeIs(3));
    EXPECT_THAT(subtrack.visibility, SizeIs(16));
    EXPECT_THAT(subtrack.instances, SizeIs(2));
    EXPECT_THAT(subtrack.powerplays, SizeIs(2));
    EXPECT_THAT(subtrack.timelines, SizeIs(2));
    EXPECT_THAT(subtrack.missing_timelines, IsEmpty());
    ASSERT_TRUE(subtrack.collision);
    // A class that is absent makes at() throw, which fails the test just as a wrong count does.
    EXPECT_EQ(subtrack.collision->summary.class_counts.at("HavokMaterialExport"), 4u);
    ASSERT_TRUE(subtrack.rigid_bodies);
    EXPECT_EQ(subtrack.rigid_bodies->summary.class_counts.at("hkpRigidBody"), 6u);
    ASSERT_TRUE(subtrack.powerplay_parts);
    EXPECT_THAT(subtrack.powerplay_parts->triggers, SizeIs(3));
    ASSERT_THAT(subtrack.powerplay_parts->areas, SizeIs(1));
    EXPECT_EQ(subtrack.powerplay_parts->areas[0].area->shape_class, "hkpBoxShape");
    ASSERT_TRUE(subtrack.ai_track);
    // Compared with the track's own links instead of a fixed number: there must be one origin for
    // each link.
    EXPECT_THAT(subtrack.ai_track->link_origins, SizeIs(subtrack.ai_track->lip.links.size()));
    EXPECT_THAT(subtrack.ai_track->checkpoints, SizeIs(1));
}

}  // namespace
}  // namespace demo
