#pragma once

#include <memory>
#include <optional>
#include <string_view>

#include "qv-math/matrix.hpp"
#include "qv-scene/scene.hpp"
#include "qv-scene/screen_shader.hpp"
#include "qv-world/livery.hpp"
#include "qv-world/rig.hpp"

// What car paint mirrors: a picture of the place all around, in two disks side by side. The left one looks along the
// car, the right one back.
namespace qv_world {

class EnvMap {
public:
    // Draws the rig's three models of the place. Nothing when it has none of them.
    static std::optional<EnvMap> create(const qv_gpu::Device& device, const RaceArchives& archives,
                                        qv_scene::TextureLoader& textures, const qv_materials::Library& materials,
                                        const Rig& rig);

    // What a place is made of, each as envmap::load gives it. Nothing when there is none of them.
    struct Scenes {
        std::optional<qv_scene::Scene> place, sky, sun;
    };
    static std::optional<EnvMap> from_scenes(const qv_gpu::Device& device, Scenes scenes, const ReflectionRig& rig);

    // Draws the place as it is seen from the car, and submits the work itself.
    void render(const qv_gpu::Device& device, const qv_math::M4& car);

    qv_gpu::TextureView view() const;

private:
    EnvMap(const qv_gpu::Device& device, Scenes scenes, const ReflectionRig& rig);

    void draw_half(const qv_gpu::Device& device, const qv_math::M4& car, const qv_math::V3& centre, int half);
    void make_mips(const qv_gpu::Device& device) const;
    void write_pictures(const qv_gpu::Device& device, const std::string& path) const;

    ReflectionRig rig_;
    Scenes scenes_;
    qv_gpu::Texture colour_, depth_;
    qv_scene::ScreenShader halving_;
    qv_gpu::RenderPipeline halving_pipeline_;
    qv_gpu::Sampler sampler_;
};

namespace envmap {

// A single model as a scene of its own, for passes that show more than the main view; nothing when it cannot be drawn.
std::optional<qv_scene::Scene> load(const qv_gpu::Device& device, const RaceArchives& archives,
                                    qv_scene::TextureLoader& textures, const qv_materials::Library& materials,
                                    std::string_view path, std::shared_ptr<qv_scene::PipelineCache> built = nullptr);

// In the place of a picture of the level: sky, ground and sun in the rig's colours, 512 x 256.
Image build(const Rig& rig);
inline const qv_math::M4 plain_axes = qv_math::M4::from_axes({1, 0, 0}, {0, 0, 1}, {0, 1, 0}, {});

// Places a flat thing in the sky so that it faces the centre. The direction to it has the length 1.
qv_math::M4 sprite_matrix(const qv_math::V3& centre, const qv_math::V3& direction, float distance, float scale);
qv_math::M4 sun_matrix(const qv_math::V3& centre, float elevation, float rotation, float scale);  // as in ReflectionRig

}  // namespace envmap
}  // namespace qv_world
