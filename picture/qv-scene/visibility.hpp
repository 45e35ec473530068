#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "qv-math/math.hpp"
#include "qv-scene/camera.hpp"

// How much of each sector of a level is drawn.
namespace qv_scene {

// A place on the ground: x and z.
using GroundPoint = std::array<float, 2>;

struct MapSector {
    std::array<GroundPoint, 4> locate_quad =
        {};  // who stands in it is in the sector; corners in order, either way round
    std::array<GroundPoint, 4> extent_quad = {};  // holds all that the sector draws
    // The sector's box. Without one it is never drawn: the box is then empty and infinitely far away.
    qv_math::V3 min;
    qv_math::V3 max;
};

// The sectors of a level. A detail level is a byte: 3 all detail, 2 less, 1 from far away, 0 not drawn.
struct SectorMap {
    std::vector<MapSector> sectors;
    std::vector<std::vector<std::uint8_t>> visibility;  // by the camera's sector, then by sector: the highest level
    bool custom_distances = false;                      // else 150, 300 and 600 m count
    std::array<float, 3> distances = {150, 300, 600};   // up to which the levels 3, 2 and 1 are drawn
    std::array<float, 2> fade = {30, 60};               // over which high and low detail fade in, for the shaders

    std::optional<std::size_t> camera_sector(float x, float z) const;
    float distance(std::size_t sector, float x, float z) const;  // metres over the ground; negative inside

    // The level that distance and the view from the camera's sector allow.
    std::uint8_t base_level(std::size_t sector, const qv_math::V3& position,
                            std::optional<std::size_t> camera_sector) const;
    bool in_frustum(std::size_t sector, const Planes& planes) const;

    // For Scene::set_sector_levels: a level for each sector.
    std::vector<std::uint8_t> levels(const qv_math::V3& position, const Planes& planes) const;
    // The same for a shadow cascade. What the camera sees casts shadows in the level in which it is drawn.
    std::vector<std::uint8_t> shadow_levels(const qv_math::V3& position, std::span<const std::uint8_t> camera_levels,
                                            const Planes& cascade, std::uint8_t highest = 3) const;
};

namespace visibility {

inline bool box_visible(const Planes& planes, const qv_math::V3& box_min, const qv_math::V3& box_max) {
    return scene::sees_box(planes, box_min, box_max);
}

}  // namespace visibility
}  // namespace qv_scene
