/*
 * Gives Handle one `release` overload for each native type, so that its destructor finds the
 * matching library function by the pointer's type alone. Handle skips null, so these functions
 * pass on what they get unchecked.
 */
#include "qv-gpu/handle.hpp"

#include "qv-gpu/webgpu_calls.hpp"

namespace qv_gpu::native {

void release(Instance* object) noexcept {
    abi::wgpuInstanceRelease(object);
}
void release(Adapter* object) noexcept {
    abi::wgpuAdapterRelease(object);
}
// Device declares `errors_` before `device_`, so this runs while its share of DeviceErrors still
// stands; the uncaptured-error callback holds only a bare pointer to that.
void release(Device* object) noexcept {
    abi::wgpuDeviceRelease(object);
}
void release(Queue* object) noexcept {
    abi::wgpuQueueRelease(object);
}
void release(Surface* object) noexcept {
    abi::wgpuSurfaceRelease(object);
}
void release(Buffer* object) noexcept {
    abi::wgpuBufferRelease(object);
}
void release(Texture* object) noexcept {
    abi::wgpuTextureRelease(object);
}
void release(TextureView* object) noexcept {
    abi::wgpuTextureViewRelease(object);
}
void release(Sampler* object) noexcept {
    abi::wgpuSamplerRelease(object);
}
void release(ShaderModule* object) noexcept {
    abi::wgpuShaderModuleRelease(object);
}
void release(BindGroupLayout* object) noexcept {
    abi::wgpuBindGroupLayoutRelease(object);
}
void release(BindGroup* object) noexcept {
    abi::wgpuBindGroupRelease(object);
}
void release(PipelineLayout* object) noexcept {
    abi::wgpuPipelineLayoutRelease(object);
}
void release(RenderPipeline* object) noexcept {
    abi::wgpuRenderPipelineRelease(object);
}
void release(CommandEncoder* object) noexcept {
    abi::wgpuCommandEncoderRelease(object);
}
// For a RenderPass, the end call in its destructor has already been made.
void release(RenderPass* object) noexcept {
    abi::wgpuRenderPassEncoderRelease(object);
}
void release(CommandBuffer* object) noexcept {
    abi::wgpuCommandBufferRelease(object);
}

}  // namespace qv_gpu::native
