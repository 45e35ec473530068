// Opens a window and draws with the first GPU that can show a picture there. Without a screen it draws one picture to
// a file.

#include <cstdio>
#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <variant>

#include "qv-base/files.hpp"
#include "qv-base/png.hpp"
#include "qv-gpu/gpu.hpp"
#include "qv-window/window.hpp"

namespace {

constexpr const char* triangle_shader = R"(
@vertex fn place(@builtin(vertex_index) corner: u32) -> @builtin(position) vec4f {
    let x = array(0.0, -0.6, 0.6);
    let y = array(0.6, -0.6, -0.6);
    return vec4f(x[corner], y[corner], 0.0, 1.0);
}
@fragment fn paint() -> @location(0) vec4f { return vec4f(0.95, 0.45, 0.1, 1.0); }
)";

std::expected<qv_gpu::RenderPipeline, qv_gpu::Error> create_triangle(const qv_gpu::Device& device,
                                                                     qv_gpu::TextureFormat format) {
    const auto shader = device.create_shader_module("triangle", triangle_shader);
    if (!shader) return std::unexpected(shader.error());
    return device.create_render_pipeline({.label = "triangle",
                                          .vertex = {.module = &*shader},
                                          .fragment = qv_gpu::ShaderEntry{.module = &*shader},
                                          .targets = {{.format = format}}});
}

void draw_triangle(const qv_gpu::Device& device, const qv_gpu::RenderPipeline& triangle,
                   const qv_gpu::TextureView& target) {
    auto encoder = device.create_encoder("frame");
    {
        auto pass = encoder.begin_pass(
            {.label = "triangle", .colors = {{.view = &target, .clear = qv_gpu::Color{0.02, 0.03, 0.08, 1.0}}}});
        pass.set_pipeline(triangle);
        pass.draw(3);
    }
    device.submit(std::move(encoder));
}

int fail(const std::string& text) {
    std::fprintf(stderr, "qv-native: %s\n", text.c_str());
    return 1;
}

// The window as the GPU layer names it, or nothing where there is nothing to draw on.
std::optional<qv_gpu::NativeWindow> to_gpu(const qv_window::NativeHandle& handle) {
    if (const auto* x = std::get_if<qv_window::XlibHandle>(&handle)) return qv_gpu::X11Window{x->display, x->window};
    if (const auto* wayland = std::get_if<qv_window::WaylandHandle>(&handle)) {
        return qv_gpu::WaylandWindow{wayland->display, wayland->surface};
    }
    if (const auto* windows = std::get_if<qv_window::WindowsHandle>(&handle)) {
        return qv_gpu::WindowsWindow{windows->hinstance, windows->hwnd};
    }
    return std::nullopt;
}

class TriangleWindow final : public qv_window::Handler {
public:
    void resumed(qv_window::EventLoop& loop) override {
        if (const auto opened = open(loop); !opened) {
            error = opened.error();
            loop.exit();
        }
    }
    void resized(qv_window::Size) override {
        configure();
        window_->request_redraw();
    }
    void close_requested(qv_window::EventLoop& loop) override { loop.exit(); }
    void redraw_requested(qv_window::EventLoop&) override {
        const auto frame = surface_->acquire();
        if (frame.texture) {
            draw_triangle(*device_, triangle_, frame.texture.view());
            surface_->present();
        } else {
            configure();
        }
        window_->request_redraw();
    }
    void key_changed(qv_window::Key, bool) override {}

    std::optional<std::string> error;

private:
    std::expected<void, std::string> open(qv_window::EventLoop& loop) {
        auto window = loop.create_window({.title = "Quorzen", .inner_size = {}});
        if (!window) return std::unexpected(window.error().text);
        window_ = std::move(*window);

        const auto native = to_gpu(window_->native_handle());
        if (!native) return std::unexpected("the window system offers nothing to draw on");
        auto surface = instance_.create_surface(*native);
        if (!surface) return std::unexpected(surface.error().text);
        surface_.emplace(std::move(*surface));

        for (auto& adapter : instance_.adapters()) {
            const auto [width, height] = window_->inner_size();
            const auto configuration = surface_->default_configuration(adapter, width, height);
            if (!configuration) continue;
            auto device = adapter.create_device({.label = "main"});
            if (!device) return std::unexpected(device.error().text);
            device_.emplace(std::move(*device));
            configuration_ = *configuration;
            auto triangle = create_triangle(*device_, configuration_.format);
            if (!triangle) return std::unexpected(triangle.error().text);
            triangle_ = std::move(*triangle);
            std::printf("%s\n", qv_gpu::describe(adapter.info()).c_str());
            configure();
            window_->request_redraw();
            return {};
        }
        return std::unexpected("no GPU can draw into the window");
    }

    void configure() {
        const auto [width, height] = window_->inner_size();
        configuration_.width = width;
        configuration_.height = height;
        if (width > 0 && height > 0) surface_->configure(*device_, configuration_);
    }

    std::unique_ptr<qv_window::Window> window_;
    qv_gpu::Instance instance_;
    std::optional<qv_gpu::Device> device_;
    std::optional<qv_gpu::Surface> surface_;
    qv_gpu::SurfaceConfiguration configuration_;
    qv_gpu::RenderPipeline triangle_;
};

constexpr const char* picture_name = "qv-native.png";

std::expected<void, std::string> draw_picture() {
    const qv_gpu::Instance instance;
    const auto adapters = instance.adapters();
    if (adapters.empty()) return std::unexpected("no GPU");
    const auto device = adapters.front().create_device({.label = "main"});
    if (!device) return std::unexpected(device.error().text);
    const auto target =
        device->create_texture({.label = "picture",
                                .usage = qv_gpu::TextureUsage::RenderTarget | qv_gpu::TextureUsage::CopySource,
                                .width = 1280,
                                .height = 720});
    const auto triangle = create_triangle(*device, target.format());
    if (!triangle) return std::unexpected(triangle.error().text);
    draw_triangle(*device, *triangle, target.view());
    const auto pixels = device->read_rgba8(target);
    if (!pixels) return std::unexpected(pixels.error().text);
    const auto written = qv_base::write_file(picture_name, qv_base::encode_png(1280, 720, *pixels));
    if (!written) return std::unexpected(written.error().message());
    return {};
}

}  // namespace

int main() {
    const auto loop = qv_window::open_event_loop();
    if (!loop) {
        std::printf("qv-native: no screen (%s); drawing to %s\n", loop.error().text.c_str(), picture_name);
        const auto drawn = draw_picture();
        return drawn ? 0 : fail(drawn.error());
    }
    TriangleWindow window;
    (*loop)->run(window);
    return window.error ? fail(*window.error) : 0;
}
