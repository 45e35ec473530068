#pragma once

#include <cstdint>
#include <optional>

#include "qv-scene/flare.hpp"
#include "qv-scene/scene.hpp"
#include "qv-scene/screen_shader.hpp"
#include "qv-scene/targets.hpp"
#include "qv-world/tuning.hpp"

// The sun of a race as the lens sees it: where it stands, and the flare that it makes.
namespace qv_world {

struct SunFlareParams {
    qv_scene::FlareParams flare;
    std::uint32_t downsamples = 2;  // the flare is drawn this many times half as large as the picture
    float scale = 1;                // of the sun's model
    float distance = 1;             // m
    float elevation = 0;            // quarter turns
    float rotation = 0;             // quarter turns

    // Nothing without a sun.
    static std::optional<SunFlareParams> read(const tuning::Table& post_process);

    // The sun's direction, and how its model is placed so that a camera that sees only so far still shows it.
    qv_math::V3 direction() const;  // QV_FLARE_DIR wins
    struct Placement {
        float distance, scale;
    };
    Placement within(float far_distance) const;
};

class SunFlare {
public:
    // `sun` is a scene with the sun's model. The size is that of the targets.
    SunFlare(const qv_gpu::Device& device, qv_scene::Scene sun, const SunFlareParams& params, float far_distance,
             std::uint32_t width, std::uint32_t height);

    // After the lighting pass has copied the depth. Adds to the lit scene, and submits the work itself.
    void render(const qv_gpu::Device& device, const qv_scene::Camera& camera, const qv_scene::Targets& targets);

    void resize(const qv_gpu::Device& device, std::uint32_t width, std::uint32_t height);

private:
    qv_scene::Scene sun_;
    SunFlareParams params_;
    float far_distance_;  // m
    qv_scene::LensFlare lens_;
    qv_scene::ScreenShader hiding_;
    qv_gpu::RenderPipeline hiding_pipeline_;
};

namespace sun_flare {

// Where a point of the world lies in the picture, each way from -1 to 1 with y up.
std::array<float, 2> sun_ndc(const qv_scene::Camera& camera, const qv_math::V3& point);

}  // namespace sun_flare
}  // namespace qv_world
