/*
 * Keeps a picture at half the target's width and height and draws it onto the target with a
 * fragment shader. There is no texture until resize has made one, so that call comes first; then
 * the owner draws on the picture, and show puts it on the target without changing it.
 */
#include "qv-menu/kept_picture.hpp"

#include <algorithm>

#include "qv-menu/kept_picture.wgsl.hpp"

namespace qv_menu {

KeptPicture::KeptPicture(const qv_gpu::Device& device, qv_gpu::TextureFormat format)
    : device_(device),
      format_(format),
      shader_(device, "kept picture", wgsl::kept_picture,
              {{0, qv_gpu::ShaderStages::Fragment, qv_gpu::TextureSlot{}},
               {1, qv_gpu::ShaderStages::Fragment, qv_gpu::SamplerSlot{}}}),
      enlarge_(shader_.pipeline(device, "fs_enlarge", format)),
      sampler_(device.create_sampler({.label = "kept picture"})) {}

void KeptPicture::resize(std::uint32_t target_width, std::uint32_t target_height) {
    // Halves are rounded down but stay at least 1: a target of 1281 by 1 gets a picture of 640 by
    // 1.
    const std::uint32_t width = std::max(target_width / 2, 1u), height = std::max(target_height / 2, 1u);
    if (picture_ && picture_.width() == width && picture_.height() == height) return;
    picture_ = device_.create_texture({.label = "kept picture",
                                       .format = format_,
                                       .usage = qv_gpu::TextureUsage::RenderTarget | qv_gpu::TextureUsage::Sampled,
                                       .width = width,
                                       .height = height});
    // The new texture holds nothing of the old picture, so it must be drawn before it is shown.
    is_outdated = true;
}

void KeptPicture::show(const qv_gpu::TextureView& target) const {
    qv_gpu::CommandEncoder encoder = device_.create_encoder("kept picture");
    shader_.draw(device_, encoder, "kept picture", enlarge_, {{0, &picture_.view()}, {1, &sampler_}}, target,
                 qv_gpu::Color{});
    device_.submit(std::move(encoder));
}

}  // namespace qv_menu
