/*
 * Fills one scene with the models of a level and then answers, for a given camera, which sectors
 * are seen in which detail. The constructor does all the loading: it looks for the sector table,
 * derives the sight distance from it, adds the models and finishes the scene. With a table the
 * models come from its list, and a sector map may be kept; without one they are searched for in
 * the archive. Where no map is kept, the questions about levels are answered with empty lists.
 * What was read or failed is added to the caller's LoadStats.
 */
#include "qv-visual/level_scene.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <tuple>

#include "qv-base/debug.hpp"
#include "qv-base/numbers.hpp"
#include "qv-system/system.hpp"
#include "qv-visual/progress.hpp"
#include "qv-world/model_file.hpp"
#include "qv-world/switches.hpp"

namespace qv_visual {
namespace {

using qv_level::RaceArchives;
namespace switches = qv_world::switches;

// A model of a sector. Its buffer data lie behind it in the same entry, or in an entry of the streamed sectors.
auto read_model(const RaceArchives& archives, std::uint32_t path_hash) {
    return qv_world::ModelFile::read(*archives.static_sectors, *archives.stream_sectors, path_hash);
}

// Call it once for each model added, since it raises `models` by one whatever the report says. The
// failures are all counted, but only the first text is kept.
void count(const qv_scene::Report& report, LoadStats& stats) {
    ++stats.models;
    stats.draws += report.drawn;
    stats.meshes_skipped += report.skipped;
    stats.missing_material += report.missing_material;
    stats.note_errors(report);
}

// Small things fade in before the level leaves them out, and so do simple forms far away.
void set_fades(qv_scene::Scene& scene, const qv_world::DetailDistances& distances) {
    // Each value goes into the first component of its constant. A fade starts its own width before
    // the limit and so ends on it: near 200 with a near_fade of 50 gives a start of 150 and a
    // range of 50.
    const auto set = [&](std::string_view name, float value) { scene.set_engine_constant(name, {{value, 0, 0, 1}}); };
    set("Detail_FadeIn_nearDistance", distances.near - distances.near_fade);
    set("Detail_FadeIn_fadeRange", distances.near_fade);
    set("Detail_FadeIn_Far_nearDistance", distances.far - distances.far_fade);
    set("Detail_FadeIn_Far_fadeRange", distances.far_fade);
}

}  // namespace

// `stats` is added to and not reset, so the caller can gather several loads in the same record.
LevelScene::LevelScene(const qv_gpu::Device& device, const RaceArchives& archives,
                       const qv_materials::Library& materials, qv_scene::TextureLoader& textures,
                       std::string_view level, char32_t subtrack, std::size_t rig_index, LoadStats& stats)
    : scene(device) {
    scene.has_mirrors = false;
    scene.set_engine_constant("gbuffer_MotionID", {{1, 0, 0, 0}});
    scene.set_engine_constant("qvlighting_reflectionConstants", {{1, 1, 0, 0}});

    std::optional<qv_world::LevelSectors> sectors;
    if (!switches::is_set("QV_ALL_MODELS")) {
        // The environment wins over the caller's `rig_index`, but text that does not parse as a
        // number leaves the caller's in force.
        const auto wanted = qv_base::parse_u64(qv_system::environment("QV_RIG_INDEX").value_or(""));
        sectors = qv_world::LevelSectors::load(archives, level, subtrack, wanted.value_or(rig_index));
    }
    constexpr float least_sight = 1000;  // m
    // One sees a third farther than the level's far detail distance, but at least 1000 m: a
    // distance of 900 gives 1200, and 600 would give 800 and is raised to 1000. QV_FAR replaces
    // the result as it stands, without the lower limit.
    far_distance_ = switches::number("QV_FAR").value_or(sectors ? std::max(least_sight, sectors->distances.far * 4 / 3)
                                                                : least_sight);

    progress::say("level: reading sector models and textures");
    if (sectors) {
        add_sectors(archives, materials, textures, *sectors, stats);
    } else {
        add_everything(archives, materials, textures, stats);
    }
    progress::say(fmt::format("level: {} models, {} draws read; finishing the scene", stats.models, stats.draws));
    // Has to stay behind both ways of adding models, as it closes the scene that they fill.
    scene.finish();
}

// Adds the models that the table lists, each tagged with its sector and level. On the way it
// gathers a box around each sector from the models' nodes, which the sector map needs at the end.
void LevelScene::add_sectors(const RaceArchives& archives, const qv_materials::Library& materials,
                             qv_scene::TextureLoader& textures, const qv_world::LevelSectors& sectors,
                             LoadStats& stats) {
    set_fades(scene, sectors.distances);
    constexpr std::size_t most_texts = 20;
    // The division rounds down: 400 models give a message at every 20th. Fewer than 20 give 0,
    // which is raised to 1 because `i % step` must not divide by zero.
    const std::size_t count_of_models = sectors.models.size(),
                      step = std::max<std::size_t>(count_of_models / most_texts, 1);
    // One place for each sector, in the table's order. It stays empty when none of the sector's
    // models can be read, which is different from a box of no size.
    std::vector<std::optional<qv_math::Aabb>> boxes(sectors.info.sectors.size());
    std::size_t missing = 0;
    for (std::size_t i = 0; i < count_of_models; ++i) {
        if (i % step == 0) {
            progress::say(fmt::format("level models {}/{} ({} draws so far)", i, count_of_models, stats.draws));
        }
        const auto& [path_hash, sector, level] = sectors.models[i];
        const auto file = read_model(archives, path_hash);
        // A model that cannot be read does not end the loading. It is left out, and the number of
        // such models is told to people after the loop.
        if (!file) {
            ++missing;
            continue;
        }
        // `sector` is used as an index here, so the models and `info.sectors` must come from the
        // same table.
        std::optional<qv_math::Aabb>& box = boxes[sector];
        for (const auto& node : file->model().nodes) {
            // The first node's box is taken as it is. Uniting it with a box of zeros instead would
            // stretch the sector to the origin of the world.
            box = box ? qv_assets::model::unite(*box, node.box) : node.box;
        }
        const qv_materials::Library* libraries[] = {&materials};
        count(scene.add_model_tagged(
                  {.model = file->model(), .data = file->data(), .libraries = libraries, .textures = &textures},
                  qv_scene::SectorTag::of(sector, level)),
              stats);
    }
    if (missing > 0) stats.left_out.push_back(fmt::format("{} of the level's {} models", missing, count_of_models));
    // Comes after the loop because the boxes are complete only then. With QV_NO_SECTOR_RULE the
    // models keep their tags, but no map is made and `levels` returns an empty list.
    if (!switches::is_set("QV_NO_SECTOR_RULE")) sectors_ = sectors.map(boxes);
}

// Goes through the whole archive of static sectors instead of a list. It sets no fades and gathers
// no boxes, so `sectors_` stays empty.
void LevelScene::add_everything(const RaceArchives& archives, const qv_materials::Library& materials,
                                qv_scene::TextureLoader& textures, LoadStats& stats) {
    constexpr std::uint32_t enough_to_tell = 16;  // bytes
    for (const auto& entry : archives.static_sectors->entries()) {
        if (entry.stored == 0) continue;
        // The first bytes tell a model from other kinds of entries, so that only models go on to
        // `read_model`.
        const auto start = archives.static_sectors->head(entry, enough_to_tell);
        if (!start || qv_assets::ark::sniff(*start) != qv_assets::ark::Kind::Model) continue;
        const auto file = read_model(archives, entry.hash);
        // Unlike in `add_sectors`, an entry that cannot be read is passed over without being noted
        // in `stats`.
        if (!file) continue;
        count(file->add_to(scene, materials, textures), stats);
    }
}

std::vector<std::uint8_t> LevelScene::levels(const qv_scene::Camera& camera) const {
    return sectors_ ? sectors_->levels(camera.position, camera.planes()) : std::vector<std::uint8_t>();
}

// The position is that of the viewer's camera, but the planes are those of the cascade. `levels`
// should be what `levels()` gave for the same `camera`.
std::vector<std::uint8_t> LevelScene::shadow_levels(const qv_scene::Camera& camera,
                                                    std::span<const std::uint8_t> levels,
                                                    const qv_scene::Camera& cascade) const {
    return sectors_ ? sectors_->shadow_levels(camera.position, levels, cascade.planes()) : std::vector<std::uint8_t>();
}

// Writes to stderr: one line on the camera and the spread of levels and, if the camera stands in a
// sector, a second one listing the sectors at middle distance.
void LevelScene::describe_sectors(const qv_scene::Camera& camera, std::span<const std::uint8_t> levels) const {
    if (!sectors_) return;
    const auto& [x, y, z] = camera.position;
    const auto inside = sectors_->camera_sector(x, z);
    std::array<std::uint32_t, 5> histogram = {};
    // The last slot takes every level from 4 upwards, which also keeps the index inside the array.
    // Levels 0, 3, 3 and 7 give the histogram 1, 0, 0, 2, 1.
    for (const std::uint8_t level : levels) ++histogram[std::min<std::size_t>(level, histogram.size() - 1)];
    std::fprintf(stderr, "sector debug: eye %s camera sector %s levels histogram %s\n",
                 qv_base::debug(std::array{x, y, z}).c_str(), qv_base::debug(inside).c_str(),
                 qv_base::debug(histogram).c_str());
    // The visibility row below is looked up by the camera's sector, so without one there is
    // nothing to list.
    if (!inside) return;
    constexpr float nearest = 600, farthest = 1700;  // m
    std::vector<std::tuple<std::size_t, float, std::uint8_t, std::uint8_t>> far_away;
    // Runs over `levels` and not over the map, so an empty list of levels gives an empty listing.
    for (std::size_t sector = 0; sector < levels.size(); ++sector) {
        const float distance = sectors_->distance(sector, x, z);
        if (distance <= nearest || distance >= farthest) continue;
        constexpr std::uint8_t in_full = 3;
        // The visibility table may have no row for the camera's sector. Then 3 is printed in its
        // place, so a 3 in that column does not prove that a row exists.
        const bool has_row = *inside < sectors_->visibility.size();
        far_away.emplace_back(sector, distance, has_row ? sectors_->visibility[*inside][sector] : in_full,
                              levels[sector]);
    }
    std::fprintf(stderr, "sectors 600..1700 m (index, distance, row, level): %s\n", qv_base::debug(far_away).c_str());
}

// The using declaration is needed because this function's own name would otherwise hide
// `qv_base::debug` for the numbers. `missing_on_cars` and `left_out` are not part of the record.
std::string debug(const LoadStats& stats) {
    using qv_base::debug;
    return qv_base::debug_record("LoadStats", {{"models", debug(stats.models)},
                                               {"draws", debug(stats.draws)},
                                               {"pipelines", debug(stats.pipelines)},
                                               {"build_errors", debug(stats.build_errors)},
                                               {"meshes_skipped", debug(stats.meshes_skipped)},
                                               {"missing_material", debug(stats.missing_material)},
                                               {"textures_requested", debug(stats.textures_requested)},
                                               {"textures_uploaded", debug(stats.textures_uploaded)},
                                               {"first_error", debug(stats.first_error)}});
}

}  // namespace qv_visual
