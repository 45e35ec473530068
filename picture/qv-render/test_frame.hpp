#pragma once

#include <cstdint>
#include <expected>
#include <string>

#include "qv-gpu/gpu.hpp"

namespace qv_render {

// A triangle on a dark ground: what is shown when there is neither a race nor a menu.
class TestFrame {
public:
    static std::expected<TestFrame, std::string> create(const qv_gpu::Device& device, qv_gpu::TextureFormat target);

    void draw(const qv_gpu::Device& device, const qv_gpu::TextureView& target, const qv_gpu::TextureView& depth) const;

private:
    explicit TestFrame(qv_gpu::RenderPipeline triangle) : triangle_(std::move(triangle)) {}

    qv_gpu::RenderPipeline triangle_;
};

qv_gpu::Texture create_depth(const qv_gpu::Device& device, std::uint32_t width, std::uint32_t height);

}  // namespace qv_render
