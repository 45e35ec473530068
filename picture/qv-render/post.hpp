#pragma once

#include <array>
#include <cstdint>
#include <expected>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>

#include "qv-gpu/gpu.hpp"
#include "qv-render/targets.hpp"

// Post-processing: measures the scene's brightness, lets the eye adapt to it, adds bloom, brings the scene into the
// range of a screen and grades its colours.
namespace qv_render {

using Pair = std::array<float, 2>;
using Rgb = std::array<float, 3>;

// What a pass is told: up to sixteen vectors.
struct Uniforms {
    std::array<std::array<float, 4>, 16> c{};

    std::span<const std::byte> bytes() const { return std::as_bytes(std::span(c)); }
};

struct Exposure {
    float key = 1;
    float blend = 0;  // how much of the adapted exposure counts
};

struct LogLum {
    std::array<Pair, 4> offsets{};   // of the samples that are averaged, in texture coordinates
    Pair origin{0, 0}, scale{1, 1};  // the part of the scene that is measured
    float minimum = 0, maximum = 1;

    Uniforms pack() const;
};

struct ExpLum {
    float rate = 0;  // of the way to the measured luminance, per frame
    float pull = 1;  // how far the measured luminance may lead away from 0.5
    float scale = 1, offset = 0;

    Uniforms pack() const;
};

struct Bright {
    Exposure exposure;
    float threshold = 1;
    Rgb tint{1, 1, 1};

    Uniforms pack() const;
};

struct Tone {
    bool filmic = false;
    float white = 1;  // the power of the filmic curve
    float filmic_denominator = 1, filmic_scale = 1;
    std::optional<float> bloom_power;  // none: no bloom
    Exposure exposure;
    bool gamma = true;  // encodes for a screen

    Uniforms pack() const;
};

struct Grade {
    float cube_amount = 0;
    float cube_blend = 0;  // between the two colour cubes
    Rgb tint{};
    float tint_amount = 0;
    float gradient_extent = 0, gradient_power = 1;  // over which the tint fades from the top; 0: no tint
    Rgb vignette_colour{};
    Pair vignette_scale{1, 1};
    float vignette_inner = 1, vignette_outer = 2;

    Uniforms pack() const;
    Uniforms pack_blend() const;
};

// The parameters of one frame.
struct PostParams {
    LogLum log_luminance;
    std::uint32_t luminance_blurs = 0;
    ExpLum adaptation;
    Bright bright;
    std::uint32_t bloom_blurs = 0;
    float bloom_sigma = 0;
    Tone tone;
    std::optional<Grade> grade;
};

// The switches that a pass is compiled with.
struct PassVariant {
    bool filmic = false, bloom = false, gamma = false, unpack = false;
    auto operator<=>(const PassVariant&) const = default;
};

// One full-screen pass: a fragment entry of post.wgsl, and its switches.
struct PostPass {
    const char* entry;
    PassVariant variant = {};

    static PostPass copy(bool unpack = false) { return {"fs_copy", {.unpack = unpack}}; }  // out of the range 0 to 1
    static PostPass tone_map(const Tone& tone) {
        return {"fs_tonemap", {.filmic = tone.filmic, .bloom = tone.bloom_power.has_value(), .gamma = tone.gamma}};
    }
    static const PostPass gaussian, log_luminance, luminance_box, adaptation, bright, cube_blend, grade;
};
inline constexpr PostPass PostPass::gaussian{"fs_gauss"}, PostPass::log_luminance{"fs_log_lum"},
    PostPass::luminance_box{"fs_lum_box"}, PostPass::adaptation{"fs_exp_lum"}, PostPass::bright{"fs_bright"},
    PostPass::cube_blend{"fs_cube_blend"}, PostPass::grade{"fs_grade"};

// The textures of a pass. What is missing is a black texel.
struct PassInputs {
    const qv_gpu::TextureView* tex_a = nullptr;
    const qv_gpu::TextureView* tex_b = nullptr;
    const qv_gpu::TextureView* lum_a = nullptr;
    const qv_gpu::TextureView* lum_b = nullptr;
};

class PostChain {
public:
    static std::expected<PostChain, std::string> create(const qv_gpu::Device& device);

    // Two colour cubes for the grading, or none.
    void set_cubes(std::optional<std::pair<qv_gpu::TextureView, qv_gpu::TextureView>> cubes) {
        cubes_ = std::move(cubes);
    }

    // Measures the scene and adapts to it, `count` times, without making a picture.
    void adapt(const qv_gpu::Device& device, qv_gpu::CommandEncoder& encoder, const RenderTargets& targets,
               const PostParams& params, std::uint32_t count);

    // Turns the target "Scene" into the picture on `output`. An sRGB output is refused: it would be encoded twice.
    std::expected<void, std::string> frame(const qv_gpu::Device& device, qv_gpu::CommandEncoder& encoder,
                                           const RenderTargets& targets, const PostParams& params,
                                           const qv_gpu::TextureView& output, qv_gpu::TextureFormat format);

    // Records one pass by itself.
    void draw(const qv_gpu::Device& device, qv_gpu::CommandEncoder& encoder, const PostPass& pass,
              const Uniforms& uniforms, const PassInputs& inputs, const qv_gpu::TextureView& output,
              qv_gpu::TextureFormat format);

private:
    struct Output {
        const qv_gpu::TextureView* view = nullptr;
        qv_gpu::TextureFormat format = qv_gpu::TextureFormat::None;
    };
    // One run through the graph.
    struct Run {
        const qv_gpu::Device& device;
        qv_gpu::CommandEncoder& encoder;
        const RenderTargets& targets;
        const PostParams& params;

        Output to(TargetId id) const { return {&targets.view(id), targets.format(id)}; }
    };

    PostChain() = default;

    void run_stages(const Run& run, const Output* picture);  // up to the adapted exposure when there is no picture
    void blur_luminance(const Run& run);
    void blur_bloom(const Run& run);
    void grade(const Run& run, const Grade& grade, Output picture);
    void draw(const Run& run, const PostPass& pass, const Uniforms& uniforms, const PassInputs& inputs, Output output) {
        draw(run.device, run.encoder, pass, uniforms, inputs, *output.view, output.format);
    }
    const qv_gpu::RenderPipeline& pipeline(const qv_gpu::Device& device, const PostPass& pass,
                                           qv_gpu::TextureFormat format);

    qv_gpu::ShaderModule shader_;
    qv_gpu::BindGroupLayout group_layout_;
    qv_gpu::PipelineLayout layout_;
    qv_gpu::Sampler sampler_;
    qv_gpu::Texture no_colour_, no_luminance_;
    std::optional<std::pair<qv_gpu::TextureView, qv_gpu::TextureView>> cubes_;
    std::map<std::tuple<std::string_view, qv_gpu::TextureFormat, PassVariant>, qv_gpu::RenderPipeline> pipelines_;
};

namespace post {

// Thirteen taps along a direction: offset and weight. Sigma 0 weighs them alike.
Uniforms gaussian(Pair texel, Pair direction, float sigma);
Uniforms lum_box(Pair direction);

// What three of the passes compute, for one pixel on the processor.
namespace reference {
float log_luminance(const Rgb& colour, float minimum, float maximum);
Rgb bright(const Bright& settings, const Rgb& colour, float adaptation);
Rgb tonemap(const Tone& settings, const Rgb& colour, float adaptation, const Rgb& bloom);
}  // namespace reference

}  // namespace post

}  // namespace qv_render
