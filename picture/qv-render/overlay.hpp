#pragma once

#include <cstddef>
#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "qv-gpu/gpu.hpp"
#include "qv-math/area.hpp"

namespace qv_render {

// Two full-screen pictures, drawn on the processor, over a frame: one that covers it and one whose light is added.
class Overlay {
public:
    static std::expected<Overlay, std::string> create(const qv_gpu::Device& device, qv_gpu::TextureFormat target);

    struct Picture {
        std::span<const std::uint8_t> rgba;      // tight rows of red, green, blue and alpha bytes
        std::span<const qv_math::Area> changed;  // since the last upload; nothing else is taken of it
    };
    // `over` is premultiplied by its alpha. Pictures of a new size are taken whole.
    void upload(const qv_gpu::Device& device, std::uint32_t width, std::uint32_t height, const Picture& over,
                const Picture& add);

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
    void write(const qv_gpu::Device& device, const Layer& layer, std::span<const std::uint8_t> rgba,
               const qv_math::Area& area);

    qv_gpu::BindGroupLayout group_layout_;
    qv_gpu::Sampler sampler_;
    qv_gpu::RenderPipeline over_, add_;
    std::optional<Layers> layers_;
    std::vector<std::uint8_t> rows_;  // of an area on its way
};

}  // namespace qv_render
