/*
 * Loads the sectors of a level for one light rig and one subtrack, and shapes them into the map
 * that the scene uses for visibility. load reads the sector information first, since visibility
 * and models are both worked out from its list. Throughout, a sector is known by its place in that
 * list; the numbers in the visibility file are translated to it. Only the sector information is
 * required: without the other files, visibility stays empty and the distances keep their defaults.
 */
#include "qv-world/sectors.hpp"

#include <algorithm>
#include <array>
#include <limits>
#include <map>
#include <tuple>

#include "qv-level/names.hpp"
#include "qv-level/visibility.hpp"
#include "qv-world/tuning.hpp"

namespace qv_world {
namespace {

using qv_level::names::LevelFile;
using qv_level::sectors::Sector;
using qv_level::sectors::SectorInfo;

char32_t lower(char32_t letter) {
    return letter >= U'A' && letter <= U'Z' ? letter + (U'a' - U'A') : letter;
}

std::vector<SectorModel> models_of(std::span<const Sector> sectors, std::size_t rig_index,
                                   const qv_assets::ark::ArkSource& archive) {
    // Keyed by the hash of the path, so sectors that share a name give one model, which belongs to
    // the last of them.
    std::map<std::uint32_t, SectorModel> by_path;
    for (std::uint32_t sector = 0; sector < sectors.size(); ++sector) {
        if (rig_index >= sectors[sector].slots.size()) break;
        const auto& slot = sectors[sector].slots[rig_index];
        if (slot.model_count == 0) continue;
        for (const std::uint8_t level : {0, 1}) {
            const auto hash = qv_level::names::hash(sectors::model_name(sectors[sector].name, rig_index, level));
            // A model that is there counts whatever the flags say.
            const auto* entry = qv_assets::ark::find(archive.entries(), hash);
            // A set flag is enough even without an entry. Without the flag, the archive must hold
            // an entry that is not empty.
            if (!slot.flags[level] && (!entry || entry->stored == 0)) continue;
            by_path[hash] = {hash, sector, level};
        }
    }
    std::vector<SectorModel> models;
    for (const auto& [path, model] : by_path) models.push_back(model);
    // The map left the models in the order of their hashes; callers are promised them by sector,
    // then by level.
    std::ranges::sort(models, {}, [](const SectorModel& model) {
        return std::tuple(model.sector, model.level, static_cast<std::int32_t>(model.path_hash));
    });
    return models;
}

}  // namespace

std::optional<LevelSectors> LevelSectors::load(const qv_level::RaceArchives& archives, std::string_view level,
                                               char32_t subtrack, std::size_t rig_index) {
    const auto file = [&](LevelFile which) { return qv_level::archives::entry(*archives.level, which.path(level)); };
    const auto info_file = file({LevelFile::SectorInfo});
    if (!info_file) return std::nullopt;
    auto info = SectorInfo::parse(*info_file);
    if (!info) return std::nullopt;

    LevelSectors layout = {.info = std::move(*info)};
    if (const auto seen = file({LevelFile::SectorVisibility, lower(subtrack)})) {
        // Needs the sectors already moved into layout, as rows and columns follow their order.
        layout.visibility = sectors::rows(layout.info.sectors, *seen);
    }
    if (const auto distances = file({LevelFile::CityLod})) layout.distances = sectors::lod_distances(*distances);
    layout.models = models_of(layout.info.sectors, rig_index, *archives.static_sectors);
    return layout;
}

qv_scene::SectorMap LevelSectors::map(std::span<const std::optional<qv_math::Aabb>> bounds) const {
    constexpr float most = std::numeric_limits<float>::max();
    // A box turned inside out: its least corner lies beyond its greatest, so no point is within
    // it.
    const qv_math::Aabb nowhere = {{most, most, most}, {-most, -most, -most}};
    qv_scene::SectorMap map = {.visibility = visibility,
                               .custom_distances = true,
                               .distances = {distances.near, distances.middle, distances.far},
                               .fade = {distances.near_fade, distances.far_fade}};
    for (std::size_t i = 0; i < info.sectors.size(); ++i) {
        const auto& points = info.sectors[i].points;
        // bounds runs parallel to the sectors but may be shorter; whatever it lacks counts as a
        // sector without models.
        const qv_math::Aabb box = i < bounds.size() && bounds[i] ? *bounds[i] : nowhere;
        qv_scene::MapSector& sector = map.sectors.emplace_back();
        // The first four points go to one quad and the next four to the other, so a sector must
        // have at least eight.
        std::copy_n(points.begin(), 4, sector.locate_quad.begin());
        std::copy_n(points.begin() + 4, 4, sector.extent_quad.begin());
        sector.min = box.min;
        sector.max = box.max;
    }
    return map;
}

DetailDistances sectors::lod_distances(std::span<const std::uint8_t> file) {
    const tuning::Table params(std::string_view(reinterpret_cast<const char*>(file.data()), file.size()));
    DetailDistances distances;
    // The letters before the semicolon are part of the keys, and two of the keys share the "e".
    const std::pair<std::string_view, float*> keys[] = {{"a; High LOD Draw Dist", &distances.near},
                                                        {"b; Mid LOD Draw Dist", &distances.middle},
                                                        {"c; Low LOD Draw Dist", &distances.far},
                                                        {"e; High LOD Fade Range", &distances.near_fade},
                                                        {"e; Low LOD Fade Range", &distances.far_fade}};
    // A key that is lacking leaves the default of DetailDistances, such as 150 m for near.
    for (const auto& [key, distance] : keys) {
        *distance = tuning::number(params, "EnvironmentQV/LODs", key).value_or(*distance);
    }
    return distances;
}

std::vector<std::vector<std::uint8_t>> sectors::rows(std::span<const Sector> sectors,
                                                     std::span<const std::uint8_t> file) {
    constexpr std::uint8_t in_full = 3;
    // Everything starts in full, so sectors without a number, pairs the file leaves out and a file
    // that can't be parsed all end up visible.
    std::vector rows(sectors.size(), std::vector<std::uint8_t>(sectors.size(), in_full));
    std::map<std::uint32_t, std::size_t> by_number;  // the file names sectors by the numbers in their names
    for (std::size_t i = 0; i < sectors.size(); ++i) {
        if (const auto number = sectors[i].number()) by_number[*number] = i;
    }
    const auto parsed = qv_level::visibility::parse(file);
    if (!parsed) return rows;
    for (const auto& row : *parsed) {
        const auto from = by_number.find(row.sector);
        if (from == by_number.end()) continue;
        for (const auto& [sector, level] : row.cells) {
            const auto to = by_number.find(sector);
            // With sector 12 at place 0 and sector 7 at place 4, a cell (7, 1) in the row of 12
            // sets rows[0][4] to 1. The reverse, rows[4][0], depends on the row of 7. Numbers that
            // the level doesn't have are skipped.
            if (to != by_number.end()) rows[from->second][to->second] = static_cast<std::uint8_t>(level);
        }
    }
    return rows;
}

std::string sectors::model_name(std::string_view sector, std::size_t rig_index, std::uint8_t level) {
    return std::string(sector) + "_rig" + std::to_string(rig_index) + (level == 0 ? "l" : "md") + ".model";
}

}  // namespace qv_world
