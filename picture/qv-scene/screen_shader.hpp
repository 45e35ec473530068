#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "qv-gpu/gpu.hpp"

namespace qv_scene {

// An engine's own shader that makes pictures out of pictures: it fills its whole target, with one of several entry
// points. All of them share the layout of their bindings, which are in group 0.
class ScreenShader {
public:
    // `wgsl` holds the fragment entry points. The vertex shader and its struct Corner come from the picture's library.
    ScreenShader(const qv_gpu::Device& device, std::string_view label, std::string_view wgsl,
                 const std::vector<qv_gpu::BindingSlot>& slots);

    qv_gpu::RenderPipeline pipeline(const qv_gpu::Device& device, std::string_view entry, qv_gpu::TextureFormat target,
                                    std::optional<qv_gpu::Blend> blend = {}) const;

    // One render pass. Without `clear` the target keeps what it holds where the shader leaves it out or blends.
    void draw(const qv_gpu::Device& device, qv_gpu::CommandEncoder& encoder, std::string_view label,
              const qv_gpu::RenderPipeline& pipeline, const std::vector<qv_gpu::Binding>& bindings,
              const qv_gpu::TextureView& target, std::optional<qv_gpu::Color> clear = {}) const;

private:
    qv_gpu::ShaderModule module_;
    qv_gpu::BindGroupLayout group_layout_;
    qv_gpu::PipelineLayout layout_;
};

}  // namespace qv_scene
