/*
 * Creates all textures of a picture through one helper, so that they share size and usage and
 * differ only in label and format.
 */
#include "qv-scene/targets.hpp"

#include <string_view>

namespace qv_scene {
namespace {

qv_gpu::Texture create(const qv_gpu::Device& device, std::string_view label, qv_gpu::TextureFormat format,
                       std::uint32_t width, std::uint32_t height) {
    using enum qv_gpu::TextureUsage;
    // CopySource lets a texture be read back. CopyTarget is left out, so nothing can be uploaded
    // into these textures.
    return device.create_texture({.label = label,
                                  .format = format,
                                  .usage = RenderTarget | Sampled | CopySource,
                                  .width = width,
                                  .height = height});
}

}  // namespace

// The struct declares width and height before the textures, so they are set first and the
// initialisers below may read them.
Targets::Targets(const qv_gpu::Device& device, std::uint32_t target_width, std::uint32_t target_height)
    : width(target_width),
      height(target_height),
      g_color_0(create(device, "g_color_0", qv_gpu::TextureFormat::Rgba8Unorm, width, height)),
      g_color_1(create(device, "g_color_1", qv_gpu::TextureFormat::Rgba8Unorm, width, height)),
      g_color_2(create(device, "g_color_2", qv_gpu::TextureFormat::Rgba8Unorm, width, height)),
      g_depth(create(device, "g_depth", qv_gpu::TextureFormat::Depth24PlusStencil8, width, height)),
      color(create(device, "color", qv_gpu::TextureFormat::Rgba16Float, width, height)),
      depth_linear(create(device, "depth_linear", qv_gpu::TextureFormat::R32Float, width, height)) {}

}  // namespace qv_scene
