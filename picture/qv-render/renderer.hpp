#pragma once

#include <cstdint>
#include <expected>
#include <functional>
#include <optional>
#include <string>

#include "qv-gpu/gpu.hpp"
#include "qv-render/targets.hpp"
#include "qv-render/test_frame.hpp"

namespace qv_render {

// The window's surface and the device that draws into it. It lives as long as the window, and takes care of lost and
// resized surfaces.
class Renderer {
public:
    enum class DeviceLimits {
        Modest,  // enough for the test frame, on every adapter
        Full,    // what races and menus need
    };

    struct Options {
        std::uint32_t width = 0, height = 0;  // of the window, pixels
        std::optional<qv_gpu::PresentMode> present_mode;
        DeviceLimits limits = DeviceLimits::Full;
    };

    static std::expected<Renderer, std::string> create(qv_gpu::Surface surface, const qv_gpu::Adapter& adapter,
                                                       const Options& options);

    bool render();  // the test frame; whether it was presented

    // Presents what the callback draws into the view; it submits its own work. Nothing is drawn, without an error,
    // when the window has no area or the surface had to be set up anew. Whether a picture was presented.
    using Draw = std::function<void(const qv_gpu::Device& device, const qv_gpu::TextureView& view)>;
    std::expected<bool, std::string> render_with(const Draw& draw);

    void resize(std::uint32_t width, std::uint32_t height);  // nothing is drawn into a window without an area

    const qv_gpu::Device& device() const { return device_; }  // its errors wait there for take_errors()
    qv_gpu::TextureFormat format() const { return configuration_.format; }
    std::uint32_t width() const { return configuration_.width; }
    std::uint32_t height() const { return configuration_.height; }
    const Caps& caps() const { return caps_; }

private:
    Renderer(qv_gpu::Device device, const Caps& caps, qv_gpu::Surface surface,
             const qv_gpu::SurfaceConfiguration& configuration, TestFrame test_frame);
    void configure();

    qv_gpu::Device device_;
    Caps caps_;
    qv_gpu::Surface surface_;
    qv_gpu::SurfaceConfiguration configuration_;
    bool has_area_ = true;  // a minimised window has none; the surface keeps its size meanwhile
    qv_gpu::Texture depth_;
    TestFrame test_frame_;
};

}  // namespace qv_render
