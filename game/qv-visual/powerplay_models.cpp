/*
 * Finds out which models a level's power plays can show, loads each from the archives into a scene
 * of its own, and after each tick decides which are seen and how they are posed. The constructor
 * does all the loading through a Loader that lives no longer than the constructor. It fills
 * `moving_` with one model for each path in the timelines, and `standing_` with the pieces that
 * wait in their places or remain from before. From then on `update` comes first, as it sets what
 * is shown and where, and `place` afterwards hands the visible scenes to the renderer.
 */
#include "qv-visual/powerplay_models.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <set>

#include "qv-base/text.hpp"
#include "qv-level/description.hpp"
#include "qv-materials/library.hpp"
#include "qv-visual/progress.hpp"
#include "qv-world/car_look.hpp"
#include "qv-world/model_file.hpp"

namespace qv_visual {
namespace {

using qv_math::M4;
using qv_math::V3;
using qv_math::V4;
using qv_powerplay::Affine;
using qv_powerplay::Library;
using qv_scene::Scene;

// The models that a timeline shows, and those of the timelines that it plays.
void add_models(const Library& library, std::size_t timeline, std::set<std::string>& models,
                std::set<std::size_t>& visited) {
    // Timelines can be reached by several ways, and may even play each other in a circle. Going on
    // only at the first visit ends the recursion in both cases.
    if (!visited.insert(timeline).second) return;
    for (const qv_powerplay::Effect& effect : library.timelines[timeline].effects) {
        if (effect.timeline) add_models(library, *effect.timeline, models, visited);
        if (effect.type == qv_powerplay::EffectType::model) models.insert(effect.model_path);
    }
}

// Of all power plays: drivers set off whichever they come to.
std::set<std::string> models_of(const Library& library) {
    // A set, so that a model that several timelines share is loaded once.
    std::set<std::string> models;
    std::set<std::size_t> visited;
    for (std::size_t definition = 0; definition < library.definitions.size(); ++definition) {
        for (const auto* use : library.uses(definition, {})) {
            if (const auto timeline = library.timeline_for(use->name)) add_models(library, *timeline, models, visited);
        }
    }
    return models;
}

// Measures along each axis, not the true distance: a place 0.9 m off on all three axes still
// counts, though it is about 1.56 m away, while one exactly 1 m off on a single axis does not.
bool stands_at_a_powerplay(const Library& library, const V3& place) {
    constexpr float near = 1;  // m
    return std::ranges::any_of(library.definitions, [&](const auto& definition) {
        const V3 off = place - definition.world.point({});
        return std::abs(off.x) < near && std::abs(off.y) < near && std::abs(off.z) < near;
    });
}

}  // namespace

// Finds models in the power-play archives. Each of those has materials of its own.
class PowerplayModels::Loader {
public:
    // All scenes of this loader share one pipeline cache, so a pipeline built for one model can
    // serve the next. Without a requested light rig the index is 0.
    Loader(const qv_gpu::Device& device, const qv_sandbox::Archives& archives, const qv_sandbox::Options& options,
           const Library& library, qv_scene::Textures& textures, const qv_world::Rig* rig)
        : files(qv_sandbox::archives::level_archives(archives, options.level)),
          device_(device),
          library_(library),
          textures_(textures),
          built_(std::make_shared<qv_scene::PipelineCache>(device)),
          rig_(rig) {
        rig_index_ =
            qv_world::Rig::index_requested(archives, options.level, options.subtrack, options.light_rig).value_or(0);
    }

    // A model may have a form for each of the level's light rigs.
    std::optional<std::string> find(std::string_view path) const {
        // The plain path goes first, then the one with the rig's index before the ending. With
        // index 2, "a/b.model" is looked for as "a/b.model" and then as "a/b2.model". The caller
        // keeps the original name as its key and uses the result only for loading.
        constexpr std::string_view ending = ".model";
        std::string_view stem = path;
        if (stem.ends_with(ending)) stem.remove_suffix(ending.size());
        for (std::string candidate : {std::string(path), fmt::format("{}{}{}", stem, rig_index_, ending)}) {
            if (files.exists(true, candidate)) return candidate;
        }
        return std::nullopt;
    }

    // `name`: what timelines call the model. Nothing when it cannot be drawn.
    std::optional<Model> load(const std::string& path, std::string_view name) {
        // The first archive that holds bytes for the path wins. An entry with a stored size of 0
        // counts as absent, so the search goes on to the next archive.
        const std::uint32_t hash = qv_level::names::hash(path);
        const auto archive = std::ranges::find_if(files.powerplays, [&](const auto* candidate) {
            const auto* entry = qv_assets::ark::find(candidate->entries(), hash);
            return entry && entry->stored != 0;
        });
        if (archive == files.powerplays.end()) return std::nullopt;
        const auto file = qv_world::ModelFile::parse(qv_level::description::fetch(**archive, hash));
        if (!file) return std::nullopt;

        Model model = {.scene = Scene(device_, {}, built_)};
        Scene& scene = model.scene;
        const auto system = library_.system_for_model(name);
        if (system && library_.pack.systems[*system].animation->skeleton) {
            // Stays 0 for a model without a skeleton. `pose` then writes no bones, and culling
            // stays on.
            model.bones = library_.pack.systems[*system].animation->skeleton->bones.size();
            scene.set_deform_points(powerplay_models::rows({}, model.bones));  // it may stand there before it moves
        }
        scene.set_engine_constant("gbuffer_MotionID", {{1, 0, 0, 0}});
        scene.set_engine_constant("qvlighting_reflectionConstants", {{rig_ ? rig_->light.packing : 1, 1, 0, 0}});
        if (rig_) scene.set_engine_constant("qvlighting_constants1", {qv_world::car_look::emissive_constants(*rig_)});

        constexpr std::uint8_t moves_with_bones = 1;  // the variant of the shaders
        // Materials come from the same archive as the model itself, not from the others.
        const qv_materials::Library* libraries[] = {&materials(**archive)};
        const auto report = scene.add_model_textured({.model = file->model(),
                                                      .data = file->data(),
                                                      .libraries = libraries,
                                                      .textures = &textures_,
                                                      .variant = moves_with_bones});
        // A model of which no part could be drawn is dropped here, before `finish`, so that the
        // maps hold only what can be seen.
        if (report.drawn == 0) return std::nullopt;
        scene.finish();
        scene.no_cull = model.bones > 0;  // its boxes do not know of the bones
        return model;
    }

    const qv_level::description::LevelArchives files;

private:
    // Reads an archive's materials at the first model that needs them. The reference stays good
    // while more archives are added, because a std::map does not move its elements.
    const qv_materials::Library& materials(const qv_assets::ark::ArkSource& archive) {
        const auto [entry, is_new] = materials_.try_emplace(&archive);
        if (is_new) entry->second = qv_materials::Library::from_ark(archive);
        return entry->second;
    }

    const qv_gpu::Device& device_;
    const Library& library_;
    qv_scene::Textures& textures_;
    std::shared_ptr<qv_scene::PipelineCache> built_;
    const qv_world::Rig* rig_;
    std::size_t rig_index_ = 0;
    std::map<const qv_assets::ark::ArkSource*, qv_materials::Library> materials_;
};

PowerplayModels::PowerplayModels(const qv_gpu::Device& device, const qv_sandbox::Archives& archives,
                                 const qv_sandbox::Options& options, const qv_sandbox::PowerplayLayer& layer,
                                 const std::optional<qv_powerplay::Rest>& rest, qv_scene::Textures& textures,
                                 const qv_world::Rig* rig) {
    // The scenes outlive this loader. They hold the pipeline cache by shared pointer, while the
    // textures belong to the caller.
    Loader loader(device, archives, options, layer.library(), textures, rig);
    const std::set<std::string> models = models_of(layer.library());
    std::size_t number = 0;
    for (const std::string& name : models) {
        progress::say(fmt::format("powerplay models {}/{}", number++, models.size()));
        progress::yield_now();
        const auto path = loader.find(name);
        if (!path) {
            // Only names without a file land here. A model that is found but cannot be loaded or
            // drawn is in neither list, so `drawable` and `missing` need not add up to the number
            // of names.
            missing_.push_back(name);
        } else if (auto model = loader.load(*path, name)) {
            moving_.emplace(name, std::move(*model));
        }
    }
    load_placed(loader, layer.library(), options.subtrack);
    if (rest) load_rest(loader, *rest);
}

// What stands at the power plays' places until they are set off.
void PowerplayModels::load_placed(Loader& loader, const Library& library, char32_t subtrack) {
    // A missing file and one that cannot be parsed end alike: nothing stands there, and the race
    // goes on.
    const auto file = loader.files.file({qv_level::names::LevelFile::PowerplayInfo});
    const auto placed = file ? qv_level::powerplay::parse_info(*file) : std::unexpected(qv_level::read::Error{});
    if (!placed) return;
    // One bit for each subtrack letter: 'A' is 65, so (65 - 1) & 31 = 0 gives bit 0, and 'B' gives
    // bit 1. Small letters come to the same bits. The mask also keeps the shift below 32, where it
    // would be undefined.
    const std::uint32_t subtrack_bit = 1u << ((static_cast<std::uint32_t>(subtrack) - 1) & 31);
    for (const qv_level::powerplay::PlacedModel& stands : *placed) {
        if (!stands.pre || !(stands.subtracks & subtrack_bit)) continue;
        if (!stands_at_a_powerplay(library, stands.transform.point({}))) continue;
        // Built in the form of a timeline's model path, since `update` compares this key with the
        // paths of moving pieces.
        const std::string name = fmt::format("powerplays/animations/{}/pre/{}.model", loader.files.level_name,
                                             qv_base::ascii_lower(stands.stem()));
        const auto path = loader.find(name);
        auto model = path ? loader.load(*path, name) : std::nullopt;
        if (!model) continue;
        model->transform = Affine::from(stands.transform).matrix();
        model->shown = true;
        standing_.emplace(name, std::move(*model));
    }
}

void PowerplayModels::load_rest(Loader& loader, const qv_powerplay::Rest& rest) {
    for (const qv_powerplay::RestPiece& piece : rest.pieces()) {
        const auto path = loader.find(piece.model);
        auto model = path ? loader.load(*path, piece.model) : std::nullopt;
        if (!model) continue;
        // Also marks it as shown. The place and pose are those in which the earlier power play
        // left it.
        model->pose(piece.transform, piece.pose);
        standing_.emplace(piece.model, std::move(*model));
    }
}

void PowerplayModels::update(const qv_sandbox::PowerplayLayer& layer) {
    // Moving models must earn their place anew each tick: one whose piece is gone from the output
    // vanishes. Standing ones come back only while nothing of their name has moved; otherwise they
    // keep their state, so one that was hidden stays hidden.
    for (auto& [name, model] : moving_) model.shown = false;
    for (auto& [name, model] : standing_) model.shown |= !layer.moved().contains(name);
    for (const qv_powerplay::Piece& piece : layer.output().pieces) {
        // Of several that bear its name, the nearest has begun to move.
        const auto [first, last] = standing_.equal_range(piece.effect->model_path);
        const auto nearest = std::min_element(first, last, [&](const auto& a, const auto& b) {
            const auto distance = [&](const Model& model) {
                return length(model.transform.point({}) - piece.transform.t);
            };
            return distance(a.second) < distance(b.second);
        });
        // Goes also for a piece that is not visible. When nothing of that name stands, the range
        // is empty and `nearest` equals `last`.
        if (nearest != last) nearest->second.shown = false;
        const auto model = moving_.find(piece.effect->model_path);
        if (piece.visible && model != moving_.end()) model->second.pose(piece.transform, *piece.pose);
    }
}

void PowerplayModels::Model::pose(const Affine& place, const qv_powerplay::Pose& pose) {
    shown = true;
    transform = place.matrix();
    // An empty skin leaves the bones as they were written last.
    if (bones > 0 && !pose.skin.empty()) scene.write_deform_points(powerplay_models::rows(pose.skin, bones));
}

// The list receives pointers to the scenes and to the camera, so both must stay alive until it is
// drawn. The camera is set together with the model's transform, for this view slot only.
void PowerplayModels::place(const qv_scene::Camera& camera, qv_scene::ViewSlot slot,
                            std::vector<qv_scene::SceneView>& drawn) {
    const auto add = [&](Model& model) {
        if (!model.shown || !model.scene.is_in_view(camera, model.transform)) return;
        model.scene.set_camera_for(camera, model.transform, slot);
        drawn.push_back({&model.scene, &camera});
    };
    for (auto& [name, model] : moving_) add(model);
    for (auto& [name, model] : standing_) add(model);
}

// Turns the axes, which are columns, into rows with the translation last. Unit axes with t = (5,
// 6, 7) give {1, 0, 0, 5}, {0, 1, 0, 6}, {0, 0, 1, 7}. The result has 3 * bones rows whatever the
// length of the skin: surplus transforms are ignored.
std::vector<V4> powerplay_models::rows(std::span<const Affine> skin, std::size_t bones) {
    std::vector<V4> rows;
    for (std::size_t bone = 0; bone < bones; ++bone) {
        const auto [x, y, z, t] = bone < skin.size() ? skin[bone] : Affine{};
        rows.insert(rows.end(), {{x.x, y.x, z.x, t.x}, {x.y, y.y, z.y, t.y}, {x.z, y.z, z.z, t.z}});
    }
    return rows;
}

}  // namespace qv_visual
