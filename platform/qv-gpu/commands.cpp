/*
 * Translates pass descriptions into the library's descriptors and passes each recorded call on to
 * it. `begin_pass` opens a pass on the encoder, the returned RenderPass sends its state and draws
 * to that pass, and its destructor ends it. So the RenderPass must be gone before Device::submit
 * finishes the encoder.
 */
#include "qv-gpu/commands.hpp"

#include "qv-gpu/webgpu_calls.hpp"

namespace qv_gpu {

RenderPass CommandEncoder::begin_pass(const RenderPassDescription& description) {
    std::vector<abi::RenderPassColorAttachment> colors;
    // Whether `clear` is set decides, not its value: a target with `clear = Color{}` is wiped to
    // opaque black, one without it loads its old content and the fallback color goes unused.
    // `view` is dereferenced unchecked, so it must not be null.
    for (const ColorTarget& target : description.colors) {
        colors.push_back({.view = target.view->get(),
                          .load = target.clear ? abi::LoadOperation::Clear : abi::LoadOperation::Load,
                          .clear_value = target.clear.value_or(Color{})});
    }

    abi::RenderPassDepthStencilAttachment depth_stencil;
    if (const auto& depth = description.depth) {
        depth_stencil.view = depth->view->get();
        depth_stencil.depth_load = depth->clear ? abi::LoadOperation::Clear : abi::LoadOperation::Load;
        depth_stencil.depth_clear_value = depth->clear.value_or(0.0f);
        // WebGPU rejects stencil operations on a format without a stencil part, so they are filled
        // in only here.
        if (depth->has_stencil) {
            depth_stencil.stencil_load = depth->clear_stencil ? abi::LoadOperation::Clear : abi::LoadOperation::Load;
            depth_stencil.stencil_store = abi::StoreOperation::Store;
            depth_stencil.stencil_clear_value = depth->clear_stencil.value_or(0);
        }
    }

    // Holds pointers into `colors` and `depth_stencil`, so it is built once both are complete; a
    // later push_back could move the array.
    const abi::RenderPassDescriptor descriptor{
        .label = description.label,
        .color_attachment_count = colors.size(),
        .color_attachments = colors.data(),
        .depth_stencil_attachment = description.depth ? &depth_stencil : nullptr};
    return RenderPass(abi::wgpuCommandEncoderBeginRenderPass(get(), &descriptor));
}

RenderPass::~RenderPass() {
    // A moved-from pass holds null and must not end the pass a second time. This body runs before
    // `pass_` is released, so the object is still alive here.
    if (pass_) abi::wgpuRenderPassEncoderEnd(pass_.get());
}

void RenderPass::set_pipeline(const RenderPipeline& pipeline) {
    abi::wgpuRenderPassEncoderSetPipeline(pass_.get(), pipeline.get());
}

void RenderPass::set_bind_group(std::uint32_t group, const BindGroup& bindings,
                                std::span<const std::uint32_t> offsets) {
    abi::wgpuRenderPassEncoderSetBindGroup(pass_.get(), group, bindings.get(), offsets.size(), offsets.data());
}

void RenderPass::set_vertex_buffer(std::uint32_t slot, const Buffer& buffer, std::uint64_t offset) {
    // Binds from `offset` to the buffer's end: offset 256 in a buffer of 1024 bytes leaves 768.
    abi::wgpuRenderPassEncoderSetVertexBuffer(pass_.get(), slot, buffer.get(), offset, abi::whole_size);
}

void RenderPass::set_index_buffer(const Buffer& buffer, IndexFormat format, std::uint64_t offset) {
    abi::wgpuRenderPassEncoderSetIndexBuffer(pass_.get(), buffer.get(), format, offset, abi::whole_size);
}

void RenderPass::set_viewport(float x, float y, float width, float height, float nearest, float farthest) {
    abi::wgpuRenderPassEncoderSetViewport(pass_.get(), x, y, width, height, nearest, farthest);
}

void RenderPass::set_scissor(std::uint32_t x, std::uint32_t y, std::uint32_t width, std::uint32_t height) {
    abi::wgpuRenderPassEncoderSetScissorRect(pass_.get(), x, y, width, height);
}

void RenderPass::set_blend_constant(const Color& color) {
    // Handed over by address, so the order and type of Color's fields are part of the library's
    // interface.
    abi::wgpuRenderPassEncoderSetBlendConstant(pass_.get(), &color);
}

void RenderPass::draw(std::uint32_t vertices, std::uint32_t instances, std::uint32_t first_vertex,
                      std::uint32_t first_instance) {
    abi::wgpuRenderPassEncoderDraw(pass_.get(), vertices, instances, first_vertex, first_instance);
}

void RenderPass::draw_indexed(std::uint32_t indices, std::uint32_t instances, std::uint32_t first_index,
                              std::int32_t base_vertex, std::uint32_t first_instance) {
    // `base_vertex` is added to each index read: index 5 with a base of 100 fetches vertex 105.
    abi::wgpuRenderPassEncoderDrawIndexed(pass_.get(), indices, instances, first_index, base_vertex, first_instance);
}

}  // namespace qv_gpu
