#include "make-demo-game/content/track.hpp"

#include <gmock/gmock.h>

#include <cmath>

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
        archives = {.level_name = first_level, .level = &*level, .powerplays = {&*powerplays}};
    }

    // A file of subtrack "a" through its reader.
    template <typename Read>
    auto read(LevelFile::Kind kind, Read reader) const {
        const auto bytes = archives.file({kind, 'a'});
        EXPECT_TRUE(bytes) << debug(LevelFile{kind, 'a'});
        auto result = reader(bytes.value_or(Bytes()));
        EXPECT_TRUE(result) << debug(LevelFile{kind, 'a'}) << ": " << result.error().text();
        return std::move(result).value();
    }

    Bytes level_bytes, powerplay_bytes;
    std::optional<MemArk> level, powerplays;
    qv_level::description::LevelArchives archives;
};

TEST_F(DemoLevel, RoadIsOneLoopOnTheGround) {
    const auto lip = read(LevelFile::TrackLip, qv_level::track::parse_lip);
    ASSERT_EQ(lip.nodes.size(), 16u);
    ASSERT_EQ(lip.links.size(), 16u);
    std::uint32_t link = 0;
    for (int i = 0; i < 16; ++i) {
        const auto& start = lip.nodes[lip.links[link].start_node()];
        const auto& end = lip.nodes[lip.links[link].end_node()];
        const auto ahead = start.forward();
        const float dx = end.position[0] - start.position[0], dz = end.position[2] - start.position[2];
        EXPECT_GT((ahead[0] * dx + ahead[2] * dz) / std::hypot(dx, dz), 0.9f) << "link " << link;
        for (const float side : {-1.0f, 1.0f}) {
            EXPECT_LT(std::abs(start.edge(side)[0]), ground_size / 2);
            EXPECT_LT(std::abs(start.edge(side)[2]), ground_size / 2);
        }
        EXPECT_GT(start.extra.respot_speed(), 0);
        link = lip.links[link].next[0];
    }
    EXPECT_EQ(link, 0u);
}

TEST_F(DemoLevel, CarsStartOnTheRoadBehindTheLine) {
    const auto entities = read(LevelFile::Entities, qv_level::entities::Entities::parse);
    const auto line = read(LevelFile::TrackCheckpoints, qv_level::track::parse_checkpoints).at(0);
    const auto grid = entities.start_grid();
    ASSERT_EQ(grid.size(), 8u);
    float last = 0;
    for (const auto* place : grid) {
        float behind = 0, across = 0;
        for (std::size_t i = 0; i < 3; ++i) {
            behind += (line.position[i] - place->position[i]) * line.normal[i];
            across += (line.position[i] - place->position[i]) * line.axes[1][i];
        }
        EXPECT_GT(behind, last + 5) << place->name;
        EXPECT_LT(std::abs(across), road_width / 2) << place->name;
        EXPECT_EQ(place->forward(), line.normal) << place->name;
        last = behind;
    }
}

TEST_F(DemoLevel, HoldsEverythingElseThatARaceReads) {
    const auto origins = read(LevelFile::TrackLinkOrigins, qv_level::track::parse_link_origins);
    EXPECT_EQ(origins.size(), 16u);
    EXPECT_GT(read(LevelFile::TrackLogicInfo, qv_level::track::parse_logic_info).lap_length(), 900);
    EXPECT_TRUE(read(LevelFile::TrackNis, qv_level::track::parse_nis).at(0).flag);
    EXPECT_TRUE(read(LevelFile::SectorInfo, qv_level::sectors::SectorInfo::parse).consistent());
    EXPECT_EQ(read(LevelFile::SectorVisibility, qv_level::visibility::parse).at(0).sector, 1u);
}

TEST_F(DemoLevel, PowerPlayLeadsFromItsTriggerToItsTimeline) {
    const auto trigger = read(LevelFile::Triggers, qv_level::triggers::parse).at(0);
    const auto play = read(LevelFile::PowerplayList, qv_level::powerplay::parse_definitions).at(0);
    EXPECT_EQ(trigger.id_crc, play.id_crc);
    EXPECT_EQ(trigger.timelines.at(0).id_crc, play.timelines.at(0).id_crc);
    const auto file = archives.by_path(true, play.timelines.at(0).name + ".xml");
    ASSERT_TRUE(file);
    const auto timeline = qv_level::powerplay::parse_timeline(*file);
    ASSERT_TRUE(timeline) << timeline.error().text();
    EXPECT_EQ(timeline->effects.size(), timeline->effect_count);
    EXPECT_TRUE(read(LevelFile::PowerplayInfo, qv_level::powerplay::parse_info).empty());
}

}  // namespace
}  // namespace demo
