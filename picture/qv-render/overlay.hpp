#pragma once

#include <cstddef>
#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>

#include "qv-gpu/gpu.hpp"

namespace qv_render {

// Two full-screen pictures, drawn on the processor, over a frame: one that covers it and one whose light is added.
class Overlay {
public:
    static std::expected<Overlay, std::string> create(const qv_gpu::Device& device, qv_gpu::TextureFormat target);

    // Both pictures are tight rows of red, green, blue and alpha bytes; `over` is premultiplied by its alpha.
    void upload(const qv_gpu::Device& device, std::uint32_t width, std::uint32_t height,
                std::span<const std::byte> over, std::span<const std::byte> add);

    // Nothing before the first upload.
    void draw(qv_gpu::CommandEncoder& encoder, const qv_gpu::TextureView& target) const;

private:
    struct Layer {
        qv_gpu::Texture texture;
        qv_gpu::BindGroup group;
    };
    struct Layers {
        Layer over, add;
    };

    Overlay() = default;
    Layer create_layer(const qv_gpu::Device& device, std::uint32_t width, std::uint32_t height) const;

    qv_gpu::BindGroupLayout group_layout_;
    qv_gpu::Sampler sampler_;
    qv_gpu::RenderPipeline over_, add_;
    std::optional<Layers> layers_;
};

}  // namespace qv_render
