#pragma once

#include <cstdint>

#include "qv-gpu/gpu.hpp"
#include "qv-scene/screen_shader.hpp"

namespace qv_menu {

// For graphics cards that are programs: the scene in half its size, drawn only when something in it moves.
class KeptPicture {
public:
    KeptPicture(const qv_gpu::Device& device, qv_gpu::TextureFormat format);

    // For a target of this size.
    void resize(std::uint32_t target_width, std::uint32_t target_height);

    const qv_gpu::Texture& picture() const { return picture_; }  // to be drawn on
    void show(const qv_gpu::TextureView& target) const;

    bool is_outdated = true;  // so it is when it has a new size; for the rest, the owner says it

private:
    const qv_gpu::Device& device_;
    qv_gpu::TextureFormat format_;
    qv_gpu::Texture picture_;
    qv_scene::ScreenShader shader_;
    qv_gpu::RenderPipeline enlarge_;
    qv_gpu::Sampler sampler_;
};

}  // namespace qv_menu
