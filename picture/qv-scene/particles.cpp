/*
 * Draws sprites over the lit picture in a single render pass. The constructor makes two pipelines
 * from one shader, one that covers what is behind and one that adds to it. draw packs the sprites
 * into one instance buffer, covering ones first, and issues one instanced draw for each group. It
 * reads depth_linear, so it has to come after the lighting pass, which fills that target. Both
 * buffers are reused by each call, so two calls need separate submissions to keep their own
 * contents.
 */
#include "qv-scene/particles.hpp"

#include <algorithm>
#include <utility>
#include <vector>

#include "qv-base/fatal.hpp"
#include "qv-scene/particles.wgsl.hpp"

namespace qv_scene {
namespace {

using qv_math::V3;
using qv_math::V4;

// These two stand in particles.wgsl too, with the same layout.
struct ViewUniforms {
    qv_math::M4 view_proj;
    V4 right, up, forward;
    float depth_terms[2];
    float size[2];
};
// Four vectors of 16 bytes, which the pipeline reads as attributes at offsets 0, 16, 32 and 48. A
// change of order here has to be made there and in the shader too.
struct Instance {
    V4 position_rotation, size_soft_kind, colour, velocity;
};
// The matrix takes 64 bytes, the three vectors 48 and the two pairs 16, which makes 128. The check
// catches a changed size, but not two fields that have swapped places.
static_assert(sizeof(ViewUniforms) == 128 && sizeof(Instance) == 64);

constexpr V4 with(const V3& v, float w) {
    return {v.x, v.y, v.z, w};
}

// The kind travels as a float because the attributes are float vectors; small whole numbers pass
// through exactly.
Instance instance_of(const Sprite& sprite) {
    const auto& [red, green, blue, alpha] = sprite.colour;
    return {with(sprite.position, sprite.rotation),
            {sprite.size[0], sprite.size[1], sprite.soft, static_cast<float>(std::to_underlying(sprite.kind))},
            {red, green, blue, alpha},
            with(sprite.velocity, 0)};
}

qv_gpu::RenderPipeline create_pipeline(const qv_gpu::Device& device, const qv_gpu::PipelineLayout& layout,
                                       const qv_gpu::ShaderModule& module, qv_gpu::BlendFactor target) {
    using qv_gpu::VertexFormat;
    // The source counts in full, so its colour has to come out of the shader already multiplied by
    // alpha. A source of 0.3 with alpha 0.5 over 0.8 gives 0.3 + 0.8 * 0.5 = 0.7 when covering and
    // 1.1 when adding, which the float target can hold.
    const qv_gpu::BlendEquation equation = {.source = qv_gpu::BlendFactor::One, .target = target};
    // Depth is not written, so sprites do not hide one another and their order decides the result.
    // COVERS tells the shader which of the two pipelines it runs in.
    auto pipeline = device.create_render_pipeline(
        {.label = "particles",
         .layout = &layout,
         .vertex = {&module, "vs"},
         .vertex_buffers = {{.stride = sizeof(Instance),
                             .per_instance = true,
                             .attributes = {{.location = 0, .format = VertexFormat::Float32x4, .offset = 0},
                                            {.location = 1, .format = VertexFormat::Float32x4, .offset = 16},
                                            {.location = 2, .format = VertexFormat::Float32x4, .offset = 32},
                                            {.location = 3, .format = VertexFormat::Float32x4, .offset = 48}}}},
         .depth = qv_gpu::DepthState{.format = qv_gpu::TextureFormat::Depth24PlusStencil8, .write = false},
         .fragment = qv_gpu::ShaderEntry{&module, "fs", {{"COVERS", target == qv_gpu::BlendFactor::One ? 0.0 : 1.0}}},
         .targets = {{.format = qv_gpu::TextureFormat::Rgba16Float, .blend = qv_gpu::Blend{equation, equation}}}});
    if (!pipeline) qv_base::fatal(pipeline.error().text);  // the shader is the engine's own
    return std::move(*pipeline);
}

}  // namespace

// The capacity fixes the size of the instance buffer for good; draw leaves out the sprites beyond
// it.
ParticlePass::ParticlePass(const qv_gpu::Device& device, std::uint32_t capacity)
    : capacity_(capacity),
      layout_(device.create_bind_group_layout(
          "particles",
          {{0, qv_gpu::ShaderStages::Both, qv_gpu::UniformSlot{.size = sizeof(ViewUniforms)}},
           {1, qv_gpu::ShaderStages::Fragment, qv_gpu::TextureSlot{.type = qv_gpu::SampleType::UnfilterableFloat}}})),
      uniform_(device.create_buffer({.label = "particle uniform",
                                     .usage = qv_gpu::BufferUsage::Uniform | qv_gpu::BufferUsage::CopyTarget,
                                     .size = sizeof(ViewUniforms)})),
      instances_(device.create_buffer({.label = "particle instances",
                                       .usage = qv_gpu::BufferUsage::Vertex | qv_gpu::BufferUsage::CopyTarget,
                                       .size = capacity * sizeof(Instance)})) {
    const auto module = device.create_shader_module("particles", wgsl::particles);
    if (!module) qv_base::fatal(module.error().text);
    const auto layout = device.create_pipeline_layout("particles", {&layout_});
    blended_ = create_pipeline(device, layout, *module, qv_gpu::BlendFactor::OneMinusSourceAlpha);
    additive_ = create_pipeline(device, layout, *module, qv_gpu::BlendFactor::One);
}

std::uint32_t ParticlePass::draw(const qv_gpu::Device& device, qv_gpu::CommandEncoder& encoder, const Targets& targets,
                                 const Camera& camera, std::span<const Sprite> sprites) const {
    std::vector<Instance> instances;
    instances.reserve(std::min<std::size_t>(sprites.size(), capacity_));
    // Going through the list once for each group keeps the caller's order within it, which matters
    // for covering sprites. Both share the capacity, so additive ones are dropped first: with room
    // for 100, 80 covering and 50 additive sprites leave 20 additive ones.
    const auto take = [&](bool additive) {
        for (const Sprite& sprite : sprites) {
            if (instances.size() == capacity_) break;
            if (sprite.additive == additive) instances.push_back(instance_of(sprite));
        }
        return static_cast<std::uint32_t>(instances.size());
    };
    const std::uint32_t covering = take(false);
    // take returns the size of the whole list so far, so the second result includes the covering
    // sprites.
    const std::uint32_t total = take(true);
    // With nothing to draw, no buffer is written and no pass is opened.
    if (total == 0) return 0;

    const auto depth = camera.depth_terms();
    const ViewUniforms uniforms = {.view_proj = camera.view_proj(),
                                   .right = with(camera.right(), 0),
                                   .up = with(camera.up(), 0),
                                   .forward = with(camera.forward(), 0),
                                   .depth_terms = {depth.x, depth.y},
                                   .size = {static_cast<float>(targets.width), static_cast<float>(targets.height)}};
    device.write_buffer(instances_, qv_gpu::bytes_of(instances));
    device.write_buffer(uniform_, qv_gpu::bytes_of(uniforms));

    const qv_gpu::BindGroup group =
        device.create_bind_group("particles", layout_, {{0, &uniform_}, {1, &targets.depth_linear.view()}});
    // No clear colour is given, since the sprites go on top of the picture that is already there.
    qv_gpu::RenderPass pass =
        encoder.begin_pass({.label = "particles",
                            .colors = {{.view = &targets.color.view()}},
                            .depth = qv_gpu::DepthTarget{.view = &targets.g_depth.view(), .has_stencil = true}});
    // Two triangles for each sprite. The only vertex buffer advances by instance, so the shader
    // has to work out the corner from the vertex index.
    constexpr std::uint32_t corners = 6;
    pass.set_bind_group(0, group);
    pass.set_vertex_buffer(0, instances_);
    pass.set_pipeline(blended_);
    pass.draw(corners, covering);
    pass.set_pipeline(additive_);
    // The additive sprites lie behind the covering ones in the buffer. With 80 covering out of
    // 100, this draws 20 instances starting at instance 80.
    pass.draw(corners, total - covering, 0, covering);
    return total;
}

}  // namespace qv_scene
