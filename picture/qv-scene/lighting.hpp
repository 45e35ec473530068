#pragma once

#include <array>
#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "qv-gpu/gpu.hpp"
#include "qv-scene/camera.hpp"
#include "qv-scene/pipeline.hpp"
#include "qv-scene/screen_shader.hpp"
#include "qv-scene/shadow.hpp"
#include "qv-scene/targets.hpp"

// Lights what the G-buffer holds, with the game's own shader.
namespace qv_scene {

// The values of a light rig as that shader takes them.
struct LightRig {
    std::array<float, 3> travel = {0, -1, 0};          // the direction in which the sunlight travels
    std::array<float, 3> travel_spec = {0, -1, 0};     // the same for highlights
    std::array<float, 3> specular = {};                // colour of the highlights
    std::array<std::array<float, 3>, 6> diffuse = {};  // colours from turned away from the sun to facing it
    float unlit_scale = 1;                             // brightness of what no light falls on, such as the sky
    float emissive_scale = 1;                          // for materials that glow; not used by the lighting pass
    float packing = 1;
    std::array<qv_math::V4, 4> scatter = {};  // haze
};
std::string debug(const LightRig& rig);

// The shadows of a frame.
struct ShadowInput {
    const qv_gpu::TextureView& map;         // ShadowTargets::map
    std::vector<ShaderConstant> constants;  // shadow::constants
};

class LightPass {
public:
    // From the shaders of the game's "global light". They lay a square from (0, 0) to (1, 1) over the picture. A pixel
    // shader that writes depth has to write the one that it reads: the forward passes go on with it.
    static std::expected<LightPass, BuildError> create(const qv_gpu::Device& device,
                                                       std::shared_ptr<const Compiled> vertex,
                                                       std::shared_ptr<const Compiled> pixel);

    // Light by how much a surface faces the sun, from the rig's diffuse colours. Again whenever the rig changes.
    void set_ramp(const qv_gpu::Device& device, const LightRig& rig);
    // For other shaders that light themselves.
    qv_gpu::TextureView ramp_view() const { return ramp_.create_view({.label = "NDotLTex"}); }

    // After the G-buffer and the shadow cascades, before the forward passes: copies the depth into `depth_linear`, then
    // fills `color`.
    void encode(const qv_gpu::Device& device, qv_gpu::CommandEncoder& encoder, const Targets& targets,
                const Camera& camera, const LightRig& rig, const std::optional<ShadowInput>& shadows) const;

private:
    LightPass(const qv_gpu::Device& device, std::shared_ptr<const Compiled> vertex,
              std::shared_ptr<const Compiled> pixel);

    void copy_depth(const qv_gpu::Device& device, qv_gpu::CommandEncoder& encoder, const Targets& targets) const;
    std::vector<qv_gpu::Binding> textures(const Targets& targets, const qv_gpu::TextureView* shadow_map) const;

    std::shared_ptr<const Compiled> vertex_, pixel_;
    std::unique_ptr<PipelineLayouts> layouts_;
    const TextureLayout* texture_layout_;
    qv_gpu::RenderPipeline pipeline_;

    ScreenShader depth_copy_;
    qv_gpu::RenderPipeline depth_copy_pipeline_;

    qv_gpu::Buffer quad_, absent_;  // corners; and 0, 0, 0, 1 for whatever else the vertex shader reads
    qv_gpu::Buffer vertex_bank_, pixel_bank_;
    qv_gpu::BindGroup vertex_constants_, pixel_constants_;
    qv_gpu::Texture ramp_, noise_;
    qv_gpu::Sampler clamp_nearest_, clamp_linear_, repeat_nearest_;
};

namespace lighting {

// A buffer for a shader's float constants.
qv_gpu::Buffer bank(const qv_gpu::Device& device, std::uint32_t registers);

}  // namespace lighting
}  // namespace qv_scene
