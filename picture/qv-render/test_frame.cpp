/*
 * Draws one triangle over a cleared ground with its own pipeline. create compiles the shader and
 * builds the pipeline, handing back the error text of whichever step fails first. draw then
 * records one pass, submits it itself and keeps nothing between calls. The caller owns the colour
 * and depth textures, and create_depth makes a depth texture in the format that the pipeline
 * declares.
 */
#include "qv-render/test_frame.hpp"

#include <utility>

#include "qv-render/triangle.wgsl.hpp"

namespace qv_render {
namespace {

// Shared by the pipeline and create_depth, as WebGPU accepts a pipeline only in a pass whose depth
// attachment has the same format.
constexpr qv_gpu::TextureFormat depth_format = qv_gpu::TextureFormat::Depth32Float;

}  // namespace

std::expected<TestFrame, std::string> TestFrame::create(const qv_gpu::Device& device, qv_gpu::TextureFormat target) {
    const auto shader = device.create_shader_module("triangle.wgsl", wgsl::triangle);
    if (!shader) return std::unexpected(shader.error().text);
    auto triangle = device.create_render_pipeline(
        {.label = "triangle",
         .vertex = {.module = &*shader, .function = "vs"},
         .depth = qv_gpu::DepthState{.format = depth_format, .compare = qv_gpu::Compare::Always, .write = false},
         .fragment = qv_gpu::ShaderEntry{.module = &*shader, .function = "fs"},
         .targets = {{.format = target}}});
    if (!triangle) return std::unexpected(triangle.error().text);
    return TestFrame(std::move(*triangle));
}

void TestFrame::draw(const qv_gpu::Device& device, const qv_gpu::TextureView& target,
                     const qv_gpu::TextureView& depth) const {
    auto encoder = device.create_encoder("test frame");
    {
        // The pass lives in this inner block so that it has ended before the encoder is submitted.
        auto pass = encoder.begin_pass({.label = "triangle",
                                        .colors = {{.view = &target, .clear = qv_gpu::Color{0.02, 0.03, 0.08, 1.0}}},
                                        .depth = qv_gpu::DepthTarget{.view = &depth, .clear = 1.0f}});
        pass.set_pipeline(triangle_);
        pass.draw(3);
    }
    device.submit(std::move(encoder));
}

qv_gpu::Texture create_depth(const qv_gpu::Device& device, std::uint32_t width, std::uint32_t height) {
    return device.create_texture({.label = "depth",
                                  .format = depth_format,
                                  .usage = qv_gpu::TextureUsage::RenderTarget,
                                  .width = width,
                                  .height = height});
}

}  // namespace qv_render
