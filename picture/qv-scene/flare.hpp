#pragma once

#include <array>
#include <cstdint>

#include "qv-gpu/gpu.hpp"
#include "qv-math/matrix.hpp"
#include "qv-scene/screen_shader.hpp"

// The sun's lens flare.
namespace qv_scene {

inline constexpr std::size_t ghost_count = 7;

// The copies of the sun that one pass makes.
struct GhostBlock {
    std::array<std::array<float, 3>, ghost_count> tints = {};
    std::array<float, ghost_count> separations = {};
};

struct FlareParams {
    std::array<GhostBlock, 2> ghosts;                     // of the first and the second pass
    std::array<float, 2> mask = {};                       // of the sun's picture: scale and offset
    std::array<float, 2> ghost_mask = {};                 // of the first pass
    std::array<std::array<float, 2>, 2> aberration = {};  // how far each pass spreads its copies in x and y
    float angle = 0;                                      // radians by which the passes turn them
    float sun_scale = 1;                                  // of the sun's place on the screen
    float exposure = 1;
    float blur_sigma = 0;  // texels
    std::uint32_t blur_passes = 0;
};

// For targets of one size. Each frame its owner draws the sun, as far as it is visible, into `source`.
class LensFlare {
public:
    // Works in the targets' size divided by 2^shift.
    LensFlare(const qv_gpu::Device& device, std::uint32_t target_width, std::uint32_t target_height,
              std::uint32_t shift);

    const qv_gpu::Texture& source() const { return source_; }              // RGBA8
    const qv_gpu::Texture& source_depth() const { return source_depth_; }  // Depth24PlusStencil8

    // Adds the flare to `output`, an RGBA16Float picture. `sun` is the sun's place, each way from -1 to 1 with y up.
    void encode(const qv_gpu::Device& device, qv_gpu::CommandEncoder& encoder, const FlareParams& params,
                std::array<float, 2> sun, const qv_gpu::TextureView& output) const;

private:
    struct Pass;

    template <class Uniforms>
    void draw(const Pass& pass, const qv_gpu::RenderPipeline& pipeline, const Uniforms& uniforms,
              const qv_gpu::Texture& from, const qv_gpu::TextureView& to, bool clear) const;

    ScreenShader shader_;
    qv_gpu::RenderPipeline mask_, blur_, ghost_, final_;
    qv_gpu::Sampler sampler_;
    qv_gpu::Texture source_, pass_1_, pass_2_, blurred_, source_depth_;
};

namespace flare {

// Of the middle tap and the six on each side of it; all thirteen add up to 1.
std::array<float, 7> blur_weights(float sigma);

struct Ghosts {
    std::array<std::array<float, 2>, ghost_count> scales;
    std::array<std::array<float, 3>, ghost_count> colours;
};
Ghosts ghosts(const GhostBlock& block, std::array<float, 2> aberration);

}  // namespace flare
}  // namespace qv_scene
