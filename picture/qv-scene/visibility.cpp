/*
 * Works out the detail level at which each sector is drawn, once for the camera and once for a
 * shadow cascade. Both ways first look up the sector in which the position stands, then go through
 * the sectors and join three answers: the distance, the visibility table and the frustum test. The
 * camera's levels come first, since the shadow pass takes them as input. The methods change
 * nothing in the map; the results are new vectors in the order of the sectors.
 */
#include "qv-scene/visibility.hpp"

#include <algorithm>
#include <cmath>

namespace qv_scene {
namespace {

// The cross product tells on which side of an edge the point lies. In a convex quad an inner point
// has the same side for all four edges, and accepting either sign makes the winding irrelevant.
// For the corners (0,0), (10,0), (10,10), (0,10) and the point (5,5) each side is 50. A point on
// an edge gives 0 there, which suits both signs.
bool contains(const std::array<GroundPoint, 4>& quad, float x, float z) {
    bool all_left = true, all_right = true;
    for (std::size_t i = 0; i < quad.size(); ++i) {
        const auto [x0, z0] = quad[i];
        const auto [x1, z1] = quad[(i + 1) % quad.size()];
        const float side = (z - z0) * (x1 - x0) - (x - x0) * (z1 - z0);
        all_left &= side >= 0;
        all_right &= side <= 0;
    }
    return all_left || all_right;
}

// The reaches must ascend, since the first one beyond the distance wins. With 150, 300 and 600, a
// distance of 149 gives 3, exactly 150 gives 2, and 600 gives 0. Negative distances, from inside a
// sector, give 3 as long as the first reach is not negative.
std::uint8_t level_at(float distance, const std::array<float, 3>& reach) {
    for (std::uint8_t step = 0; step < 3; ++step) {
        if (reach[step] > distance) return static_cast<std::uint8_t>(3 - step);
    }
    return 0;
}

}  // namespace

// Where quads overlap, the sector that comes first in the list wins.
std::optional<std::size_t> SectorMap::camera_sector(float x, float z) const {
    const auto found =
        std::ranges::find_if(sectors, [&](const MapSector& sector) { return contains(sector.locate_quad, x, z); });
    if (found == sectors.end()) return std::nullopt;
    return static_cast<std::size_t>(found - sectors.begin());
}

float SectorMap::distance(std::size_t sector, float x, float z) const {
    const MapSector& at = sectors[sector];
    // Per axis this is how far the point lies outside the box, or, if negative, how deep inside.
    // For a box from 0 to 10 on both axes, the point (4,5) gives -4 and -5, and the larger, -4, is
    // the way to the nearest side.
    const float beyond_x = std::fmax(at.min.x - x, x - at.max.x);
    const float beyond_z = std::fmax(at.min.z - z, z - at.max.z);
    const float inside = std::fmax(beyond_x, beyond_z);
    if (inside < 0) return inside;
    // An axis on which the point is within the box must count as 0, or its square would add to the
    // distance. Beside the same box, (13,5) is 3 away and (13,14) is 5 away.
    const float dx = std::fmax(beyond_x, 0.0f), dz = std::fmax(beyond_z, 0.0f);
    return std::sqrt(dx * dx + dz * dz);
}

std::uint8_t SectorMap::base_level(std::size_t sector, const qv_math::V3& position,
                                   std::optional<std::size_t> camera_sector) const {
    static constexpr std::array<float, 3> usual_distances = {150, 300, 600};
    const std::uint8_t by_distance =
        level_at(distance(sector, position.x, position.z), custom_distances ? distances : usual_distances);
    // Without a known camera sector, or without an entry in the table, the distance alone decides;
    // a gap in the table hides nothing. Otherwise the lower level wins: 3 by distance and 1 by the
    // table make 1.
    if (!camera_sector || *camera_sector >= visibility.size()) return by_distance;
    const auto& seen_from_there = visibility[*camera_sector];
    return sector < seen_from_there.size() ? std::min(seen_from_there[sector], by_distance) : by_distance;
}

bool SectorMap::in_frustum(std::size_t sector, const Planes& planes) const {
    const MapSector& at = sectors[sector];
    // A sector is out as soon as one plane has all eight corners, the extent quad at the lowest
    // and highest y, on its negative side. This errs towards drawing: a sector beside an edge of
    // the frustum can pass although no part of it is in view.
    return std::ranges::all_of(planes, [&](const qv_math::V4& plane) {
        return std::ranges::any_of(at.extent_quad, [&](const GroundPoint& corner) {
            const auto is_inside = [&](float y) {
                return plane.x * corner[0] + plane.y * y + plane.z * corner[1] + plane.w >= 0;
            };
            return is_inside(at.min.y) || is_inside(at.max.y);
        });
    });
}

std::vector<std::uint8_t> SectorMap::levels(const qv_math::V3& position, const Planes& planes) const {
    const auto camera = camera_sector(position.x, position.z);
    std::vector<std::uint8_t> levels(sectors.size());
    for (std::size_t sector = 0; sector < sectors.size(); ++sector) {
        const std::uint8_t level = base_level(sector, position, camera);
        // Sectors that fail either test keep the 0 with which the vector was filled.
        if (level > 0 && in_frustum(sector, planes)) levels[sector] = level;
    }
    return levels;
}

std::vector<std::uint8_t> SectorMap::shadow_levels(const qv_math::V3& position,
                                                   std::span<const std::uint8_t> camera_levels, const Planes& cascade,
                                                   std::uint8_t highest) const {
    const auto camera = camera_sector(position.x, position.z);
    std::vector<std::uint8_t> levels(sectors.size());
    for (std::size_t sector = 0; sector < sectors.size(); ++sector) {
        if (!in_frustum(sector, cascade)) continue;
        // A sector that the camera does not draw, for instance one behind it, can still throw a
        // shadow into view, so it gets its level from distance and table. One that is drawn keeps
        // the camera's level, capped: 3 with a highest of 2 becomes 2.
        const bool camera_draws_it = sector < camera_levels.size() && camera_levels[sector] != 0;
        levels[sector] =
            camera_draws_it ? std::min(camera_levels[sector], highest) : base_level(sector, position, camera);
    }
    return levels;
}

}  // namespace qv_scene
