/*
 * Keeps two textures of the frame's size and blends them over a finished frame. `create` makes
 * what does not depend on the size, `upload` makes or refreshes the textures, and `draw` lays
 * first the covering picture and then the added light over the target. Between uploads the
 * textures keep their contents, so a frame without changes needs only `draw`.
 */
#include "qv-render/overlay.hpp"

#include <algorithm>
#include <utility>

#include "qv-base/fatal.hpp"
#include "qv-render/full_screen.hpp"
#include "qv-render/overlay.wgsl.hpp"

namespace qv_render {
namespace {

// The target's alpha stays as it was: source x 0 + target x 1.
constexpr qv_gpu::BlendEquation keep_target{.source = qv_gpu::BlendFactor::Zero, .target = qv_gpu::BlendFactor::One};
constexpr qv_gpu::Blend cover{.color = {.target = qv_gpu::BlendFactor::OneMinusSourceAlpha}, .alpha = keep_target};
constexpr qv_gpu::Blend add_light{.color = {.target = qv_gpu::BlendFactor::One}, .alpha = keep_target};

}  // namespace

std::expected<Overlay, std::string> Overlay::create(const qv_gpu::Device& device, qv_gpu::TextureFormat target) {
    using namespace qv_gpu;
    const auto shader = device.create_shader_module("overlay.wgsl", on_full_screen(wgsl::overlay));
    if (!shader) return std::unexpected(shader.error().text);

    Overlay overlay;
    // The binding numbers must agree with the groups made in `create_layer` and with the shader.
    overlay.group_layout_ = device.create_bind_group_layout(
        "overlay", {{0, ShaderStages::Fragment, SamplerSlot{}}, {1, ShaderStages::Fragment, TextureSlot{}}});
    overlay.sampler_ = device.create_sampler({.label = "overlay"});
    const auto layout = device.create_pipeline_layout("overlay", {&overlay.group_layout_});
    // The two pipelines differ in nothing but label and blending, so either layer's group fits
    // both.
    const auto create_pipeline = [&](const char* label, const Blend& blend) {
        return device.create_render_pipeline({.label = label,
                                              .layout = &layout,
                                              .vertex = {.module = &*shader, .function = "vs"},
                                              .fragment = ShaderEntry{.module = &*shader, .function = "fs"},
                                              .targets = {{.format = target, .blend = blend}}});
    };
    auto over = create_pipeline("overlay_over", cover);
    if (!over) return std::unexpected(over.error().text);
    auto add = create_pipeline("overlay_add", add_light);
    if (!add) return std::unexpected(add.error().text);
    overlay.over_ = std::move(*over);
    overlay.add_ = std::move(*add);
    return overlay;
}

Overlay::Layer Overlay::create_layer(const qv_gpu::Device& device, std::uint32_t width, std::uint32_t height) const {
    Layer layer{.texture = device.create_texture({.label = "overlay_layer", .width = width, .height = height})};
    // The group refers to this very texture, so the two are made and replaced together.
    layer.group =
        device.create_bind_group("overlay_layer", group_layout_, {{0, &sampler_}, {1, &layer.texture.view()}});
    return layer;
}

// Packs the rows of one area tightly and sends them. The area must lie within the picture. In a
// picture 100 wide, an area at (10, 2) of 5 x 3 starts at byte 2 x 400 + 40 = 840 and takes three
// rows of 20 bytes.
void Overlay::write(const qv_gpu::Device& device, const Layer& layer, std::span<const std::uint8_t> rgba,
                    const qv_math::Area& area) {
    const std::size_t row_bytes = std::size_t{layer.texture.width()} * 4, area_bytes = std::size_t(area.width) * 4;
    // The buffer is a member so that its memory serves again for later areas.
    rows_.resize(area_bytes * area.height);
    for (int row = 0; row < area.height; ++row) {
        const auto from = rgba.subspan((area.y + row) * row_bytes + std::size_t(area.x) * 4, area_bytes);
        std::ranges::copy(from, rows_.begin() + row * area_bytes);
    }
    device.write_texture(layer.texture, std::as_bytes(std::span(rows_)),
                         {.x = static_cast<std::uint32_t>(area.x),
                          .y = static_cast<std::uint32_t>(area.y),
                          .width = static_cast<std::uint32_t>(area.width),
                          .height = static_cast<std::uint32_t>(area.height)});
}

void Overlay::upload(const qv_gpu::Device& device, std::uint32_t width, std::uint32_t height, const Picture& over,
                     const Picture& add) {
    // Widened before multiplying, so that large sizes do not overflow 32 bits.
    const auto size = std::uint64_t{width} * height * 4;
    if (over.rgba.size() != size || add.rgba.size() != size) qv_base::fatal("overlay pictures of the wrong size");
    // Looking at one layer is enough, as both are created together with the same size.
    if (!layers_ || layers_->over.texture.width() != width || layers_->over.texture.height() != height) {
        layers_ = Layers{create_layer(device, width, height), create_layer(device, width, height)};
        // New textures hold nothing of the earlier pictures, so the lists of changed areas are not
        // enough here.
        device.write_texture(layers_->over.texture, std::as_bytes(over.rgba));
        device.write_texture(layers_->add.texture, std::as_bytes(add.rgba));
        return;
    }
    for (const qv_math::Area& area : over.changed) write(device, layers_->over, over.rgba, area);
    for (const qv_math::Area& area : add.changed) write(device, layers_->add, add.rgba, area);
}

void Overlay::draw(qv_gpu::CommandEncoder& encoder, const qv_gpu::TextureView& target) const {
    if (!layers_) return;
    // No clear colour is given, as the frame below has to remain visible.
    auto pass = encoder.begin_pass({.label = "overlay", .colors = {{.view = &target}}});
    pass.set_pipeline(over_);
    pass.set_bind_group(0, layers_->over.group);
    pass.draw(3);
    // The light comes second; drawn first, it would be dimmed by the covering picture.
    pass.set_pipeline(add_);
    pass.set_bind_group(0, layers_->add.group);
    pass.draw(3);
}

}  // namespace qv_render
