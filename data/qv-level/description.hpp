#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qv-assets/ark.hpp"
#include "qv-level/collision.hpp"
#include "qv-level/entities.hpp"
#include "qv-level/highlights.hpp"
#include "qv-level/moving.hpp"
#include "qv-level/names.hpp"
#include "qv-level/powerplay.hpp"
#include "qv-level/sectors.hpp"
#include "qv-level/splines.hpp"
#include "qv-level/tl.hpp"
#include "qv-level/track.hpp"
#include "qv-level/track_logic.hpp"
#include "qv-level/triggers.hpp"
#include "qv-level/visibility.hpp"

// A level's files: where each is found, and all of them read together.
namespace qv_level::description {

using qv_assets::ark::ArkSource;

// An entry's contents, or nothing when the archive lacks it or holds none of its bytes.
std::optional<std::vector<std::uint8_t>> fetch(const ArkSource& archive, std::uint32_t hash);

// The archives of one level, and the rule which of them hold a file. It owns none of them.
struct LevelArchives {
    std::string level_name;
    const ArkSource* level = nullptr;
    const ArkSource* stream = nullptr;         // the textures of the level's sectors
    const ArkSource* resident = nullptr;       // may be null
    std::vector<const ArkSource*> powerplays;  // the first one that can read a file counts

    std::optional<std::vector<std::uint8_t>> file(const names::LevelFile& file) const;

    // Looks in the power-play archives, or only in the level's own.
    std::optional<std::vector<std::uint8_t>> by_path(bool in_powerplays, std::string_view path) const;
    bool exists(bool in_powerplays, std::string_view path) const;  // readable or not

    // The same as by_path, but a file that is there and cannot be unpacked is an error.
    std::expected<std::optional<std::vector<std::uint8_t>>, std::string> find(bool in_powerplays,
                                                                              std::string_view path) const;
};

// A Havok file as it lies in the archive.
struct CollisionFile {
    std::string path;
    std::uint32_t hash = 0;  // of the path
    std::uint64_t size = 0;  // bytes
    collision::PackSummary summary;
};

// Nothing when the bytes are no Havok file.
std::optional<CollisionFile> collision_file(std::string_view level, const names::LevelFile& file,
                                            std::span<const std::uint8_t> bytes);

struct StreamTexture {
    std::uint32_t index = 0;
    std::uint32_t hash = 0;  // of its path
    bool found = false;
    std::uint32_t size = 0;  // bytes
    std::uint32_t word = 0;  // as SectorInfo::stream_textures has it
};

struct LightRigUse {
    std::string rig;
    char32_t subtrack = 0;
    std::optional<std::uint64_t> size;  // bytes; nothing when the level lacks the rig
};

// The way round a subtrack, for computer drivers.
struct AiTrack {
    track::Lip lip;
    std::vector<std::uint32_t> link_origins;
    std::vector<track::Checkpoint> checkpoints;
    track::LogicInfo logic_info;
    std::vector<track::Route> routes;
};

struct NamedTimeline {
    std::string name;  // as the power plays write it
    powerplay::Timeline timeline;
};

// What there is only on one subtrack. What a level lacks, or what cannot be read, stays empty here and below.
struct Subtrack {
    char32_t letter = 0;
    std::optional<entities::Entities> entities;
    std::vector<triggers::Trigger> triggers;
    std::vector<visibility::Row> visibility;
    std::vector<tl::Instance> instances;
    std::vector<powerplay::PowerplayDef> powerplays;
    std::vector<NamedTimeline> timelines;  // of those power plays
    std::vector<std::string> missing_timelines;
    std::optional<CollisionFile> collision;
    std::optional<CollisionFile> rigid_bodies;
    std::vector<collision::PropGroup> props;
    std::optional<CollisionFile> powerplay_bodies;
    std::optional<collision::PowerplayParts> powerplay_parts;
    std::optional<AiTrack> ai_track;
};

// A file that is there but cannot be read. Meshes, props and the bodies of power plays are not noted: where one of them
// is broken, its part of the description is empty.
struct Failure {
    std::string path;
    std::string error;
};

// Everything that a level's files say, for tools that look at whole levels. A race reads only the files that it needs.
struct LevelDescription {
    std::string level_name;
    std::optional<sectors::SectorInfo> sector_info;
    std::vector<StreamTexture> stream_textures;
    std::optional<CollisionFile> collision;
    std::optional<collision::MeshSummary> world_mesh;
    std::vector<collision::RespotBox> respot_boxes;
    std::vector<powerplay::PlacedModel> placed_models;
    std::vector<moving::MovingNode> moving_assets;
    std::vector<moving::MovingNode> powerplay_moving_assets;
    std::vector<highlights::HighlightTag> highlight_tags;
    std::vector<powerplay::CollisionTimeline> collision_timelines;
    std::vector<splines::Spline> camera_splines;
    std::vector<LightRigUse> light_rigs;
    std::vector<Subtrack> subtracks;         // only those of which the level has a file
    std::vector<std::string> missing_files;  // paths of those that no level can do without
    std::vector<Failure> failures;

    static LevelDescription build(const LevelArchives& archives);
};

}  // namespace qv_level::description
