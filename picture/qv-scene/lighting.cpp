/*
 * Lights the G-buffer by drawing one square over the picture with a vertex and a pixel shader that
 * the caller supplies. LightPass::create builds the pipeline, set_ramp bakes the rig's diffuse
 * colours into a small texture, and encode then runs once a frame: it fills two banks of shader
 * constants, copies the depth into a float target and draws. The ramp has no contents until
 * set_ramp has run, so that comes before the first encode. Both banks belong to the pass and are
 * written through the device, so they hold the values of one view for each submission.
 */
#include "qv-scene/lighting.hpp"

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>

#include "qv-base/debug.hpp"
#include "qv-base/fatal.hpp"
#include "qv-scene/depth_copy.wgsl.hpp"
#include "qv-scene/half.hpp"

namespace qv_scene {
namespace {

using qv_gpu::TextureFormat;
using qv_math::V3;
using qv_math::V4;

constexpr std::uint32_t ramp_width = 256;
constexpr std::uint32_t noise_side = 64;

// Registers of the pixel shader's samplers.
enum Register : std::uint32_t { Colour0, Colour1, Colour2, Depth, Ramp, Noise, ShadowMap };
// These registers are declared unfilterable in the texture layout, so textures() has to go on
// pairing both with a nearest sampler.
constexpr std::uint32_t whole_floats[] = {Depth, ShadowMap};  // such textures are not filtered

V4 vector(const std::array<float, 3>& xyz, float w = 0) {
    return {xyz[0], xyz[1], xyz[2], w};
}

// The weights add up to 1, so a grey keeps its value: (0.5, 0.5, 0.5) gives 0.5.
float luma(const std::array<float, 3>& colour) {
    return 0.3f * colour[0] + 0.59f * colour[1] + 0.11f * colour[2];
}

// From the corners of the square to the directions in which the picture's corners are seen.
std::vector<V4> vertex_constants(const Camera& camera) {
    // The projection multiplies x by this term, so its inverse is half the width seen at distance
    // 1. With a term of 2 the edge of the picture lies half a unit to the right for one unit
    // forward.
    const V3 right = camera.right() * (1 / camera.proj.rows[0].x);
    const V3 up = camera.up() * (1 / camera.proj.rows[1].y);
    std::vector<V4> c(PipelineLayouts::vertex_registers);
    c[24] = {1, 1, 0, 0};
    std::size_t reg = 25;
    // The order of the loops decides which register gets which corner: 25 is lower right, 26 lower
    // left, 27 upper right and 28 upper left. The rays are not normalised. They all have the same
    // reach along the forward axis, which keeps interpolation between them linear over the
    // picture.
    for (const float y : {-1.0f, 1.0f}) {
        for (const float x : {1.0f, -1.0f}) {
            const V3 ray = camera.forward() + x * right + y * up;
            c[reg++] = {ray.x, ray.y, ray.z, 0};
        }
    }
    return c;
}

std::vector<V4> pixel_constants(const Camera& camera, const LightRig& rig, const std::optional<ShadowInput>& shadows) {
    // Registers that nothing below fills stay at zero, among them 25 when there are no shadows.
    std::vector<V4> c(PipelineLayouts::pixel_registers);
    const auto depth = camera.depth_terms();
    c[21] = vector(rig.specular);
    c[22] = vector(rig.travel);
    c[23] = vector(rig.travel_spec);
    c[24] = {depth.x, depth.y, 0, rig.unlit_scale};
    c[26] = {rig.packing, 0, 0, 0};
    // The four haze vectors take registers 27 to 30.
    std::ranges::copy(rig.scatter, c.begin() + 27);
    // The shadow constants come last, so they win where they name a register that the rig has
    // already filled.
    if (shadows) {
        for (const ShaderConstant& constant : shadows->constants)
            qv_base::at(c, constant.reg, "register") = constant.value;
    }
    return c;
}

}  // namespace

std::string debug(const LightRig& rig) {
    // The vectors are turned into plain arrays, the form in which the other colours and directions
    // are printed too.
    std::vector<std::array<float, 4>> scatter;
    for (const V4& v : rig.scatter) scatter.push_back({v.x, v.y, v.z, v.w});
    return qv_base::debug_record("LightRig", {{"travel", qv_base::debug(rig.travel)},
                                              {"travel_spec", qv_base::debug(rig.travel_spec)},
                                              {"specular", qv_base::debug(rig.specular)},
                                              {"diffuse", qv_base::debug(rig.diffuse)},
                                              {"unlit_scale", qv_base::debug(rig.unlit_scale)},
                                              {"emissive_scale", qv_base::debug(rig.emissive_scale)},
                                              {"packing", qv_base::debug(rig.packing)},
                                              {"scatter", qv_base::debug(scatter)}});
}

// The size is counted in registers of four floats. CopyTarget is needed because encode refills the
// banks with write_buffer.
qv_gpu::Buffer lighting::bank(const qv_gpu::Device& device, std::uint32_t registers) {
    return device.create_buffer({.label = "light bank",
                                 .usage = qv_gpu::BufferUsage::Uniform | qv_gpu::BufferUsage::CopyTarget,
                                 .size = registers * sizeof(V4)});
}

// ---- Building

std::expected<LightPass, BuildError> LightPass::create(const qv_gpu::Device& device,
                                                       std::shared_ptr<const Compiled> vertex,
                                                       std::shared_ptr<const Compiled> pixel) {
    const auto is_flat = [](const qv_shader::SamplerBinding& s) { return s.kind == qv_shader::SamplerKind::Tex2d; };
    // textures() has only two-dimensional views to give, and its registers are those of the pixel
    // shader. A cube or volume sampler, or a sampler in the vertex shader, would therefore get the
    // wrong thing, and is turned down here before anything is built.
    if (!std::ranges::all_of(pixel->info().samplers, is_flat) || !vertex->info().samplers.empty()) {
        return std::unexpected(
            BuildError{BuildError::Stage::Gpu, "global light: reads textures that the lighting pass does not have"});
    }
    // Both shader pointers are moved away here, so from now on the shaders are reached through the
    // members. The object still lacks its pipeline, which is why it is handed out only at the very
    // end.
    LightPass light(device, std::move(vertex), std::move(pixel));

    const auto& inputs = light.vertex_->info().inputs;
    // The second buffer has stride 0, so all four vertices read the same vector from it, however
    // many attributes point there.
    std::vector<qv_gpu::VertexLayout> buffers = {{.stride = 2 * sizeof(float)}, {.stride = 0}};
    for (const qv_shader::Varying& input : inputs) {
        // The first input in the list is taken for the corner and the others get the constant
        // vector. With inputs in registers 0, 3 and 5, location 0 reads two floats from quad_,
        // while 3 and 5 both read 0, 0, 0, 1. front() is reached only inside the loop, so a shader
        // without inputs does no harm.
        const bool is_corner = input.reg == inputs.front().reg;
        buffers[is_corner ? 0 : 1].attributes.push_back(
            {.location = input.reg,
             .format = is_corner ? qv_gpu::VertexFormat::Float32x2 : qv_gpu::VertexFormat::Float32x4});
    }
    // Always lets the square shade the whole picture, whatever depth is already there. The depth
    // is written only if the pixel shader puts one out; otherwise the G-buffer's depth stays as it
    // is. The two formats have to match the targets that encode attaches.
    auto pipeline =
        device.create_render_pipeline({.label = "global light",
                                       .layout = &light.texture_layout_->pipeline,
                                       .vertex = {&light.vertex_->module, "vs_main"},
                                       .vertex_buffers = buffers,
                                       .topology = qv_gpu::Topology::TriangleStrip,
                                       .depth = qv_gpu::DepthState{.format = TextureFormat::Depth24PlusStencil8,
                                                                   .compare = qv_gpu::Compare::Always,
                                                                   .write = light.pixel_->info().writes_depth},
                                       .fragment = qv_gpu::ShaderEntry{&light.pixel_->module, "fs_main"},
                                       .targets = {{.format = TextureFormat::Rgba16Float}}});
    if (!pipeline) return std::unexpected(BuildError{BuildError::Stage::Gpu, pipeline.error().text});
    light.pipeline_ = std::move(*pipeline);
    return light;
}

// Members are initialised in the order in which the class declares them, and some need earlier
// ones: texture_layout_ points into layouts_, and the two constant groups refer to the banks.
// layouts_ lives on the heap, so that pointer stays good when create moves the finished object
// out.
LightPass::LightPass(const qv_gpu::Device& device, std::shared_ptr<const Compiled> vertex,
                     std::shared_ptr<const Compiled> pixel)
    : vertex_(std::move(vertex)),
      pixel_(std::move(pixel)),
      layouts_(std::make_unique<PipelineLayouts>(device)),
      texture_layout_(&layouts_->textures(vertex_->info(), &pixel_->info(), whole_floats)),
      depth_copy_(device, "depth copy", wgsl::depth_copy,
                  {{0, qv_gpu::ShaderStages::Fragment, qv_gpu::TextureSlot{.type = qv_gpu::SampleType::Depth}}}),
      depth_copy_pipeline_(depth_copy_.pipeline(device, "fs_depth_copy", TextureFormat::R32Float)),
      vertex_bank_(lighting::bank(device, PipelineLayouts::vertex_registers)),
      pixel_bank_(lighting::bank(device, PipelineLayouts::pixel_registers)),
      vertex_constants_(layouts_->bind_vertex_constants(vertex_bank_)),
      pixel_constants_(layouts_->bind_pixel_constants(pixel_bank_)),
      ramp_(device.create_texture({.label = "NDotLTex", .format = TextureFormat::Rgba16Float, .width = ramp_width})),
      noise_(device.create_texture({.label = "ShadowMap_texRotate", .width = noise_side, .height = noise_side})) {
    // In this order a strip makes two triangles, from corners 0, 1, 2 and 1, 2, 3, which together
    // fill the square.
    const float corners[][2] = {{0, 0}, {1, 0}, {0, 1}, {1, 1}};
    quad_ = device.create_buffer(
        {.label = "quad", .usage = qv_gpu::BufferUsage::Vertex, .contents = qv_gpu::bytes_of(corners)});
    absent_ = device.create_buffer(
        {.label = "absent inputs", .usage = qv_gpu::BufferUsage::Vertex, .contents = qv_gpu::bytes_of(V4{0, 0, 0, 1})});
    // The noise does not depend on the rig or the camera, so it is uploaded once. Its data has to
    // fill noise_side by noise_side texels.
    device.write_texture(noise_, qv_gpu::bytes_of(shadow::noise()));

    using qv_gpu::AddressMode, qv_gpu::Filter;
    const auto sampler = [&](std::string_view label, Filter filter, AddressMode address) {
        return device.create_sampler(
            {.label = label, .magnify = filter, .minify = filter, .address_u = address, .address_v = address});
    };
    // Clamping keeps reads at the border from fetching the opposite edge, whereas the small noise
    // tile has to repeat. textures() chooses among the three by register.
    clamp_nearest_ = sampler("clamp, nearest", Filter::Nearest, AddressMode::ClampToEdge);
    clamp_linear_ = sampler("clamp, linear", Filter::Linear, AddressMode::ClampToEdge);
    repeat_nearest_ = sampler("repeat, nearest", Filter::Nearest, AddressMode::Repeat);
}

void LightPass::set_ramp(const qv_gpu::Device& device, const LightRig& rig) {
    // Six colours bound five segments of equal width.
    const std::size_t segments = rig.diffuse.size() - 1;
    // The lower limit keeps the division below from dividing by zero when the last colour is
    // black.
    const float full_light = std::max(luma(rig.diffuse.back()), 0.000001f);
    std::array<std::array<std::uint16_t, 4>, ramp_width> texels;
    for (std::size_t i = 0; i < texels.size(); ++i) {
        // Half a texel is added to sample at texel centres. Texel 128 gives 128.5 / 256 * 5 =
        // 2.51, so it lies in segment 2, about 0.51 of the way from colour 2 to colour 3.
        const float place = (static_cast<float>(i) + 0.5f) / ramp_width * static_cast<float>(segments);
        // The last texel reaches only 4.99, but the limit makes sure that segment + 1 stays inside
        // the list.
        const std::size_t segment = std::min(static_cast<std::size_t>(place), segments - 1);
        const float along = place - static_cast<float>(segment);
        std::array<float, 3> colour;
        for (std::size_t channel = 0; channel < colour.size(); ++channel) {
            colour[channel] = rig.diffuse[segment][channel] * (1 - along) + rig.diffuse[segment + 1][channel] * along;
            texels[i][channel] = half::cut(colour[channel]);
        }
        // Alpha holds the brightness relative to the colour that faces the sun, at most 1. If that
        // colour has a luma of 0.8 and this texel 0.2, alpha is 0.25. A colour in the middle that
        // is brighter than the last one also ends at 1.
        texels[i][3] = half::cut(std::min(luma(colour) / full_light, 1.0f));
    }
    device.write_texture(ramp_, qv_gpu::bytes_of(texels));
}

// ---- Each frame

void LightPass::encode(const qv_gpu::Device& device, qv_gpu::CommandEncoder& encoder, const Targets& targets,
                       const Camera& camera, const LightRig& rig, const std::optional<ShadowInput>& shadows) const {
    // These writes go through the device and take effect before the commands of an encoder
    // submitted later. A second encode before that submission would replace the constants for
    // both.
    device.write_buffer(vertex_bank_, qv_gpu::bytes_of(vertex_constants(camera)));
    device.write_buffer(pixel_bank_, qv_gpu::bytes_of(pixel_constants(camera, rig, shadows)));
    // This has to be recorded before the lighting pass begins: that pass samples depth_linear
    // while g_depth is attached to it, and a texture cannot be sampled and written in the same
    // pass.
    copy_depth(device, encoder, targets);

    // The group is made anew for each call, because the targets and the shadow map come from the
    // caller and may differ from the last time.
    const qv_gpu::BindGroup group = device.create_bind_group("lighting", texture_layout_->group,
                                                             textures(targets, shadows ? &shadows->map : nullptr));
    qv_gpu::RenderPass pass =
        encoder.begin_pass({.label = "lighting",
                            .colors = {{.view = &targets.color.view(), .clear = qv_gpu::Color{0, 0, 0, 0}}},
                            .depth = qv_gpu::DepthTarget{.view = &targets.g_depth.view(), .has_stencil = true}});
    // The constant groups take a dynamic offset. Each bank holds a single set of constants, so the
    // offset is zero.
    const std::uint32_t from_the_start[] = {0};
    pass.set_pipeline(pipeline_);
    pass.set_bind_group(PipelineLayouts::vertex_group, vertex_constants_, from_the_start);
    pass.set_bind_group(PipelineLayouts::texture_group, group);
    pass.set_bind_group(PipelineLayouts::pixel_group, pixel_constants_, from_the_start);
    pass.set_vertex_buffer(0, quad_);
    pass.set_vertex_buffer(1, absent_);
    pass.draw(4);
}

void LightPass::copy_depth(const qv_gpu::Device& device, qv_gpu::CommandEncoder& encoder,
                           const Targets& targets) const {
    // The texture holds depth and stencil together, and a shader can sample only one of the two
    // through a view.
    const qv_gpu::TextureView depth = targets.g_depth.create_view({.aspect = qv_gpu::TextureAspect::DepthOnly});
    depth_copy_.draw(device, encoder, "depth copy", depth_copy_pipeline_, {{0, &depth}}, targets.depth_linear.view(),
                     qv_gpu::Color{1, 1, 1, 1});
}

std::vector<qv_gpu::Binding> LightPass::textures(const Targets& targets, const qv_gpu::TextureView* shadow_map) const {
    // The pairs hold pointers to members of the pass and of the targets, so both have to stay in
    // place until the bind group has been made.
    const auto source = [&](std::uint32_t reg) -> std::pair<const qv_gpu::TextureView*, const qv_gpu::Sampler*> {
        switch (reg) {
            case Colour0:
                return {&targets.g_color_0.view(), &clamp_nearest_};
            case Colour1:
                return {&targets.g_color_1.view(), &clamp_nearest_};
            case Colour2:
                return {&targets.g_color_2.view(), &clamp_nearest_};
            case Depth:
                return {&targets.depth_linear.view(), &clamp_nearest_};
            case Noise:
                return {&noise_.view(), &repeat_nearest_};
            case ShadowMap:
                // A bind group needs an entry for each slot of its layout even without shadows.
                // The copied depth fills the gap, since it is an unfilterable float texture like
                // the one expected there.
                return {shadow_map ? shadow_map : &targets.depth_linear.view(), &clamp_nearest_};
            // This serves Ramp and also any register that is not listed above, so a new texture
            // needs a case of its own.
            default:
                return {&ramp_.view(), &clamp_linear_};
        }
    };
    std::vector<qv_gpu::Binding> bindings;
    for (const TextureLayout::Slot& slot : texture_layout_->slots) {
        const auto [view, sampler] = source(slot.reg);
        bindings.push_back({slot.texture_binding, view});
        bindings.push_back({slot.sampler_binding, sampler});
    }
    return bindings;
}

}  // namespace qv_scene
