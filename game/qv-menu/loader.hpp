#pragma once

#include <deque>
#include <expected>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv-level/archives.hpp"
#include "qv-materials/library.hpp"
#include "qv-menu/layer.hpp"
#include "qv-menu/textures.hpp"
#include "qv-scene/lighting.hpp"
#include "qv-world/envmap.hpp"
#include "qv-world/planar.hpp"
#include "qv-world/rig.hpp"
#include "qv-world/tuning.hpp"

// Makes scenes of the layers of the front-end map. What several layers show is loaded once.
namespace qv_menu {

class Loader {
public:
    // Both must outlive it. There is no light at first: layers then show the plain colours of their models.
    Loader(const qv_gpu::Device& device, const qv_assets::ark::ArkSource& resident);

    // Before the first layer. Nothing changes when the archive lacks the menus' light.
    void add_light();

    // Problems are told in the layer's statistics; what cannot be loaded is left out. The size is that of the picture.
    Layer3d load(const qv_frontend::map::Layer& layer, std::vector<Inst> instances, const CardFeed& feed,
                 std::uint32_t width, std::uint32_t height);

    // Loads a car that may be shown next, and what it mirrors. That takes as long as for showing it.
    void prepare(const Inst& car);

    struct Light {
        qv_scene::LightPass pass;
        qv_world::Rig rig;
    };
    const Light* light() const { return light_ ? &*light_ : nullptr; }

    // How pictures are finished: settings, and what the states change in them.
    struct PostParams {
        qv_world::tuning::Table base, database;
    };
    const PostParams* post_params() const { return post_params_ ? &*post_params_ : nullptr; }
    const qv_world::Planar::Tweaks& mirror_tweaks() const { return mirror_tweaks_; }

private:
    using ModelResult = std::expected<std::shared_ptr<const LoadedModel>, std::string>;

    std::optional<Item> item_of(Inst instance, const CardFeed& feed, Layer3d& layer);
    ModelResult model_of(const Inst& instance, Bank::Overrides overrides);
    ModelResult build(const Inst& instance, Bank::Overrides overrides);
    void light_scene(qv_scene::Scene& scene) const;
    void mirror_place(qv_scene::Scene& car, const qv_math::M4& world);
    void load_place();

    const qv_gpu::Device& device_;
    const qv_assets::ark::ArkSource& resident_;
    qv_level::RaceArchives archives_;  // the resident one in all places
    qv_materials::Library materials_;
    std::shared_ptr<qv_scene::PipelineCache> built_;
    Containers containers_;
    std::optional<Light> light_;
    std::optional<PostParams> post_params_;
    qv_world::Planar::Tweaks mirror_tweaks_;

    std::map<std::string, std::shared_ptr<const LoadedModel>> models_;  // by path and the textures replaced in them
    std::deque<std::string> cars_;           // the names of cars there, the last shown at the end
    std::optional<qv_world::EnvMap> place_;  // what cars mirror
};

namespace loader {

// The pass for water, from QV_FE_WATER; none: it is not drawn.
std::optional<qv_scene::Pass> water_pass();

// The look of a layer's picture, such as "Frontend 01", if it has one.
std::optional<std::string> post_state(const qv_world::tuning::Table& database, std::string_view layer);

// The light on a scene that is no car, for the materials that ask for it.
void lighting_constants(qv_scene::Scene& scene, const qv_world::Rig& rig);

}  // namespace loader
}  // namespace qv_menu
