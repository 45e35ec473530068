#pragma once

#include <cstdint>
#include <span>

#include "qv-math/matrix.hpp"
#include "qv-scene/scene.hpp"
#include "qv-scene/screen_shader.hpp"
#include "qv-world/tuning.hpp"

// A polished floor that mirrors what stands on it, for rooms. Races have none.
namespace qv_world {

// A point p lies on it when dot(normal, p) + offset is 0.
struct MirrorPlane {
    qv_math::V3 normal = {0, 1, 0};  // unit
    float offset = 0;

    // Through the origin of a model, across its y axis.
    static MirrorPlane of(const qv_math::M4& model_transform);
};

class Planar {
public:
    struct Tweaks {
        float blur_amount = 2.5f;  // sigma, in texels
        float fresnel_power = -0.4f;
        float fresnel_fade = 0.15f;
        float object_distance = 0.07f;

        static Tweaks from_params(const tuning::Table& params);
    };

    // The reflection has a quarter of the output's size each way. Another size needs another Planar.
    Planar(const qv_gpu::Device& device, std::uint32_t output_width, std::uint32_t output_height,
           const MirrorPlane& plane, const Tweaks& tweaks);

    // Draws the reflected passes of the scenes as the mirror shows them, and submits the work itself. It sets the
    // scenes' cameras.
    struct Placed {
        qv_scene::Scene* scene;
        qv_math::M4 model_transform;
    };
    void render(const qv_gpu::Device& device, std::span<const Placed> scenes, const qv_scene::Camera& camera) const;

    qv_gpu::TextureView view() const { return reflection_.create_view({.label = "planar_reflection"}); }

private:
    MirrorPlane plane_;
    qv_gpu::Texture reflection_, blurred_, depth_;
    qv_scene::ScreenShader shader_;
    qv_gpu::RenderPipeline blur_;
    qv_gpu::Sampler sampler_;
    qv_gpu::Buffer across_, down_;
};

namespace planar {

qv_scene::Camera mirrored(const qv_scene::Camera& camera, const MirrorPlane& plane);

// What the floor's material needs to know, for a scene that is seen from this camera.
void set_constants(qv_scene::Scene& scene, const qv_scene::Camera& camera, const MirrorPlane& plane,
                   const Planar::Tweaks& tweaks);

}  // namespace planar
}  // namespace qv_world
