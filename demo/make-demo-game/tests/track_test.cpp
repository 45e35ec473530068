/*
 * Builds the demo level and its power plays, writes both to archive bytes and reads them back
 * through the qv-level parsers, so a test fails when writing and reading disagree. The fixture
 * does the building before each test, and its read() fetches one file, checks that it exists and
 * parses, and hands over the value. The tests then compare what the files say with each other:
 * road links with the lap length, starting places with the line, triggers with power plays and
 * timelines.
 */
#include "make-demo-game/content/track.hpp"

#include <gmock/gmock.h>

#include <cmath>
#include <set>

#include "make-demo-game/content/content.hpp"
#include "qv-assets/ark.hpp"
#include "qv-level/description.hpp"
#include "qv-level/entities.hpp"
#include "qv-level/powerplay.hpp"
#include "qv-level/sectors.hpp"
#include "qv-level/track.hpp"
#include "qv-level/track_logic.hpp"
#include "qv-level/triggers.hpp"
#include "qv-level/visibility.hpp"

namespace demo {
namespace {

using qv_assets::ark::MemArk;
using qv_level::names::LevelFile;

// The demo level as a race finds it.
class DemoLevel : public testing::Test {
protected:
    DemoLevel() {
        Game game;
        add_level(game);
        add_powerplays(game);
        level_bytes = archive::write(game.archives.at(level_archive(first_level)));
        powerplay_bytes = archive::write(game.archives.at(powerplay_archive));
        level = MemArk::create(level_bytes);
        powerplays = MemArk::create(powerplay_bytes);
        // These pointers lead into the fixture's own optionals, so both must be filled before this
        // line and not be replaced afterwards.
        archives = {.level_name = first_level, .level = &*level, .powerplays = {&*powerplays}};
    }

    // A file of subtrack "a" through its reader.
    template <typename Read>
    auto read(LevelFile::Kind kind, Read reader) const {
        const auto bytes = archives.file({kind, 'a'});
        EXPECT_TRUE(bytes) << debug(LevelFile{kind, 'a'});
        // A missing file is noted as a failure and then read as empty bytes, so the reader still
        // runs. The message with error() is built only when the check fails, so a good result is
        // not asked for its error.
        auto result = reader(bytes.value_or(Bytes()));
        EXPECT_TRUE(result) << debug(LevelFile{kind, 'a'}) << ": " << result.error().text();
        return std::move(result).value();
    }

    Bytes level_bytes, powerplay_bytes;
    std::optional<MemArk> level, powerplays;
    qv_level::description::LevelArchives archives;
};

// Drivers can follow the road: it is wide, its bends are wide, and it is told every ten metres. In one place it has two
// ways, with the island between them, and both lead round the lap.
TEST_F(DemoLevel, RoadIsOneLoopForRacingWithTwoWaysRoundTheIsland) {
    const auto lip = read(LevelFile::TrackLip, qv_level::track::parse_lip);
    const float lap = read(LevelFile::TrackLogicInfo, qv_level::track::parse_logic_info).lap_length();
    EXPECT_GT(lap, 1500);
    EXPECT_LT(lap, 2500);
    std::set<std::uint32_t> links;
    float sides[2] = {};  // m to the left of the road's middle, beside the middle of the island
    // One lap for each way: where a link has two successors the walk takes number 0 or 1, and
    // where it has one, min() brings both choices to 0.
    for (const std::size_t choice : {0, 1}) {
        std::uint32_t link = 0;
        float way_round = 0;
        do {
            const auto& start = lip.nodes[lip.links[link].start_node()];
            const auto& end = lip.nodes[lip.links[link].end_node()];
            const auto ahead = start.forward(), ahead_there = end.forward();
            const qv_math::V3 way = end.position - start.position;
            const float length = qv_math::length(way);
            // The signed angle in the x-z plane between the two headings. The bound below lets a
            // link of 10 m turn by 10 / 79 = 0.127 radians, about 7 degrees, which is a bend with
            // a radius of about 79 m.
            const float turn = std::atan2(ahead.x * ahead_there.z - ahead.z * ahead_there.x, dot(ahead, ahead_there));
            EXPECT_GT(dot(ahead, way) / length, 0.97f) << "link " << link;
            EXPECT_NEAR(length, 10, 0.5f) << "link " << link;
            EXPECT_LT(std::abs(turn), length / 79) << "link " << link;
            EXPECT_GE(start.width, 13) << "link " << link;
            EXPECT_GT(start.extra.respot_speed(), 0);
            const RoadNode beside = road_at((island.from + island.to) / 2);
            const qv_math::V3 off =
                start.position - qv_math::V3{beside.position[0], beside.position[1], beside.position[2]};
            // Links are about 10 m long, so a node within 12 m stands for the road beside the
            // island. At a width of 13 m the road's edge is 6.5 m nearer to the island than its
            // middle, and that edge must still clear the island.
            if (qv_math::length(off) < 12) {
                const Point left = left_of(beside.heading);
                sides[choice] = dot(off, {left[0], left[1], left[2]});
                EXPECT_GT(std::abs(sides[choice]) - start.width / 2, island.half_width);
            }
            way_round += length;
            links.insert(link);
            // The walk ends when it is back at link 0; the limit of two laps stops one that never
            // gets there.
            const auto& next = lip.links[link].next;
            link = next[std::min(choice, next.size() - 1)];
        } while (link != 0 && way_round < 2 * lap);
        EXPECT_NEAR(way_round, lap, 3);
    }
    // A link that neither walk reaches would leave the set smaller than the list.
    EXPECT_EQ(links.size(), lip.links.size());
    // Both sides start at 0, so these checks also fail when no node came close to the island.
    EXPECT_LT(sides[0], 0);
    EXPECT_GT(sides[1], 0);
}

TEST_F(DemoLevel, CarsStartOnTheRoadBehindTheLine) {
    const auto entities = read(LevelFile::Entities, qv_level::entities::Entities::parse);
    const auto line = read(LevelFile::TrackCheckpoints, qv_level::track::parse_checkpoints).at(0);
    const auto grid = entities.start_grid();
    ASSERT_EQ(grid.size(), 8u);
    float last = 0;
    for (const auto* place : grid) {
        const qv_math::V3 way = line.position - place->position;
        const float behind = dot(way, line.normal), across = dot(way, line.axes[1]);
        // Since last starts at 0, the first car stands more than 7 m behind the line and each next
        // one more than 7 m behind the one before, which puts the eighth more than 56 m back.
        EXPECT_GT(behind, last + 7) << place->name;
        EXPECT_LT(std::abs(across), road_width / 2) << place->name;
        EXPECT_EQ(place->forward(), line.normal) << place->name;
        last = behind;
    }
}

TEST_F(DemoLevel, HoldsEverythingElseThatARaceReads) {
    const auto origins = read(LevelFile::TrackLinkOrigins, qv_level::track::parse_link_origins);
    EXPECT_EQ(origins.size(), read(LevelFile::TrackLip, qv_level::track::parse_lip).links.size());
    EXPECT_TRUE(read(LevelFile::TrackNis, qv_level::track::parse_nis).at(0).flag);
    EXPECT_TRUE(read(LevelFile::SectorInfo, qv_level::sectors::SectorInfo::parse).consistent());
    EXPECT_EQ(read(LevelFile::SectorVisibility, qv_level::visibility::parse).at(0).sector, 1u);
}

TEST_F(DemoLevel, PowerPlayLeadsFromItsTriggerToItsTimeline) {
    const auto trigger = read(LevelFile::Triggers, qv_level::triggers::parse).at(0);
    const auto play = read(LevelFile::PowerplayList, qv_level::powerplay::parse_definitions).at(0);
    // The trigger holds only checksums, so both of them have to match the definition for the chain
    // to lead on to a timeline's name.
    EXPECT_EQ(trigger.powerplay_id_crc, play.id_crc);
    EXPECT_EQ(trigger.timelines.at(0).id_crc, play.timelines.at(0).id_crc);
    const auto file = archives.by_path(true, play.timelines.at(0).name + ".xml");
    ASSERT_TRUE(file);
    const auto timeline = qv_level::powerplay::parse_timeline(*file);
    ASSERT_TRUE(timeline) << timeline.error().text();
    EXPECT_EQ(timeline->effects.size(), timeline->effect_count);
    const auto standing = read(LevelFile::PowerplayInfo, qv_level::powerplay::parse_info).at(0);
    EXPECT_EQ(standing.transform, play.world);
}

}  // namespace
}  // namespace demo
