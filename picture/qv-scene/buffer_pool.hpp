#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "qv-gpu/gpu.hpp"

namespace qv_scene {

// The vertices or indices of many models in few large buffers, so that draws seldom have to change them.
class BufferPool {
public:
    BufferPool(std::string_view label, qv_gpu::BufferUsage usage) : label_(label), usage_(usage) {}

    struct Place {
        std::uint32_t buffer = 0;
        std::uint32_t first = 0;  // number of the first element, counted in elements of this size
    };
    Place add(const qv_gpu::Device& device, std::span<const std::uint8_t> elements, std::uint32_t element_size);

    // Hands the last buffer to the GPU. Before this, none may be drawn.
    void finish(const qv_gpu::Device& device);

    const qv_gpu::Buffer& operator[](std::uint32_t buffer) const { return buffers_[buffer]; }

private:
    std::string_view label_;
    qv_gpu::BufferUsage usage_;
    std::vector<std::uint8_t> filling_;  // what becomes the next buffer
    std::vector<qv_gpu::Buffer> buffers_;
};

}  // namespace qv_scene
