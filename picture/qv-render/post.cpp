/*
 * Runs the post-processing stages over the render targets, from the scene to the picture on
 * screen. `run_stages` walks the table of stages and turns each into draws or a copy; a draw packs
 * its parameters into uniforms, fills unused inputs with dummies and fetches a pipeline that is
 * made at first use. The average luminance is carried from one run to the next in a target, so the
 * order of runs matters. `adapt` runs just the luminance part, `frame` the whole chain.
 */
#include "qv-render/post.hpp"

#include <numeric>
#include <span>

#include "qv-base/fatal.hpp"
#include "qv-render/curves.hpp"
#include "qv-render/full_screen.hpp"
#include "qv-render/graph.hpp"
#include "qv-render/post.wgsl.hpp"

namespace qv_render {
namespace {

using qv_gpu::TextureFormat;

constexpr Pair along_x{1, 0}, along_y{0, 1};

// The colour cubes are 32 x 32 x 32, kept as 32 slices side by side.
constexpr float cube_side = 32;
// 32 slices of 32 texels each.
constexpr float cube_width = 1024;

}  // namespace

// The `pack` methods lay values out in rows of four floats, in the order in which the shader reads
// them. Places left out of a row are 0.
Uniforms LogLum::pack() const {
    return {{{{offsets[0][0], offsets[0][1], offsets[1][0], offsets[1][1]},
              {offsets[2][0], offsets[2][1], offsets[3][0], offsets[3][1]},
              {minimum, maximum},
              {origin[0], origin[1], scale[0], scale[1]}}}};
}

Uniforms ExpLum::pack() const {
    return {{{{rate, pull}, {scale, offset}}}};
}

Uniforms Bright::pack() const {
    return {{{{exposure.key, exposure.blend, threshold}, {tint[0], tint[1], tint[2]}}}};
}

// Without the filmic curve its two numbers are sent as 0, and without a bloom power 1 is sent.
// Which curve runs is not read from these but chosen by the variant in `PostPass::tone_map`.
Uniforms Tone::pack() const {
    return {{{{exposure.key, exposure.blend, white, filmic ? filmic_denominator : 0},
              {filmic ? filmic_scale : 0},
              {bloom_power.value_or(1)}}}};
}

Uniforms Grade::pack() const {
    // For a side of 32 these are 1 / 32 = 0.03125 and half a texel of the strip, 0.5 / 1024. The
    // 31 / 32 in the next row squeezes a colour from 0 to 1 into the span between the first and
    // last texel centres.
    return {{{{cube_amount, cube_side, 1 / cube_side, 0.5f / cube_width},
              {(cube_side - 1) / cube_side},
              {tint[0], tint[1], tint[2], tint_amount},
              {gradient_extent, gradient_power},
              {vignette_colour[0], vignette_colour[1], vignette_colour[2]},
              {vignette_scale[0], vignette_scale[1], vignette_inner, vignette_outer},
              {0, 0, 1, 1}}}};
}

// Blending the cubes is a draw of its own, before grading, and so has its own uniforms.
Uniforms Grade::pack_blend() const {
    return {{{{cube_blend}}}};
}

Uniforms post::lum_box(Pair direction) {
    return {{{{direction[0], direction[1]}}}};
}

// Makes 13 samples along one direction, from 6 texels before the pixel to 6 after it. With a texel
// of 1 / 240 along x the first offset is -6 / 240 = -0.025. Sigma 0 gives 13 equal weights, a
// plain average rather than no blur.
Uniforms post::gaussian(Pair texel, Pair direction, float sigma) {
    constexpr int reach = 6;
    const auto weights = curves::gaussian_weights(sigma, -reach, reach);
    const float sum = std::accumulate(weights.begin(), weights.end(), 0.0f);
    Uniforms uniforms;
    for (std::size_t i = 0; i < weights.size(); ++i) {
        const auto distance = static_cast<float>(static_cast<int>(i) - reach);
        // Dividing by the sum makes the weights add up to 1, so that blurring neither brightens
        // nor darkens.
        uniforms.c[i] = {distance * direction[0] * texel[0], distance * direction[1] * texel[1], weights[i] / sum};
    }
    return uniforms;
}

std::expected<PostChain, std::string> PostChain::create(const qv_gpu::Device& device) {
    using namespace qv_gpu;
    PostChain chain;
    auto shader = device.create_shader_module("post.wgsl", on_full_screen(wgsl::post));
    if (!shader) return std::unexpected(shader.error().text);
    chain.shader_ = std::move(*shader);

    const TextureSlot colour{};
    const TextureSlot luminance{.type = SampleType::UnfilterableFloat};  // read texel by texel
    // One layout serves all passes, so they can share a pipeline layout and `draw` can bind any of
    // them alike.
    chain.group_layout_ = device.create_bind_group_layout("post", {{0, ShaderStages::Fragment, UniformSlot{}},
                                                                   {1, ShaderStages::Fragment, SamplerSlot{}},
                                                                   {2, ShaderStages::Fragment, colour},
                                                                   {3, ShaderStages::Fragment, colour},
                                                                   {4, ShaderStages::Fragment, luminance},
                                                                   {5, ShaderStages::Fragment, luminance}});
    chain.layout_ = device.create_pipeline_layout("post", {&chain.group_layout_});
    chain.sampler_ = device.create_sampler({.label = "post"});
    // Every binding of the layout needs a texture, even where a pass has no such input. There are
    // two dummies because the colour and luminance slots take different sample types.
    chain.no_colour_ =
        device.create_texture({.label = "dummy", .format = TextureFormat::Rgba16Float, .usage = TextureUsage::Sampled});
    chain.no_luminance_ =
        device.create_texture({.label = "dummy", .format = TextureFormat::R32Float, .usage = TextureUsage::Sampled});
    return chain;
}

void PostChain::adapt(const qv_gpu::Device& device, qv_gpu::CommandEncoder& encoder, const RenderTargets& targets,
                      const PostParams& params, std::uint32_t count) {
    // Each round starts from the average that the round before left in `LastAvgLuminance`, so the
    // count says how many steps the eye adapts. No output is passed, which ends the run early.
    for (std::uint32_t i = 0; i < count; ++i) run_stages({device, encoder, targets, params}, nullptr);
}

std::expected<void, std::string> PostChain::frame(const qv_gpu::Device& device, qv_gpu::CommandEncoder& encoder,
                                                  const RenderTargets& targets, const PostParams& params,
                                                  const qv_gpu::TextureView& output, TextureFormat format) {
    // Encoding twice would make the picture too bright. The check comes before anything is
    // recorded, so a refused frame leaves the encoder and the adaptation untouched.
    if (qv_gpu::is_srgb(format)) {
        return std::unexpected(std::string(qv_gpu::name(format)) +
                               " is sRGB: the tone mapper already applies the sRGB encoding");
    }
    const Output picture{&output, format};
    run_stages({device, encoder, targets, params}, &picture);
    return {};
}

void PostChain::run_stages(const Run& run, const Output* picture) {
    for (const auto& stage : graph::stages()) {
        // This relies on the table having all luminance stages, `CopyLast` included, before
        // `Bright`.
        if (stage.pass == PassId::Bright && !picture) return;  // the eye has adapted; the rest makes the picture
        // The index is the place in the stage's `reads`, so reordering a list in the table changes
        // which texture a pass gets.
        const auto read = [&](std::size_t i) { return &run.targets.view(stage.reads[i]); };
        const auto target = run.to(stage.writes);
        switch (stage.pass) {
            case PassId::DownHalf:
            case PassId::DownQuart:
            case PassId::DownEight:
                draw(run, PostPass::copy(), {}, {.tex_a = read(0)}, target);
                break;
            case PassId::LogLum:
                draw(run, PostPass::log_luminance, run.params.log_luminance.pack(), {.tex_a = read(0)}, target);
                break;
            case PassId::LumBlur:
                blur_luminance(run);
                break;
            case PassId::ExpLum:
                // The first input is this frame's luminance, the second the average of the last
                // run.
                draw(run, PostPass::adaptation, run.params.adaptation.pack(), {.lum_a = read(0), .lum_b = read(1)},
                     target);
                break;
            case PassId::CopyLast:
                // Keeps the new average for the next run. It goes by way of `AlOne` because a pass
                // cannot draw into a texture that it reads.
                run.encoder.copy_texture(run.targets.texture(stage.reads[0]), run.targets.texture(stage.writes));
                break;
            case PassId::Bright:
                draw(run, PostPass::bright, run.params.bright.pack(), {.tex_a = read(0), .lum_a = read(1)}, target);
                break;
            case PassId::Blur:
                blur_bloom(run);
                break;
            case PassId::ToneMap: {
                const auto& tone = run.params.tone;
                // With grading the tone map draws into the intermediate target, which `grade` then
                // reads; without it, straight into the picture.
                draw(run, PostPass::tone_map(tone), tone.pack(), {.tex_a = read(0), .tex_b = read(2), .lum_a = read(1)},
                     run.params.grade ? target : *picture);
                if (run.params.grade) grade(run, *run.params.grade, *picture);
                break;
            }
        }
    }
}

// Each round blurs along x into `AlTwo` and along y back into `AlZero`, so the result is where the
// next stage looks for it, however many rounds there are. With 0 rounds `AlZero` stays as it was.
void PostChain::blur_luminance(const Run& run) {
    using enum TargetId;
    for (std::uint32_t i = 0; i < run.params.luminance_blurs; ++i) {
        draw(run, PostPass::luminance_box, post::lum_box(along_x), {.lum_a = &run.targets.view(AlZero)}, run.to(AlTwo));
        draw(run, PostPass::luminance_box, post::lum_box(along_y), {.lum_a = &run.targets.view(AlTwo)}, run.to(AlZero));
    }
}

// Works like the luminance blur but overwrites `EightScreenHdr` on the way. That is possible only
// because `LogLum` and `Bright` have read it by then and the tone map does not.
void PostChain::blur_bloom(const Run& run) {
    using enum TargetId;
    const auto& bloom = run.targets.texture(EightScreenHdr1);
    const Pair texel{1 / static_cast<float>(bloom.width()), 1 / static_cast<float>(bloom.height())};
    const auto blur = [&](Pair direction, TargetId from, TargetId to) {
        draw(run, PostPass::gaussian, post::gaussian(texel, direction, run.params.bloom_sigma),
             {.tex_a = &run.targets.view(from)}, run.to(to));
    };
    for (std::uint32_t i = 0; i < run.params.bloom_blurs; ++i) {
        blur(along_x, EightScreenHdr1, EightScreenHdr);
        blur(along_y, EightScreenHdr, EightScreenHdr1);
    }
}

void PostChain::grade(const Run& run, const Grade& grade, Output picture) {
    const qv_gpu::TextureView* cube = nullptr;
    // Without cubes the pointer stays null, and `draw` binds the dummy in its place.
    if (cubes_) {
        draw(run, PostPass::cube_blend, grade.pack_blend(), {.tex_a = &cubes_->first, .tex_b = &cubes_->second},
             run.to(TargetId::ColorCube));
        cube = &run.targets.view(TargetId::ColorCube);
    }
    draw(run, PostPass::grade, grade.pack(), {.tex_a = &run.targets.view(TargetId::FullScreenPingPong), .tex_b = cube},
         picture);
}

// Records one full-screen pass. Uniform buffer and bind group are made anew for each draw: the GPU
// runs the passes only after submission, so one buffer written again and again would show them all
// the last values.
void PostChain::draw(const qv_gpu::Device& device, qv_gpu::CommandEncoder& encoder, const PostPass& post_pass,
                     const Uniforms& uniforms, const PassInputs& inputs, const qv_gpu::TextureView& output,
                     TextureFormat format) {
    const char* entry = post_pass.entry;
    const auto or_dummy = [](const qv_gpu::TextureView* view, const qv_gpu::Texture& dummy) {
        return view ? view : &dummy.view();
    };
    const auto buffer =
        device.create_buffer({.label = entry, .usage = qv_gpu::BufferUsage::Uniform, .contents = uniforms.bytes()});
    const auto group = device.create_bind_group(entry, group_layout_,
                                                {{0, &buffer},
                                                 {1, &sampler_},
                                                 {2, or_dummy(inputs.tex_a, no_colour_)},
                                                 {3, or_dummy(inputs.tex_b, no_colour_)},
                                                 {4, or_dummy(inputs.lum_a, no_luminance_)},
                                                 {5, or_dummy(inputs.lum_b, no_luminance_)}});
    // The triangle covers the whole target, so nothing of its old contents is needed and it can be
    // cleared.
    auto pass = encoder.begin_pass({.label = entry, .colors = {{.view = &output, .clear = qv_gpu::Color{}}}});
    pass.set_pipeline(pipeline(device, post_pass, format));
    pass.set_bind_group(0, group);
    pass.draw(3);
}

// Looks a pipeline up by entry, format and variant, and makes it if it is new. The format belongs
// to the key because a pipeline fits only targets of the format it was made for.
const qv_gpu::RenderPipeline& PostChain::pipeline(const qv_gpu::Device& device, const PostPass& pass,
                                                  TextureFormat format) {
    const auto& [entry, variant] = pass;
    // The view compares the entry's text, not its address, but does not own it, so the name must
    // live as long as the cache.
    const std::tuple key{std::string_view(entry), format, variant};
    if (const auto found = pipelines_.find(key); found != pipelines_.end()) return found->second;

    // The switches are fixed when the pipeline is made, which is why each variant needs its own.
    const std::vector<qv_gpu::OverrideConstant> constants{{"FILMIC", variant.filmic ? 1.0 : 0.0},
                                                          {"BLOOM", variant.bloom ? 1.0 : 0.0},
                                                          {"GAMMA", variant.gamma ? 1.0 : 0.0},
                                                          {"UNPACK", variant.unpack ? 1.0 : 0.0}};
    auto made = device.create_render_pipeline(
        {.label = entry,
         .layout = &layout_,
         .vertex = {.module = &shader_, .function = "vs"},
         .fragment = qv_gpu::ShaderEntry{.module = &shader_, .function = entry, .constants = constants},
         .targets = {{.format = format}}});
    if (!made) qv_base::fatal(made.error().text);  // shader and formats are the engine's own
    return pipelines_.emplace(key, std::move(*made)).first->second;
}

}  // namespace qv_render
