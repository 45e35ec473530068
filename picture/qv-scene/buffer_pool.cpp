#include "qv-scene/buffer_pool.hpp"

namespace qv_scene {

BufferPool::Place BufferPool::add(const qv_gpu::Device& device, std::span<const std::uint8_t> elements,
                                  std::uint32_t element_size) {
    constexpr std::size_t enough = 64 << 20;  // every GPU takes buffers of this size
    if (!filling_.empty() && filling_.size() + elements.size() > enough) finish(device);

    // An element starts at a multiple of its size: then its number leads to it.
    const std::size_t first = (filling_.size() + element_size - 1) / element_size;
    filling_.resize(first * element_size);
    filling_.insert(filling_.end(), elements.begin(), elements.end());
    return {static_cast<std::uint32_t>(buffers_.size()), static_cast<std::uint32_t>(first)};
}

void BufferPool::finish(const qv_gpu::Device& device) {
    buffers_.push_back(
        device.create_buffer({.label = label_, .usage = usage_, .contents = std::as_bytes(std::span(filling_))}));
    filling_ = std::vector<std::uint8_t>();  // {} would keep the memory
}

}  // namespace qv_scene
