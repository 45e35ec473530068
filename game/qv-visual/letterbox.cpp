/*
 * Paints two opaque black bars over a picture. The shader fills whatever it reaches, and the
 * scissor rectangle alone keeps it to the rows of a bar. The pipeline is built once, for one
 * texture format, so `draw` needs a target of that format.
 */
#include "qv-visual/letterbox.hpp"

#include <cmath>

#include "qv-base/fatal.hpp"
#include "qv-base/numbers.hpp"
#include "qv-render/full_screen.hpp"

namespace qv_visual {

Letterbox::Letterbox(const qv_gpu::Device& device, qv_gpu::TextureFormat target) {
    const auto module = device.create_shader_module(
        "letterbox",
        qv_render::on_full_screen("@fragment fn fs() -> @location(0) vec4f { return vec4f(0, 0, 0, 1); }"));
    if (!module) qv_base::fatal(module.error().text);  // the text is the engine's own
    auto pipeline = device.create_render_pipeline({.label = "letterbox",
                                                   .vertex = {&*module, "vs"},
                                                   .fragment = qv_gpu::ShaderEntry{&*module, "fs"},
                                                   .targets = {{.format = target}}});
    if (!pipeline) qv_base::fatal(pipeline.error().text);
    pipeline_ = std::move(*pipeline);
}

// Rounds to the nearest whole pixel: 1080 rows with a share of 0.12 give 129.6, so 130.
std::uint32_t Letterbox::bar_height(std::uint32_t picture_height, float height_share) {
    return qv_base::to_int<std::uint32_t>(std::round(static_cast<float>(picture_height) * height_share));
}

void Letterbox::draw(qv_gpu::CommandEncoder& encoder, const qv_gpu::TextureView& target, std::uint32_t width,
                     std::uint32_t height, float height_share) const {
    const std::uint32_t bar = bar_height(height, height_share);
    // A bar higher than the picture would make the unsigned `height - bar` below wrap round to a
    // huge row number.
    if (bar == 0 || bar > height) return;
    qv_gpu::RenderPass pass = encoder.begin_pass({.label = "letterbox", .colors = {{.view = &target}}});
    pass.set_pipeline(pipeline_);
    // With 1080 rows and a bar of 130 the bars start at rows 0 and 950.
    for (const std::uint32_t top : {0u, height - bar}) {
        pass.set_scissor(0, top, width, bar);
        pass.draw(3);
    }
}

}  // namespace qv_visual
