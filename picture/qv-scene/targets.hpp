#pragma once

#include <cstdint>

#include "qv-gpu/gpu.hpp"

namespace qv_scene {

// The pictures that the scene passes draw into. A window that changes its size needs new ones.
struct Targets {
    Targets(const qv_gpu::Device& device, std::uint32_t target_width, std::uint32_t target_height);

    std::uint32_t width;
    std::uint32_t height;
    qv_gpu::Texture g_color_0;  // RGBA8; what these three hold is agreed between the game's shaders
    qv_gpu::Texture g_color_1;
    qv_gpu::Texture g_color_2;
    qv_gpu::Texture g_depth;       // Depth24PlusStencil8, of the G-buffer and the forward passes
    qv_gpu::Texture color;         // RGBA16Float: the lit scene
    qv_gpu::Texture depth_linear;  // R32Float: a copy of the depth that shaders can read, made by the lighting pass
};

// The part of the targets that is drawn into, as fractions of their size.
struct Viewport {
    float x = 0, y = 0, width = 1, height = 1;
};

}  // namespace qv_scene
