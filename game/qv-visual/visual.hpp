#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "qv-gpu/gpu.hpp"
#include "qv-render/targets.hpp"
#include "qv-sandbox/archives.hpp"
#include "qv-sandbox/options.hpp"
#include "qv-sandbox/session.hpp"
#include "qv-scene/effects.hpp"
#include "qv-scene/lighting.hpp"
#include "qv-scene/particles.hpp"
#include "qv-scene/shadow.hpp"
#include "qv-scene/textures.hpp"
#include "qv-visual/cars.hpp"
#include "qv-visual/level_scene.hpp"
#include "qv-visual/load_stats.hpp"
#include "qv-visual/powerplay_models.hpp"
#include "qv-visual/profiler.hpp"
#include "qv-visual/trucks.hpp"
#include "qv-world/car_box.hpp"
#include "qv-world/envmap.hpp"
#include "qv-world/post.hpp"
#include "qv-world/resolve.hpp"
#include "qv-world/rig.hpp"
#include "qv-world/sun_flare.hpp"

namespace qv_visual {

// What the race is drawn into.
struct Output {
    qv_gpu::TextureFormat format = qv_gpu::TextureFormat::Bgra8Unorm;
    std::uint32_t width = 0, height = 0;
    qv_render::Caps caps;  // qv_render::Caps::probe(adapter)
};

// Motion blur and depth of field, which only developers switch on: QV_MB and QV_DOF.
struct LensSettings {
    std::optional<float> motion_blur;  // its strength
    std::optional<qv_scene::Dof> depth_of_field;

    static std::optional<LensSettings> from_env();
    // The texts of both switches, if they are set.
    static std::optional<LensSettings> parse(const std::optional<std::string>& motion_blur,
                                             const std::optional<std::string>& depth_of_field);
};

// Draws a race: the level, the cars, the sky, light and shadows, up to the finished picture.
//
//     auto session = Session::create(files.archives(), options);
//     Visual visual(device, output, files.archives(), options, session->frame(1).placement.cars.size());
//     each frame:  visual.render(surface_view, session->frame(alpha));
//
// The device and the archives must outlive it and stay where they are. All calls come from the thread that draws.
class Visual {
public:
    // Loading never fails as a whole: what the game's files lack is left out, and `stats` counts it. It tells
    // qv_visual::progress what it is about.
    Visual(const qv_gpu::Device& device, const Output& output, const qv_sandbox::Archives& archives,
           const qv_sandbox::Options& options, std::size_t car_count);

    // Draws one frame and submits its work. `view` is 0 for the normal picture; other numbers are those of
    // qv_world::Shown and let one look into the parts of the frame, where 5 means the level's plain colours.
    void render(const qv_gpu::TextureView& output, const qv_sandbox::FrameView& frame,
                std::span<const qv_scene::Sprite> particles = {}, std::uint32_t view = 0);

    // For an output of another size. A window without an area changes nothing.
    void resize(std::uint32_t width, std::uint32_t height);

    // Also draws the race's power plays from now on. Call `update` after each of their ticks.
    PowerplayModels& show_powerplays(const qv_sandbox::Archives& archives, const qv_sandbox::Options& options,
                                     const qv_sandbox::PowerplayLayer& layer,
                                     const std::optional<qv_powerplay::Rest>& rest);

    const LoadStats& stats() const { return stats_; }
    const std::optional<qv_world::Rig>& rig() const { return rig_; }

private:
    struct Frame;  // what the steps of one frame hand on

    // The parts of loading, in their order.
    void load_sky();
    void load_lighting();
    void load_post();
    void load_flare();

    // The parts of a frame, in their order.
    std::optional<qv_scene::ShadowInput> draw_shadows(const Frame& frame);
    void mirror_place(const Frame& frame);
    std::vector<qv_scene::SceneView> place(const Frame& frame, const qv_scene::Camera& camera, qv_scene::ViewSlot slot);
    void place_sky(const qv_scene::Camera& camera, std::vector<qv_scene::SceneView>& drawn);
    void step_post(const qv_sandbox::CarPlacement& placement);
    void draw_models(Frame& frame, std::span<const qv_scene::SceneView> drawn);
    void light(Frame& frame, std::span<const qv_scene::SceneView> drawn,
               const std::optional<qv_scene::ShadowInput>& shadows, std::span<const qv_scene::Sprite> particles);
    void blur(Frame& frame);
    void finish(Frame& frame, const qv_gpu::TextureView& output, std::uint32_t view);
    void lap(std::string_view phase);
    void lap(Frame& frame, std::string_view phase);

    const qv_gpu::Device* device_;
    qv_gpu::TextureFormat format_;
    qv_render::Caps caps_;
    qv_level::RaceArchives archives_;
    LoadStats stats_;

    qv_scene::Textures textures_;
    qv_materials::Library level_materials_, resident_materials_;
    std::optional<qv_world::Rig> rig_;
    std::optional<LevelScene> level_;
    std::optional<qv_world::EnvMap> env_map_;
    std::optional<Cars> cars_;
    std::optional<qv_scene::Scene> sky_;
    std::optional<Trucks> trucks_;
    std::optional<PowerplayModels> powerplays_;

    qv_scene::Targets targets_;
    std::optional<qv_scene::LightPass> light_;  // none: the colours of the level are shown as they are
    std::optional<qv_scene::ShadowTargets> shadows_;
    std::optional<qv_world::SunFlare> flare_;
    std::optional<qv_world::Post> post_;
    qv_world::Luminance luminance_;
    qv_world::Resolve resolve_;
    qv_world::CarBox car_box_;
    qv_scene::ParticlePass particles_;

    std::optional<LensSettings> lens_;
    std::optional<qv_scene::Effects> effects_;         // with `lens_`
    std::optional<qv_scene::Camera> previous_camera_;  // with `lens_`
    std::optional<double> post_time_;                  // s, race time of the last frame with post-processing
    std::optional<Profiler> profiler_;
};

}  // namespace qv_visual
