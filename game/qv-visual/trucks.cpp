/*
 * Loads the trucks or the helicopter that some game modes show, and puts them where the race has
 * them in each frame. The mode chooses between a convoy and one helicopter; each model is loaded
 * once, and the objects get twins of it, each with a place in the object's frame. Drawing a frame
 * joins that place with the object's pose and appends the part to the caller's list. A model that
 * cannot be loaded is left out, but without the first one there are no objects at all.
 */
#include "qv-visual/trucks.hpp"

#include <algorithm>

#include "qv-world/car_look.hpp"
#include "qv-world/envmap.hpp"
#include "qv-world/model_file.hpp"

namespace qv_visual {
namespace {

using qv_math::M4;
using qv_math::V3;
using qv_scene::Scene;
namespace car_look = qv_world::car_look;

// With its body and four wheels each, a full convoy has 8 * 5 = 40 parts.
constexpr std::size_t truck_count = 8;

// Of a truck, in its frame: the front pair, then the rear one.
constexpr V3 wheel_centres[] = {{-0.9835f, 0.4836f, 4.2074f},
                                {0.9988f, 0.4829f, 4.2055f},
                                {-1.0895f, 0.4813f, -2.5684f},
                                {1.0895f, 0.4813f, -2.5684f}};

// Where a model lies, and in which container its textures.
struct Source {
    // The loader adds the slash and the endings: the truck's body comes from
    // "vehicles/bodies/nemesistruck01/nemesistruck01_high.model".
    std::string_view folder, model, textures;
};
constexpr Source helicopter = {"generic/models/helicopter_bell206b_01", "helicopter_bell206b_01",
                               "helicopter_bell206b_01"};
constexpr std::string_view truck_folder = "vehicles/bodies/nemesistruck01";
constexpr Source truck_body = {truck_folder, "nemesistruck01_high", "nemesistruck01"};
constexpr Source front_wheel = {truck_folder, "nemesistruck01_fw_high", "nemesistruck01_whls"};
constexpr Source rear_wheel = {truck_folder, "nemesistruck01_bw_high", "nemesistruck01_whls"};

struct Loader {
    const qv_gpu::Device& device;
    const qv_level::RaceArchives& archives;
    const qv_materials::Library& materials;
    qv_scene::Textures& textures;
    const qv_world::Rig* rig;

    // Null when the model cannot be drawn.
    std::unique_ptr<Scene> load(const Source& source) const {
        const std::string folder = std::string(source.folder) + "/";
        const auto model = qv_world::ModelFile::parse(
            qv_level::archives::entry(archives, folder + std::string(source.model) + ".model"));
        if (!model) return nullptr;
        auto scene = std::make_unique<Scene>(device);
        car_look::set_missing_texture(*scene);
        // Without a rig the model is still loaded, but gets neither light constants nor a
        // reflection.
        if (rig) {
            car_look::set_constants(*scene, *rig, {{}, qv_world::rig::surface_colours(archives)}, 1);
            car_look::set_reflection(*scene, car_look::plain_reflection(device, *rig).create_view({}));
            car_look::set_reflection_axes(*scene, qv_world::envmap::plain_axes);
        }
        qv_scene::ScopedTextures own_textures(textures, folder + std::string(source.textures) + ".textures");
        // A model of which no piece can be drawn counts as missing, like one that does not parse.
        if (model->add_to(*scene, materials, own_textures).drawn == 0) return nullptr;
        scene->finish();
        return scene;
    }
};

}  // namespace

std::optional<Trucks> Trucks::load(qv_modes::setup::Kind mode, const qv_gpu::Device& device,
                                   const qv_level::RaceArchives& archives, const qv_materials::Library& materials,
                                   qv_scene::Textures& textures, const qv_world::Rig* rig) {
    using qv_modes::setup::Kind;
    const bool is_convoy = mode == Kind::Survival;
    if (!is_convoy && mode != Kind::AirStrike && mode != Kind::AirRevenge) return std::nullopt;

    const Loader loader = {device, archives, materials, textures, rig};
    Trucks trucks;
    trucks.models_.push_back(loader.load(is_convoy ? truck_body : helicopter));
    if (!trucks.models_[0]) return std::nullopt;
    if (is_convoy) {
        // The wheels must be at 1 and 2, as the loop below picks them by index. One that fails to
        // load stays in the list as null, which keeps the other in its position.
        trucks.models_.push_back(loader.load(front_wheel));
        trucks.models_.push_back(loader.load(rear_wheel));
    }
    for (std::size_t i = 0; i < (is_convoy ? truck_count : 1); ++i) {
        auto& parts = trucks.objects_.emplace_back();
        const auto add = [&](const std::unique_ptr<Scene>& model, const M4& place) {
            if (!model) return;
            // Each part needs a scene of its own, because `place` gives each a different
            // transform.
            parts.push_back({Scene::twin_of(*model), place});
            parts.back().scene.finish();
        };
        add(trucks.models_[0], {});
        if (!is_convoy) continue;
        for (std::size_t wheel = 0; wheel < std::size(wheel_centres); ++wheel) {
            const V3& centre = wheel_centres[wheel];
            // Wheels 0 and 1 take the front model, 2 and 3 the rear one. The sign of x tells the
            // side: -0.9835 gives false, 0.9988 gives true.
            add(trucks.models_[wheel < 2 ? 1 : 2], car_look::wheel_matrix(centre.x >= 0, centre, 0, 0));
        }
    }
    return trucks;
}

void Trucks::place(const qv_scene::Camera& camera, qv_scene::ViewSlot slot, std::span<const M4> poses,
                   std::vector<qv_scene::SceneView>& drawn) {
    // The shorter list decides: with 8 trucks and 3 poses, the first 3 trucks are drawn.
    for (std::size_t i = 0; i < std::min(objects_.size(), poses.size()); ++i) {
        for (Part& part : objects_[i]) {
            part.scene.set_camera_for(camera, part.place * poses[i], slot);
            // The list keeps pointers to the part's scene and to the camera, so both must stay
            // where they are until the list has been drawn.
            drawn.push_back({&part.scene, &camera});
        }
    }
}

std::size_t Trucks::part_count() const {
    std::size_t count = 0;
    for (const auto& parts : objects_) count += parts.size();
    return count;
}

}  // namespace qv_visual
