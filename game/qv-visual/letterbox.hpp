#pragma once

#include <cstdint>

#include "qv-gpu/gpu.hpp"

namespace qv_visual {

// The black bars of the cinema, above and below the picture.
class Letterbox {
public:
    Letterbox(const qv_gpu::Device& device, qv_gpu::TextureFormat target);

    // Over what is there. `height_share` is that of one bar.
    void draw(qv_gpu::CommandEncoder& encoder, const qv_gpu::TextureView& target, std::uint32_t width,
              std::uint32_t height, float height_share) const;

    static std::uint32_t bar_height(std::uint32_t picture_height, float height_share);  // pixels

private:
    qv_gpu::RenderPipeline pipeline_;
};

}  // namespace qv_visual
