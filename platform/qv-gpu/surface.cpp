/*
 * Ties a native window to the GPU: makes a surface for it, picks a configuration and hands out a
 * texture for each frame. A surface must be configured before the first acquire, because acquire
 * describes the library's texture by the stored configuration. Each frame then goes through
 * acquire, drawing and present. An acquire that yields nothing to draw into returns its status
 * with an empty texture, and the caller decides how to go on.
 */
#include "qv-gpu/surface.hpp"

#include <algorithm>

#include "qv-gpu/adapter.hpp"
#include "qv-gpu/webgpu_calls.hpp"

namespace qv_gpu {
namespace {

// Values without a case, 3 among them, become Failed, so that acquire treats an unknown status as
// a frame without a texture.
SurfaceStatus status_of(std::uint32_t library_status) {
    switch (library_status) {
        case 1:
            return SurfaceStatus::Ok;
        case 2:
            return SurfaceStatus::Suboptimal;
        case 4:
            return SurfaceStatus::Outdated;
        case 5:
            return SurfaceStatus::Lost;
        default:
            return SurfaceStatus::Failed;
    }
}

}  // namespace

std::expected<Surface, Error> Instance::create_surface(const NativeWindow& window) const {
    // Works for each kind of window source, as all have a `chain` member. The sources passed in
    // below are temporaries that live until the call ends, which is as long as the descriptor
    // points to them.
    const auto create = [&](const auto& source) {
        const abi::SurfaceDescriptor descriptor{.next = &source.chain};
        return abi::wgpuInstanceCreateSurface(get(), &descriptor);
    };
    native::Surface* surface = nullptr;
    if (const auto* x11 = std::get_if<X11Window>(&window)) {
        surface = create(abi::SurfaceSourceX11{.display = x11->display, .window = x11->window});
    } else if (const auto* wayland = std::get_if<WaylandWindow>(&window)) {
        surface = create(abi::SurfaceSourceWayland{.display = wayland->display, .surface = wayland->surface});
    } else if (const auto* windows = std::get_if<WindowsWindow>(&window)) {
        surface = create(abi::SurfaceSourceWindows{.instance = windows->instance, .window = windows->window});
    }
    // Null either because the variant holds none of the three window kinds or because the library
    // made no surface.
    if (!surface) return std::unexpected(Error{"the GPU library cannot draw into this kind of window"});
    return Surface(surface);
}

// Takes the first format that is sRGB or has an sRGB twin, and returns it as offered, not
// converted. If a floating-point format comes before Rgba8Unorm, the latter is chosen; if nothing
// matches, the first one is. `offered` must not be empty.
TextureFormat preferred_format(std::span<const TextureFormat> offered) {
    const auto ordinary =
        std::ranges::find_if(offered, [](TextureFormat format) { return is_srgb(with_srgb(format)); });
    return ordinary == offered.end() ? offered.front() : *ordinary;
}

SurfaceAbilities Surface::abilities(const Adapter& adapter) const {
    abi::SurfaceCapabilities raw;
    // Failure gives empty lists, which default_configuration turns into nullopt.
    if (abi::wgpuSurfaceGetCapabilities(surface_.get(), adapter.get(), &raw) != abi::success) return {};
    SurfaceAbilities abilities{.formats = {raw.formats, raw.formats + raw.format_count},
                               .present_modes = {raw.present_modes, raw.present_modes + raw.present_mode_count},
                               .alpha_modes = {raw.alpha_modes, raw.alpha_modes + raw.alpha_mode_count},
                               .usages = raw.usages};
    // The arrays belong to the library, so they are freed only after the vectors have copied them.
    abi::wgpuSurfaceCapabilitiesFreeMembers(raw);
    return abilities;
}

std::optional<SurfaceConfiguration> Surface::default_configuration(const Adapter& adapter, std::uint32_t width,
                                                                   std::uint32_t height) const {
    const SurfaceAbilities offered = abilities(adapter);
    // Both lists are checked because front() is called on each below.
    if (offered.formats.empty() || offered.alpha_modes.empty()) return std::nullopt;
    // Every surface has Fifo.
    return SurfaceConfiguration{.format = preferred_format(offered.formats),
                                .width = width,
                                .height = height,
                                .present_mode = PresentMode::Fifo,
                                .alpha_mode = offered.alpha_modes.front()};
}

// Must be called again when the window's size changes, since acquire takes the width and height of
// its textures from here.
void Surface::configure(const Device& device, const SurfaceConfiguration& configuration) {
    configuration_ = configuration;
    const abi::SurfaceConfiguration raw{.device = device.get(),
                                        .format = configuration.format,
                                        .usage = configuration.usage,
                                        .width = configuration.width,
                                        .height = configuration.height,
                                        .alpha_mode = configuration.alpha_mode,
                                        .present_mode = configuration.present_mode};
    abi::wgpuSurfaceConfigure(surface_.get(), &raw);
    device_ = abi::share(device.get());
}

SurfaceFrame Surface::acquire() const {
    abi::SurfaceTexture raw;
    abi::wgpuSurfaceGetCurrentTexture(surface_.get(), &raw);
    const SurfaceStatus status = status_of(raw.status);
    // A suboptimal texture can still be drawn into and shown, so it is passed on with its status.
    if (status != SurfaceStatus::Ok && status != SurfaceStatus::Suboptimal) {
        Handle<native::Texture>{raw.texture};  // not drawn into
        return {.status = status, .texture = {}};
    }
    // The configured usage also decides whether the Texture makes a view of itself; depth and mip
    // levels keep their default of 1.
    return {.status = status,
            .texture = Texture(raw.texture, {.label = "surface",
                                             .format = configuration_.format,
                                             .usage = configuration_.usage,
                                             .width = configuration_.width,
                                             .height = configuration_.height})};
}

// Shows the texture last acquired, so the commands that draw into it must have been submitted
// before.
void Surface::present() const {
    abi::wgpuSurfacePresent(surface_.get());
}

}  // namespace qv_gpu
