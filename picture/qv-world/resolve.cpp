/*
 * Measures the brightness of the lit scene on the GPU and draws the picture for the screen from
 * the scene's targets. The measurement shrinks the scene in two passes, first to a small square of
 * cells and then to a single texel, which the final draw binds beside the targets. Measuring has
 * to be encoded before a draw that is to use the brightness of the same frame.
 */
#include "qv-world/resolve.hpp"

#include "qv-world/luminance.wgsl.hpp"
#include "qv-world/resolve.wgsl.hpp"

namespace qv_world {
namespace {

using qv_gpu::ShaderStages;
using qv_gpu::TextureFormat;

// Lets float formats be bound that cannot be filtered; the shaders then cannot use a filtering
// sampler on them.
constexpr qv_gpu::TextureSlot read_by_texel = {.type = qv_gpu::SampleType::UnfilterableFloat};
constexpr std::uint32_t cells_side = 16;

// Needs both usages: the cells are drawn in one pass and read in the next, and the average is read
// by `Resolve`.
qv_gpu::Texture create_luminance(const qv_gpu::Device& device, std::uint32_t side) {
    return device.create_texture({.label = "lum",
                                  .format = TextureFormat::R16Float,
                                  .usage = qv_gpu::TextureUsage::RenderTarget | qv_gpu::TextureUsage::Sampled,
                                  .width = side,
                                  .height = side});
}

}  // namespace

// The pipelines are made from `shader_`, so it must stay declared before them.
Luminance::Luminance(const qv_gpu::Device& device)
    : shader_(device, "lum", wgsl::luminance, {{0, ShaderStages::Fragment, read_by_texel}}),
      cells_pipeline_(shader_.pipeline(device, "fs_cells", TextureFormat::R16Float)),
      average_pipeline_(shader_.pipeline(device, "fs_average", TextureFormat::R16Float)),
      cells_(create_luminance(device, cells_side)),
      average_(create_luminance(device, 1)) {}

void Luminance::encode(const qv_gpu::Device& device, qv_gpu::CommandEncoder& encoder,
                       const qv_scene::Targets& targets) const {
    shader_.draw(device, encoder, "luminance", cells_pipeline_, {{0, &targets.color.view()}}, cells_.view(),
                 qv_gpu::Color{});
    // Reads the cells that the pass above has just written, so the two cannot change places.
    shader_.draw(device, encoder, "luminance", average_pipeline_, {{0, &cells_.view()}}, average_.view(),
                 qv_gpu::Color{});
}

// The slot numbers must agree with the shader and with the bindings in `draw`; slot 3 is the one
// buffer among textures.
Resolve::Resolve(const qv_gpu::Device& device, TextureFormat output)
    : shader_(device, "resolve", wgsl::resolve,
              {{0, ShaderStages::Fragment, read_by_texel},
               {1, ShaderStages::Fragment, read_by_texel},
               {2, ShaderStages::Fragment, read_by_texel},
               {3, ShaderStages::Fragment, qv_gpu::UniformSlot{}},
               {4, ShaderStages::Fragment, read_by_texel},
               {5, ShaderStages::Fragment, read_by_texel}}),
      pipeline_(shader_.pipeline(device, "fs_resolve", output)) {}

void Resolve::draw(const qv_gpu::Device& device, qv_gpu::CommandEncoder& encoder, const qv_scene::Targets& targets,
                   const Luminance& luminance, const qv_gpu::TextureView& output, Shown shown, float key) const {
    // The two unused floats bring the block to 16 bytes.
    const struct {
        Shown shown;
        float key;
        float unused[2] = {};
    } mode = {shown, key};
    // Made anew for each draw, so draws in one encoder can differ in mode and key.
    const qv_gpu::Buffer buffer = device.create_buffer(
        {.label = "mode", .usage = qv_gpu::BufferUsage::Uniform, .contents = qv_gpu::bytes_of(mode)});
    shader_.draw(device, encoder, "resolve", pipeline_,
                 {{0, &targets.g_color_0.view()},
                  {1, &targets.g_color_1.view()},
                  {2, &targets.g_color_2.view()},
                  {3, &buffer},
                  {4, &targets.color.view()},
                  {5, &luminance.average()}},
                 output, qv_gpu::Color{});
}

}  // namespace qv_world
