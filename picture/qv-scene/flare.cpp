/*
 * Makes a lens flare from the small picture of the sun in source_ and adds it to the output.
 * encode() masks and blurs that picture in place, spreads it into copies in two ghost passes,
 * through pass_1_ into pass_2_, and blends the result over the scene. Since source_ is changed on
 * the way, the sun has to be drawn into it anew before each call. The work is only recorded;
 * submitting the encoder is left to the caller.
 */
#include "qv-scene/flare.hpp"

#include <algorithm>

#include "qv-render/curves.hpp"
#include "qv-scene/flare.wgsl.hpp"

namespace qv_scene {
namespace {

using qv_gpu::TextureFormat;
using qv_math::V4;

// These structures stand in flare.wgsl too, with the same layout.
struct MaskUniforms {
    std::array<float, 2> scale_offset;
    float unused[2] = {};
};
struct BlurUniforms {
    // One weight in each vector, in x: array elements in a WGSL uniform buffer lie at multiples of
    // 16 bytes.
    std::array<V4, 7> weights = {};
    float step[2] = {};
    float unused[2] = {};
};
struct GhostUniforms {
    std::array<V4, ghost_count> taps = {};
    std::array<V4, ghost_count> colours = {};
    std::array<float, 2> sun = {};
    float turn[2] = {};
    std::array<float, 2> mask = {};
    std::uint32_t is_masked = 0;
    float unused = 0;
};
struct FinalUniforms {
    float exposure;
    float unused[3] = {};
};
// Two arrays of 7 × 16 bytes make 224, and the remaining eight floats' worth of fields 32.
static_assert(sizeof(GhostUniforms) == 256);

// Only the first pass (0) is masked, and the two passes turn their copies in opposite directions:
// an angle of 0.1 becomes -0.1 for the first and 0.1 for the second.
GhostUniforms ghost_uniforms(const FlareParams& params, std::size_t pass, std::array<float, 2> sun) {
    const flare::Ghosts ghosts = flare::ghosts(params.ghosts[pass], params.aberration[pass]);
    GhostUniforms uniforms = {.sun = sun};
    for (std::size_t k = 0; k < ghost_count; ++k) {
        uniforms.taps[k] = {ghosts.scales[k][0], ghosts.scales[k][1], 0, 0};
        uniforms.colours[k] = {ghosts.colours[k][0], ghosts.colours[k][1], ghosts.colours[k][2], 0};
    }
    const float angle = pass == 0 ? -params.angle : params.angle;
    uniforms.turn[0] = qv_math::cosine(angle);
    uniforms.turn[1] = qv_math::sine(angle);
    if (pass == 0) {
        uniforms.mask = params.ghost_mask;
        uniforms.is_masked = 1;
    }
    return uniforms;
}

}  // namespace

std::array<float, 7> flare::blur_weights(float sigma) {
    std::array<float, 7> weights;
    // Has to yield exactly seven weights: the array is not initialised, and more would run past
    // its end.
    std::ranges::copy(qv_render::curves::gaussian_weights(sigma, 0, 6), weights.begin());
    float sum = weights[0];
    // The side weights count twice, as each serves a tap on either side. Were all seven equal to
    // 1, the sum would be 13 and each would become 1/13.
    for (std::size_t k = 1; k < weights.size(); ++k) sum += 2 * weights[k];
    for (float& weight : weights) weight /= sum;
    return weights;
}

flare::Ghosts flare::ghosts(const GhostBlock& block, std::array<float, 2> aberration) {
    // Without a spread all copies lie on each other; three of them are then enough.
    static constexpr std::array<float, ghost_count> spread = {0.25f, 0.5f, 0.5f, 0.5f, 0.5f, 0.5f, 0.25f};
    static constexpr std::array<float, ghost_count> together = {0, 1, 0, 1, 0, 1, 0};
    // Both sets add up to 3, so with equal tints the brightness does not depend on the choice.
    // Only the spread in x decides it.
    const auto& weights = aberration[0] != 0 ? spread : together;
    Ghosts ghosts;
    for (std::size_t k = 0; k < ghost_count; ++k) {
        for (std::size_t axis = 0; axis < 2; ++axis) {
            // A separation of -2 with an aberration of 0.01 gives a scale of 0.98; without
            // aberration every scale is 1.
            ghosts.scales[k][axis] = 1 + block.separations[k] * aberration[axis];
        }
        for (std::size_t channel = 0; channel < 3; ++channel) {
            ghosts.colours[k][channel] = block.tints[k][channel] * weights[k];
        }
    }
    return ghosts;
}

LensFlare::LensFlare(const qv_gpu::Device& device, std::uint32_t target_width, std::uint32_t target_height,
                     std::uint32_t shift)
    : shader_(device, "flare", wgsl::flare,
              {{0, qv_gpu::ShaderStages::Fragment, qv_gpu::UniformSlot{}},
               {1, qv_gpu::ShaderStages::Fragment, qv_gpu::TextureSlot{}},
               {2, qv_gpu::ShaderStages::Fragment, qv_gpu::SamplerSlot{}}}),
      sampler_(device.create_sampler({.label = "flare"})) {
    using enum qv_gpu::BlendFactor;
    // The result is target × source: nothing of the source is added, it only dims what is there.
    const qv_gpu::BlendEquation multiply = {.source = Zero, .target = Source};
    const qv_gpu::BlendEquation add = {.source = One, .target = One};
    mask_ = shader_.pipeline(device, "fs_mask", TextureFormat::Rgba8Unorm, qv_gpu::Blend{multiply, multiply});
    blur_ = shader_.pipeline(device, "fs_blur", TextureFormat::Rgba8Unorm);
    ghost_ = shader_.pipeline(device, "fs_ghost", TextureFormat::Rgba8Unorm);
    final_ = shader_.pipeline(device, "fs_final", TextureFormat::Rgba16Float, qv_gpu::Blend{add, add});

    // `%` binds before `>>`, which keeps the shift below 32, where it would otherwise be
    // undefined. A width of 1280 with a shift of 2 gives 320, and no side falls below one texel.
    const auto create = [&](std::string_view label, TextureFormat format, qv_gpu::TextureUsage usage) {
        return device.create_texture({.label = label,
                                      .format = format,
                                      .usage = usage,
                                      .width = std::max(target_width >> shift % 32, 1u),
                                      .height = std::max(target_height >> shift % 32, 1u)});
    };
    using enum qv_gpu::TextureUsage;
    source_ = create("flare source", TextureFormat::Rgba8Unorm, CopySource | Sampled | RenderTarget);
    pass_1_ = create("flare pass 1", TextureFormat::Rgba8Unorm, CopySource | Sampled | RenderTarget);
    pass_2_ = create("flare pass 2", TextureFormat::Rgba8Unorm, CopySource | Sampled | RenderTarget);
    blurred_ = create("flare blur", TextureFormat::Rgba8Unorm, CopySource | Sampled | RenderTarget);
    // For the owner's drawing of the sun alone; encode() does not use it.
    source_depth_ = create("flare source depth", TextureFormat::Depth24PlusStencil8, RenderTarget);
}

struct LensFlare::Pass {
    const qv_gpu::Device& device;
    qv_gpu::CommandEncoder& encoder;
};

void LensFlare::encode(const qv_gpu::Device& device, qv_gpu::CommandEncoder& encoder, const FlareParams& params,
                       std::array<float, 2> sun, const qv_gpu::TextureView& output) const {
    const Pass pass = {device, encoder};
    // Multiplies the mask onto the sun, so the target must not be cleared. blurred_ merely fills
    // the texture slot, which source_ cannot do while it is drawn into.
    draw(pass, mask_, MaskUniforms{params.mask}, blurred_, source_.view(), false);

    BlurUniforms across, down;
    const auto weights = flare::blur_weights(params.blur_sigma);
    for (std::size_t k = 0; k < weights.size(); ++k) across.weights[k] = down.weights[k] = {weights[k], 0, 0, 0};
    // One texel for each tap. blurred_ has the same size as source_, so the steps suit both.
    across.step[0] = 1 / static_cast<float>(source_.width());
    down.step[1] = 1 / static_cast<float>(source_.height());
    // Each round ends in source_, where the first ghost pass reads; with no rounds it finds the
    // masked sun unblurred.
    for (std::uint32_t i = 0; i < params.blur_passes; ++i) {
        draw(pass, blur_, across, source_, blurred_.view(), true);
        draw(pass, blur_, down, blurred_, source_.view(), true);
    }

    // From -1 to 1 with y up, to 0 to 1 with y down: a sun at (0.5, 0.5) with a scale of 1 comes
    // to (0.75, 0.25). Smaller scales draw it towards the middle.
    const std::array<float, 2> place = {0.5f + 0.5f * params.sun_scale * sun[0],
                                        0.5f - 0.5f * params.sun_scale * sun[1]};
    draw(pass, ghost_, ghost_uniforms(params, 0, place), source_, pass_1_.view(), true);
    // Works on the copies of the first pass, so seven of seven can make up to 49.
    draw(pass, ghost_, ghost_uniforms(params, 1, place), pass_1_, pass_2_.view(), true);
    draw(pass, final_, FinalUniforms{params.exposure}, pass_2_, output, false);
}

// Without `clear` the target keeps its contents, which the two blending pipelines, mask_ and
// final_, need. Each draw gets a uniform buffer of its own, because the recorded draws run later
// and would otherwise all see the last values. `from` and `to` must be different textures.
template <class Uniforms>
void LensFlare::draw(const Pass& pass, const qv_gpu::RenderPipeline& pipeline, const Uniforms& uniforms,
                     const qv_gpu::Texture& from, const qv_gpu::TextureView& to, bool clear) const {
    const qv_gpu::Buffer buffer = pass.device.create_buffer(
        {.label = "flare", .usage = qv_gpu::BufferUsage::Uniform, .contents = qv_gpu::bytes_of(uniforms)});
    shader_.draw(pass.device, pass.encoder, "flare", pipeline, {{0, &buffer}, {1, &from.view()}, {2, &sampler_}}, to,
                 clear ? std::optional(qv_gpu::Color{0, 0, 0, 1}) : std::nullopt);
}

}  // namespace qv_scene
