#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qv-level/sectors.hpp"
#include "qv-math/math.hpp"
#include "qv-scene/textures.hpp"
#include "qv-scene/visibility.hpp"

// The sectors of a level, as one light rig and one subtrack have them.
namespace qv_world {

// How far away a level is drawn in which detail, in m.
struct DetailDistances {
    float near = 150, middle = 300, far = 600;  // where high, middle and low detail end
    float near_fade = 30, far_fade = 60;        // over which high and low detail fade in

    bool operator==(const DetailDistances&) const = default;
};

struct SectorModel {
    std::uint32_t path_hash = 0;  // of its entry in the archive of static sectors
    std::uint32_t sector = 0;     // its place in the sector information
    std::uint8_t level = 0;       // 0 stands for the whole sector from far away; 1 holds all that is seen near by

    bool operator==(const SectorModel&) const = default;
};

struct LevelSectors {
    qv_level::sectors::SectorInfo info;
    std::vector<std::vector<std::uint8_t>> visibility;  // a row for each sector, or none at all
    std::vector<SectorModel> models;                    // by sector, then by level
    DetailDistances distances;

    // Nothing when the level has no sectors.
    static std::optional<LevelSectors> load(const qv_level::RaceArchives& archives, std::string_view level,
                                            char32_t subtrack, std::size_t rig_index);

    // `bounds` holds the box round each sector's models; one without models has none.
    qv_scene::SectorMap map(std::span<const std::optional<qv_math::Aabb>> bounds) const;
};

namespace sectors {

DetailDistances lod_distances(std::span<const std::uint8_t> file);

// Each row has a level byte for every sector; what the file does not name is seen in full.
std::vector<std::vector<std::uint8_t>> rows(std::span<const qv_level::sectors::Sector> sectors,
                                            std::span<const std::uint8_t> file);

// "q12_rig0l.model" for the sector "q12" from far away, "q12_rig0md.model" near by.
std::string model_name(std::string_view sector, std::size_t rig_index, std::uint8_t level);

}  // namespace sectors
}  // namespace qv_world
