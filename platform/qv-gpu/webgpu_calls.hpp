/*
 * Declares by hand the C functions of the WebGPU native library and adds small helpers around
 * them. References obtained from these calls are given back through the matching Release function.
 * Requests for an adapter, a device, a popped error scope or a mapped buffer answer through a
 * callback, and wait_for drives those callbacks from the calling thread. Drawing runs from a
 * command encoder through a render pass to a finished command buffer, which goes to the queue.
 */
#pragma once

// The calls of the GPU library that this folder makes, and how their answers are awaited. Private to it.

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <thread>

#include "qv-gpu/webgpu_abi.hpp"

namespace qv_gpu::abi {

extern "C" {
// C linkage carries no parameter types, so the linker accepts a declaration whose arguments differ
// from the library's. The width of each integer and the layout of each struct passed by value must
// therefore match the library's own header.
native::Instance* wgpuCreateInstance(const void* descriptor);
native::Surface* wgpuInstanceCreateSurface(native::Instance*, const SurfaceDescriptor*);
void wgpuInstanceProcessEvents(native::Instance*);
// This only starts the request; the answer comes later through the callback. Its mode must let
// wgpuInstanceProcessEvents run it, or wait_for would not see its flag set.
std::uint64_t wgpuInstanceRequestAdapter(native::Instance*, const RequestAdapterOptions*,
                                         CallbackInfo<RequestAdapterCallback>);
void wgpuInstanceAddRef(native::Instance*);
void wgpuInstanceRelease(native::Instance*);

std::uint32_t wgpuAdapterGetInfo(native::Adapter*, AdapterInfo*);
// The library allocates the strings that wgpuAdapterGetInfo puts in the struct, so the filled
// struct goes back here once its texts are copied. A StringView taken from it is dead afterwards.
void wgpuAdapterInfoFreeMembers(AdapterInfo);
void wgpuAdapterGetFeatures(native::Adapter*, SupportedFeatures*);
void wgpuSupportedFeaturesFreeMembers(SupportedFeatures);
std::uint32_t wgpuAdapterGetLimits(native::Adapter*, Limits*);
std::uint64_t wgpuAdapterRequestDevice(native::Adapter*, const DeviceDescriptor*, CallbackInfo<RequestDeviceCallback>);
void wgpuAdapterRelease(native::Adapter*);

native::Queue* wgpuDeviceGetQueue(native::Device*);
std::uint32_t wgpuDeviceGetLimits(native::Device*, Limits*);
void wgpuDevicePushErrorScope(native::Device*, std::uint32_t filter);
// Scopes form a stack: a pop answers for the innermost push, so the two must pair up around the
// calls being checked.
std::uint64_t wgpuDevicePopErrorScope(native::Device*, CallbackInfo<ErrorScopeCallback>);
native::Buffer* wgpuDeviceCreateBuffer(native::Device*, const BufferDescriptor*);
native::Texture* wgpuDeviceCreateTexture(native::Device*, const TextureDescriptor*);
native::Sampler* wgpuDeviceCreateSampler(native::Device*, const SamplerDescriptor*);
native::ShaderModule* wgpuDeviceCreateShaderModule(native::Device*, const ShaderModuleDescriptor*);
native::BindGroupLayout* wgpuDeviceCreateBindGroupLayout(native::Device*, const BindGroupLayoutDescriptor*);
native::BindGroup* wgpuDeviceCreateBindGroup(native::Device*, const BindGroupDescriptor*);
native::PipelineLayout* wgpuDeviceCreatePipelineLayout(native::Device*, const PipelineLayoutDescriptor*);
native::RenderPipeline* wgpuDeviceCreateRenderPipeline(native::Device*, const RenderPipelineDescriptor*);
native::CommandEncoder* wgpuDeviceCreateCommandEncoder(native::Device*, const CommandEncoderDescriptor*);
void wgpuDeviceAddRef(native::Device*);
void wgpuDeviceRelease(native::Device*);

void wgpuQueueSubmit(native::Queue*, std::size_t count, native::CommandBuffer* const*);
void wgpuQueueWriteBuffer(native::Queue*, native::Buffer*, std::uint64_t offset, const void* data, std::size_t size);
void wgpuQueueWriteTexture(native::Queue*, const TexelCopyTextureInfo*, const void* data, std::size_t size,
                           const TexelCopyBufferLayout*, const Extent*);
void wgpuQueueRelease(native::Queue*);

std::uint64_t wgpuBufferMapAsync(native::Buffer*, std::uint64_t mode, std::size_t offset, std::size_t size,
                                 CallbackInfo<BufferMapCallback>);
// The pointer holds from a successful map callback until wgpuBufferUnmap, so bytes to keep are
// copied out before that. The queue cannot use the buffer while it is mapped.
const void* wgpuBufferGetConstMappedRange(native::Buffer*, std::size_t offset, std::size_t size);
void wgpuBufferUnmap(native::Buffer*);
void wgpuBufferRelease(native::Buffer*);

native::TextureView* wgpuTextureCreateView(native::Texture*, const TextureViewDescriptor*);
void wgpuTextureRelease(native::Texture*);
void wgpuTextureViewRelease(native::TextureView*);
void wgpuSamplerRelease(native::Sampler*);
void wgpuShaderModuleRelease(native::ShaderModule*);
void wgpuBindGroupLayoutRelease(native::BindGroupLayout*);
void wgpuBindGroupRelease(native::BindGroup*);
void wgpuPipelineLayoutRelease(native::PipelineLayout*);
native::BindGroupLayout* wgpuRenderPipelineGetBindGroupLayout(native::RenderPipeline*, std::uint32_t group);
void wgpuRenderPipelineRelease(native::RenderPipeline*);

native::RenderPass* wgpuCommandEncoderBeginRenderPass(native::CommandEncoder*, const RenderPassDescriptor*);
void wgpuCommandEncoderCopyTextureToTexture(native::CommandEncoder*, const TexelCopyTextureInfo* from,
                                            const TexelCopyTextureInfo* to, const Extent*);
// Buffer rows are padded to a multiple of 256 bytes: 100 texels of 4 bytes fill 400 bytes but take
// 512.
void wgpuCommandEncoderCopyTextureToBuffer(native::CommandEncoder*, const TexelCopyTextureInfo* from,
                                           const TexelCopyBufferInfo* to, const Extent*);
native::CommandBuffer* wgpuCommandEncoderFinish(native::CommandEncoder*, const void* descriptor);
void wgpuCommandEncoderRelease(native::CommandEncoder*);
void wgpuCommandBufferRelease(native::CommandBuffer*);

void wgpuRenderPassEncoderSetPipeline(native::RenderPass*, native::RenderPipeline*);
void wgpuRenderPassEncoderSetBindGroup(native::RenderPass*, std::uint32_t group, native::BindGroup*,
                                       std::size_t dynamic_offset_count, const std::uint32_t* dynamic_offsets);
void wgpuRenderPassEncoderSetVertexBuffer(native::RenderPass*, std::uint32_t slot, native::Buffer*,
                                          std::uint64_t offset, std::uint64_t size);
void wgpuRenderPassEncoderSetIndexBuffer(native::RenderPass*, native::Buffer*, IndexFormat, std::uint64_t offset,
                                         std::uint64_t size);
void wgpuRenderPassEncoderSetViewport(native::RenderPass*, float x, float y, float width, float height, float nearest,
                                      float farthest);
void wgpuRenderPassEncoderSetScissorRect(native::RenderPass*, std::uint32_t x, std::uint32_t y, std::uint32_t width,
                                         std::uint32_t height);
void wgpuRenderPassEncoderSetBlendConstant(native::RenderPass*, const Color*);
void wgpuRenderPassEncoderDraw(native::RenderPass*, std::uint32_t vertices, std::uint32_t instances,
                               std::uint32_t first_vertex, std::uint32_t first_instance);
void wgpuRenderPassEncoderDrawIndexed(native::RenderPass*, std::uint32_t indices, std::uint32_t instances,
                                      std::uint32_t first_index, std::int32_t base_vertex,
                                      std::uint32_t first_instance);
// The pass must end before wgpuCommandEncoderFinish; releasing it does not end it.
void wgpuRenderPassEncoderEnd(native::RenderPass*);
void wgpuRenderPassEncoderRelease(native::RenderPass*);

std::uint32_t wgpuSurfaceGetCapabilities(native::Surface*, native::Adapter*, SurfaceCapabilities*);
void wgpuSurfaceCapabilitiesFreeMembers(SurfaceCapabilities);
void wgpuSurfaceConfigure(native::Surface*, const SurfaceConfiguration*);
void wgpuSurfaceGetCurrentTexture(native::Surface*, SurfaceTexture*);
std::uint32_t wgpuSurfacePresent(native::Surface*);
void wgpuSurfaceRelease(native::Surface*);
}

// A message without the blank lines that the library leaves at its end.
inline std::string text_of(StringView message) {
    const std::string_view text = message.view();
    // With nothing to keep, find_last_not_of gives npos, and npos + 1 wraps to 0, so a blank or
    // empty message becomes an empty string. For `bad` and two line ends, the last kept index is 2
    // and three characters remain.
    return std::string(text.substr(0, text.find_last_not_of(" \n") + 1));
}

// One more owner for an object.
inline Handle<native::Instance> share(native::Instance* instance) {
    // The count goes up first, because the new Handle needs a reference of its own beside the
    // caller's.
    wgpuInstanceAddRef(instance);
    return Handle(instance);
}
inline Handle<native::Device> share(native::Device* device) {
    wgpuDeviceAddRef(device);
    return Handle(device);
}

// Runs the library's callbacks until one of them has set `done`.
inline void wait_for(native::Instance* instance, const bool& done) {
    // `done` refers to the flag that the callback writes, so that flag must outlive the wait.
    // There is no time limit: the callback has to set it on failure as well. If it is already set,
    // no events are processed.
    while (!done) {
        wgpuInstanceProcessEvents(instance);
        if (!done) std::this_thread::yield();
    }
}

}  // namespace qv_gpu::abi
