/*
 * Builds one WGSL module and the layouts that go with it, then makes render pipelines from its
 * fragment entry points and runs them over a whole target. The constructor fixes the binding
 * slots; pipeline() can then be called for each entry point and target format, and draw() records
 * one pass with such a pipeline. The bindings given to draw() have to fit those slots.
 */
#include "qv-scene/screen_shader.hpp"

#include "qv-base/fatal.hpp"
#include "qv-render/full_screen.hpp"

namespace qv_scene {

ScreenShader::ScreenShader(const qv_gpu::Device& device, std::string_view label, std::string_view wgsl,
                           const std::vector<qv_gpu::BindingSlot>& slots)
    : group_layout_(device.create_bind_group_layout(label, slots)),
      layout_(device.create_pipeline_layout(label, {&group_layout_})) {
    auto module = device.create_shader_module(label, qv_render::on_full_screen(wgsl));
    // fatal() must not return: the next line unwraps the module, which is not there after an
    // error.
    if (!module) qv_base::fatal(module.error().text);  // the text is the engine's own
    module_ = std::move(*module);
}

qv_gpu::RenderPipeline ScreenShader::pipeline(const qv_gpu::Device& device, std::string_view entry,
                                              qv_gpu::TextureFormat target, std::optional<qv_gpu::Blend> blend) const {
    auto pipeline = device.create_render_pipeline({.label = entry,
                                                   .layout = &layout_,
                                                   .vertex = {&module_, "vs"},
                                                   .fragment = qv_gpu::ShaderEntry{&module_, entry},
                                                   .targets = {{.format = target, .blend = blend}}});
    if (!pipeline) qv_base::fatal(pipeline.error().text);
    return std::move(*pipeline);
}

void ScreenShader::draw(const qv_gpu::Device& device, qv_gpu::CommandEncoder& encoder, std::string_view label,
                        const qv_gpu::RenderPipeline& pipeline, const std::vector<qv_gpu::Binding>& bindings,
                        const qv_gpu::TextureView& target, std::optional<qv_gpu::Color> clear) const {
    const qv_gpu::BindGroup group = device.create_bind_group(label, group_layout_, bindings);
    qv_gpu::RenderPass pass = encoder.begin_pass({.label = label, .colors = {{.view = &target, .clear = clear}}});
    pass.set_pipeline(pipeline);
    pass.set_bind_group(0, group);
    // This pass sets no vertex buffer, so "vs" has to place the three corners by their index, as
    // one triangle that covers the target.
    pass.draw(3);
}

}  // namespace qv_scene
