#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <utility>
#include <variant>
#include <vector>

#include "qv-gpu/handle.hpp"
#include "qv-gpu/resources.hpp"

namespace qv_gpu {

class Adapter;
class Device;

// The window system's own names of a window.
struct X11Window {
    void* display = nullptr;
    std::uint64_t window = 0;
};
struct WaylandWindow {
    void* display = nullptr;
    void* surface = nullptr;
};
struct WindowsWindow {
    void* instance = nullptr;
    void* window = nullptr;
};
using NativeWindow = std::variant<X11Window, WaylandWindow, WindowsWindow>;

enum class PresentMode : std::uint32_t { Fifo = 1, FifoRelaxed = 2, Immediate = 3, Mailbox = 4 };
enum class AlphaMode : std::uint32_t { Auto = 0, Opaque = 1, Premultiplied = 2, Unpremultiplied = 3, Inherit = 4 };

// What a surface offers with one adapter. The first alpha mode is the preferred one; all lists are empty where the
// adapter cannot present to the surface.
struct SurfaceAbilities {
    std::vector<TextureFormat> formats;
    std::vector<PresentMode> present_modes;
    std::vector<AlphaMode> alpha_modes;
    TextureUsage usages = TextureUsage::None;
};

// The first format for ordinary pictures, of those that a surface offers: those for HDR pictures may come before it.
TextureFormat preferred_format(std::span<const TextureFormat> offered);

struct SurfaceConfiguration {
    TextureFormat format = TextureFormat::Bgra8Unorm;
    std::uint32_t width = 0;  // pixels, at least 1
    std::uint32_t height = 0;
    PresentMode present_mode = PresentMode::Fifo;
    AlphaMode alpha_mode = AlphaMode::Auto;
    TextureUsage usage = TextureUsage::RenderTarget;
};

enum class SurfaceStatus {
    Ok,
    Suboptimal,  // the frame can be drawn, but the surface should be configured anew
    Outdated,    // to be configured anew
    Lost,        // the same
    Failed,      // timed out, out of memory or never configured
};

struct SurfaceFrame {
    SurfaceStatus status = SurfaceStatus::Failed;
    Texture texture;  // only with Ok and Suboptimal; to be let go before the next frame is acquired
};

class Surface {
public:
    explicit Surface(native::Surface* object) : surface_(object) {}
    Surface(Surface&&) noexcept = default;
    Surface& operator=(Surface&& other) noexcept {
        std::swap(device_, other.device_);
        std::swap(surface_, other.surface_);
        std::swap(configuration_, other.configuration_);
        return *this;
    }

    SurfaceAbilities abilities(const Adapter& adapter) const;
    // The preferred format and modes, or nothing where the adapter cannot present to this surface.
    std::optional<SurfaceConfiguration> default_configuration(const Adapter& adapter, std::uint32_t width,
                                                              std::uint32_t height) const;

    void configure(const Device& device, const SurfaceConfiguration& configuration);
    SurfaceFrame acquire() const;
    void present() const;  // shows the frame that was acquired last, once its work is submitted

private:
    // The device that the surface is configured for must be let go after the surface.
    Handle<native::Device> device_;
    Handle<native::Surface> surface_;
    SurfaceConfiguration configuration_;
};

}  // namespace qv_gpu
