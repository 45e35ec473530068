#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "frame-host/display.hpp"
#include "qv-display/adapter.hpp"
#include "qv-display/rate.hpp"
#include "qv-gpu/gpu.hpp"
#include "qv-native/args.hpp"
#include "qv-native/frame_record.hpp"
#include "qv-render/renderer.hpp"
#include "qv-settings/model.hpp"
#include "qv-settings/screen.hpp"
#include "qv-window/window.hpp"

namespace qv_native {

class Host;

// The program in its window: sets up the display when the window can be opened, then runs one frame for every redraw.
class App final : public qv_window::Handler {
public:
    struct Request {
        sandbox::Args args;
        qv_display::RateSetting rate;
        qv_display::Pref adapter;
        std::optional<std::uint32_t> frame_limit;
        qv_settings::Settings settings;
    };

    explicit App(Request request);
    ~App() override;

    void resumed(qv_window::EventLoop& loop) override;
    void resized(qv_window::Size inner_size) override;
    void close_requested(qv_window::EventLoop& loop) override;
    void redraw_requested(qv_window::EventLoop& loop) override;
    void key_changed(qv_window::Key key, bool pressed) override;

    int exit_status() const { return exit_status_; }

private:
    std::expected<void, std::string> start(qv_window::EventLoop& loop);
    std::expected<std::unique_ptr<qv_window::Window>, std::string> open_window(qv_window::EventLoop& loop) const;
    std::expected<qv_gpu::Adapter, std::string> choose_adapter(const qv_gpu::Instance& instance,
                                                               const qv_gpu::Surface& surface);
    qv_display::Plan plan_display(const qv_gpu::Adapter& adapter, const qv_gpu::Surface& surface);
    void pace_by(const qv_display::Plan& plan);
    std::expected<void, std::string> open_host();
    void follow_settings();
    void fail(qv_window::EventLoop& loop);
    void record_frame(double now);
    void report_gpu_errors();
    void wait_for_next_frame(std::uint32_t suggested_sleep_ms);
    double seconds() const;  // since the first frame could be drawn

    Request request_;
    int exit_status_ = 0;
    std::unique_ptr<qv_window::Window> window_;
    qv_settings::Env env_;        // what this machine offers
    bool slow_graphics_ = false;  // the graphics card is a program
    std::optional<qv_render::Renderer> renderer_;
    std::unique_ptr<Host> host_;
    qv_game::DisplayLoop display_loop_{qv_game::LoopKind::Hz60};
    std::optional<qv_display::Pacer> pacer_;  // with a plan that a timer paces
    std::vector<FrameRecord> frames_;         // all of them with a frame limit, else the last
    std::set<std::string> told_gpu_errors_;   // a mistake in a frame comes again with every frame
    std::chrono::steady_clock::time_point started_at_ = std::chrono::steady_clock::now();
};

}  // namespace qv_native
