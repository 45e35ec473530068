/*
 * Draws a red box, given by its centre and half extents and placed by a car's matrix, into three
 * colour targets and a depth target. The constructor makes the bind group layout and the pipeline
 * once, and a refused shader or pipeline ends in fatal. Each draw packs its values into a new
 * uniform buffer and records one pass, whose targets must agree with those the pipeline was made
 * for.
 */
#include "qv-world/car_box.hpp"

#include "qv-base/fatal.hpp"
#include "qv-world/car_box.wgsl.hpp"

namespace qv_world {
namespace {

using qv_math::V3;
using qv_math::V4;

// It stands in car_box.wgsl too, with the same layout.
struct Uniforms {
    qv_math::M4 mvp;
    V4 half, center, color;
};
// A matrix of 64 bytes and three vectors of 16 leave no padding.
static_assert(sizeof(Uniforms) == 112);

constexpr V4 red = {0.75f, 0.05f, 0.05f, 1};
// Six faces of two triangles with three corners each. No vertex buffer is set for them.
constexpr std::uint32_t corners = 36;

}  // namespace

CarBox::CarBox(const qv_gpu::Device& device)
    : group_layout_(
          device.create_bind_group_layout("car box", {{0, qv_gpu::ShaderStages::Both, qv_gpu::UniformSlot{}}})) {
    const auto module = device.create_shader_module("car_box.wgsl", wgsl::car_box);
    if (!module) qv_base::fatal(module.error().text);  // the text is the engine's own
    const qv_gpu::PipelineLayout layout = device.create_pipeline_layout("car box", {&group_layout_});
    auto pipeline = device.create_render_pipeline(
        {.label = "car box",
         .layout = &layout,
         .vertex = {&*module, "vs"},
         .depth = qv_gpu::DepthState{.format = qv_gpu::TextureFormat::Depth24PlusStencil8},
         .fragment = qv_gpu::ShaderEntry{&*module, "fs"},
         .targets = {{}, {}, {}}});
    if (!pipeline) qv_base::fatal(pipeline.error().text);
    pipeline_ = std::move(*pipeline);
}

void CarBox::draw(const qv_gpu::Device& device, qv_gpu::CommandEncoder& encoder, const qv_scene::Targets& targets,
                  const qv_scene::Camera& camera, const qv_math::M4& car, const V3& centre,
                  const V3& half_extents) const {
    // The order matters: the car's matrix is on the left, the camera's on the right.
    const Uniforms uniforms = {.mvp = car * camera.view_proj(),
                               .half = {half_extents.x, half_extents.y, half_extents.z, 0},
                               .center = {centre.x, centre.y, centre.z, 0},
                               .color = red};
    const qv_gpu::Buffer buffer = device.create_buffer(
        {.label = "car box", .usage = qv_gpu::BufferUsage::Uniform, .contents = qv_gpu::bytes_of(uniforms)});
    const qv_gpu::BindGroup group = device.create_bind_group("car box", group_layout_, {{0, &buffer}});
    // Three colours and a depth with stencil, as in the pipeline's targets and depth format;
    // change both together.
    qv_gpu::RenderPass pass = encoder.begin_pass(
        {.label = "car box",
         .colors = {{&targets.g_color_0.view()}, {&targets.g_color_1.view()}, {&targets.g_color_2.view()}},
         .depth = qv_gpu::DepthTarget{.view = &targets.g_depth.view(), .has_stencil = true}});
    pass.set_pipeline(pipeline_);
    pass.set_bind_group(0, group);
    pass.draw(corners);
}

}  // namespace qv_world
