#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Where a level's files lie in the archives.
namespace qv_level::names {

// One of a level's files. Many exist once for each subtrack, a variant of the level's track with a letter for its name:
// LevelFile{LevelFile::TrackLip, 'a'}
struct LevelFile {
    enum Kind : std::uint8_t {
        SectorInfo,
        Collision,
        RespotBoxes,
        TrackCollision,
        PowerplayBodies,
        RigidBodies,
        Entities,
        Triggers,
        SectorVisibility,
        TlInstances,
        TrackLip,
        TrackLinkOrigins,
        TrackCheckpoints,
        TrackLogicInfo,
        TrackNis,
        LightRig,
        HighlightTags,
        MovingAssets,
        CityLod,
        // These lie in the power-play archives, all others in the level's own.
        PowerplayInfo,
        PowerplayList,
        PowerplayCollisionTl,
        PowerplayMovingAssets,
    };

    Kind kind;
    char32_t subtrack = 0;  // for the kinds that exist once for each
    std::string rig = {};   // for LightRig

    std::string path(std::string_view level) const;
    std::uint32_t hash(std::string_view level) const;  // of the path
    bool is_in_powerplay_archives() const { return kind >= PowerplayInfo; }
};

// For reports: "TrackLip('a')", "CityLod".
std::string debug(const LevelFile& file);

// The hash under which an archive lists a path. The case of ASCII letters does not matter, that of slashes does.
std::uint32_t hash(std::string_view path);

// A path as archives spell it, from one that was written on another system: lower case, forward slashes.
std::string normalize(std::string_view path);

std::string model_path(std::string_view name);
std::string timeline_path(std::string_view name);  // of a power play; the name may end in ".xml" or not
std::string stream_texture_path(std::string_view level, std::uint32_t index);

// Which light rig a subtrack is lit with.
struct SubtrackRig {
    std::string level;
    char32_t subtrack;
    std::string rig;

    friend bool operator==(const SubtrackRig&, const SubtrackRig&) = default;
};

// Reads lines like "downtown : a : dusk"; other lines are skipped. Everything comes out in lower case.
std::vector<SubtrackRig> parse_subtrack_rigs(std::string_view text);

}  // namespace qv_level::names
