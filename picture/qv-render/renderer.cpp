/*
 * Sets up a device and a window surface and runs each frame as acquire, draw, present. Creation
 * settles the surface format before anything is built for it, and configuration_ then carries
 * format and size for the surface and the depth texture alike. Resizing and a lost surface both
 * lead back to configure(), while a window without an area skips the frame before a texture is
 * acquired.
 */
#include "qv-render/renderer.hpp"

#include <algorithm>
#include <utility>

namespace qv_render {
namespace {

qv_gpu::DeviceDescription device_description(const qv_gpu::Adapter& adapter, Renderer::DeviceLimits limits) {
    if (limits == Renderer::DeviceLimits::Modest) return {.label = "main"};
    // Masked with what the adapter has, since asking for a feature it lacks makes the device
    // request fail.
    constexpr auto wanted = qv_gpu::Features::TextureCompressionBc | qv_gpu::Features::Float32Filterable;
    return {.label = "main", .features = adapter.features() & wanted, .limits = qv_gpu::WantedLimits::Adapter};
}

}  // namespace

std::expected<Renderer, std::string> Renderer::create(qv_gpu::Surface surface, const qv_gpu::Adapter& adapter,
                                                      const Options& options) {
    auto device = adapter.create_device(device_description(adapter, options.limits));
    if (!device) return std::unexpected("GPU device refused: " + device.error().text);

    // A side of 0 becomes 1 here, and one beyond the device's limit is cut to it, as a surface
    // cannot be configured with either.
    const auto largest = device->limits().texture_2d_side;
    auto configuration = surface.default_configuration(adapter, std::clamp(options.width, 1u, largest),
                                                       std::clamp(options.height, 1u, largest));
    if (!configuration) return std::unexpected("surface incompatible with the adapter");

    const auto abilities = surface.abilities(adapter);
    if (std::ranges::find(abilities.alpha_modes, qv_gpu::AlphaMode::Opaque) != abilities.alpha_modes.end()) {
        configuration->alpha_mode = qv_gpu::AlphaMode::Opaque;
    }
    if (options.present_mode) configuration->present_mode = *options.present_mode;

    // Pictures arrive encoded for the screen, so the surface must not encode them again. One that offers only the
    // sRGB form of its favourite format may have another.
    configuration->format = qv_gpu::without_srgb(configuration->format);
    // A default of Bgra8UnormSrgb has just become Bgra8Unorm. If the surface does not list that,
    // the first plain 8-bit format in its own order is taken.
    if (std::ranges::find(abilities.formats, configuration->format) == abilities.formats.end()) {
        const auto linear = std::ranges::find_if(abilities.formats, [](qv_gpu::TextureFormat format) {
            return format == qv_gpu::TextureFormat::Bgra8Unorm || format == qv_gpu::TextureFormat::Rgba8Unorm;
        });
        if (linear == abilities.formats.end()) return std::unexpected("surface offers only sRGB formats");
        configuration->format = *linear;
    }

    // Has to follow the choice of format, because its pipeline must match the view it draws into.
    auto test_frame = TestFrame::create(*device, configuration->format);
    if (!test_frame) return std::unexpected(test_frame.error());
    return Renderer(std::move(*device), Caps::probe(adapter), std::move(surface), *configuration,
                    std::move(*test_frame));
}

Renderer::Renderer(qv_gpu::Device device, const Caps& caps, qv_gpu::Surface surface,
                   const qv_gpu::SurfaceConfiguration& configuration, TestFrame test_frame)
    : device_(std::move(device)),
      caps_(caps),
      surface_(std::move(surface)),
      configuration_(configuration),
      test_frame_(std::move(test_frame)) {
    // Needs device_, surface_ and configuration_, so it runs once all members are initialised.
    configure();
}

void Renderer::configure() {
    surface_.configure(device_, configuration_);
    // Depth must match the colour view in size. After a lost surface of unchanged size the old
    // texture is kept.
    if (depth_.width() != width() || depth_.height() != height()) depth_ = create_depth(device_, width(), height());
}

// An empty window leaves the configuration as it was. With a limit of 8192, a width of 10000 is
// stored as 8192, so width() may be less than the window's.
void Renderer::resize(std::uint32_t width, std::uint32_t height) {
    has_area_ = width != 0 && height != 0;
    if (!has_area_) return;
    const auto largest = device_.limits().texture_2d_side;
    configuration_.width = std::min(width, largest);
    configuration_.height = std::min(height, largest);
    configure();
}

bool Renderer::render() {
    const auto presented = render_with([&](const qv_gpu::Device& device, const qv_gpu::TextureView& view) {
        test_frame_.draw(device, view, depth_.view());
    });
    // A failed surface and a skipped frame both come out as false, and the error text is dropped.
    return presented.value_or(false);
}

std::expected<bool, std::string> Renderer::render_with(const Draw& draw) {
    if (!has_area_) return false;
    const auto frame = surface_.acquire();
    switch (frame.status) {
        case qv_gpu::SurfaceStatus::Outdated:
        case qv_gpu::SurfaceStatus::Lost:
            // This frame is given up; the next call acquires from the surface as configured here.
            configure();
            return false;
        case qv_gpu::SurfaceStatus::Failed:
            return std::unexpected("no surface texture to be had");
        case qv_gpu::SurfaceStatus::Ok:
        case qv_gpu::SurfaceStatus::Suboptimal:
            break;
    }
    // The callback must have submitted its commands by the time it returns, because the texture is
    // presented right after.
    draw(device_, frame.texture.view());
    surface_.present();
    return true;
}

}  // namespace qv_render
