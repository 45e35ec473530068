#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "qv-scene/scene.hpp"
#include "qv-scene/textures.hpp"
#include "qv-scene/visibility.hpp"
#include "qv-visual/load_stats.hpp"
#include "qv-world/sectors.hpp"

namespace qv_visual {

// The level as it is drawn: its models in one scene, and which of its sectors are seen in which detail.
class LevelScene {
public:
    // QV_ALL_MODELS draws all models in full and everywhere, QV_NO_SECTOR_RULE all sectors; QV_FAR says how far one
    // sees, and QV_RIG_INDEX which light rig's models are taken.
    LevelScene(const qv_gpu::Device& device, const qv_level::RaceArchives& archives,
               const qv_materials::Library& materials, qv_scene::TextureLoader& textures, std::string_view level,
               char32_t subtrack, std::size_t rig_index, LoadStats& stats);

    float far_distance() const { return far_distance_; }  // m

    // A level byte for each sector, or none at all.
    std::vector<std::uint8_t> levels(const qv_scene::Camera& camera) const;
    std::vector<std::uint8_t> shadow_levels(const qv_scene::Camera& camera, std::span<const std::uint8_t> levels,
                                            const qv_scene::Camera& cascade) const;

    // Where the camera stands and what it sees, for those who look for missing sectors.
    void describe_sectors(const qv_scene::Camera& camera, std::span<const std::uint8_t> levels) const;

    qv_scene::Scene scene;

private:
    void add_sectors(const qv_level::RaceArchives& archives, const qv_materials::Library& materials,
                     qv_scene::TextureLoader& textures, const qv_world::LevelSectors& sectors, LoadStats& stats);
    void add_everything(const qv_level::RaceArchives& archives, const qv_materials::Library& materials,
                        qv_scene::TextureLoader& textures, LoadStats& stats);

    float far_distance_ = 0;
    std::optional<qv_scene::SectorMap> sectors_;
};

}  // namespace qv_visual
