#pragma once

#include <cstdint>

#include "qv-gpu/gpu.hpp"
#include "qv-scene/screen_shader.hpp"
#include "qv-scene/targets.hpp"

// From the lit scene to the screen, for frames without post-processing.
namespace qv_world {

// Measures how bright the lit scene is. The result never leaves the GPU.
class Luminance {
public:
    explicit Luminance(const qv_gpu::Device& device);

    void encode(const qv_gpu::Device& device, qv_gpu::CommandEncoder& encoder, const qv_scene::Targets& targets) const;

    const qv_gpu::TextureView& average() const { return average_.view(); }  // one texel, of the last scene

private:
    qv_scene::ScreenShader shader_;
    qv_gpu::RenderPipeline cells_pipeline_, average_pipeline_;
    qv_gpu::Texture cells_, average_;
};

// What a frame shows. All but two of them are for those who look for faults; other numbers show the colours, too.
enum class Shown : std::uint32_t {
    Colours = 0,  // the three targets of the G-buffer
    Normals = 1,
    Shine = 2,
    ColourAlpha = 3,
    Exposed = 4,  // the lit scene, as bright as `key` whatever its light is
    ColoursAndLight = 5,
    Lit = 6,  // the lit scene times `key`
};

class Resolve {
public:
    static constexpr float usual_key = 0.19f;

    Resolve(const qv_gpu::Device& device, qv_gpu::TextureFormat output);

    // Fills the output, which has the size of the targets. Shown::Exposed takes the luminance last measured.
    void draw(const qv_gpu::Device& device, qv_gpu::CommandEncoder& encoder, const qv_scene::Targets& targets,
              const Luminance& luminance, const qv_gpu::TextureView& output, Shown shown, float key = usual_key) const;

private:
    qv_scene::ScreenShader shader_;
    qv_gpu::RenderPipeline pipeline_;
};

}  // namespace qv_world
