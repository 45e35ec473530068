/*
 * Runs the game in a window, driven by calls from the window's event loop. On resume, start() sets
 * up window, surface, adapter, frame plan, renderer and host in that order, because each needs
 * something from those before it; an error on the way ends the loop with exit status 1. From then
 * on a redraw runs one frame through the display loop and the host, records it, checks whether the
 * program should end, waits, and asks for the next redraw. Frame times and timer deadlines share
 * one clock, seconds().
 */
#include "qv-native/app.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <thread>
#include <tuple>
#include <utility>
#include <variant>

#include "qv-base/debug.hpp"
#include "qv-base/numbers.hpp"
#include "qv-native/gpu_choice.hpp"
#include "qv-native/host.hpp"
#include "qv-native/telemetry.hpp"
#include "qv-system/system.hpp"

namespace qv_native {
namespace {

constexpr std::uint32_t most_ticks_per_frame = 10;
// Applies when no timer paces the frames, nothing was shown and the display loop suggests no
// sleep; 5 ms keep such rounds below about 200 a second.
constexpr std::uint32_t rest_without_picture_ms = 5;

// Only these three kinds of window handle can be drawn on. For another kind the result is empty,
// and start() turns that into an error.
std::optional<qv_gpu::NativeWindow> to_gpu(const qv_window::NativeHandle& handle) {
    if (const auto* x = std::get_if<qv_window::XlibHandle>(&handle)) return qv_gpu::X11Window{x->display, x->window};
    if (const auto* wayland = std::get_if<qv_window::WaylandHandle>(&handle)) {
        return qv_gpu::WaylandWindow{wayland->display, wayland->surface};
    }
    if (const auto* windows = std::get_if<qv_window::WindowsHandle>(&handle)) {
        return qv_gpu::WindowsWindow{windows->hinstance, windows->hwnd};
    }
    return {};
}

// Read in both directions: plan_display() goes from the surface's modes to the planner's, to_gpu()
// goes back. A mode without a row here is left out of the facts, so the planner does not hear of
// it.
constexpr std::pair<qv_gpu::PresentMode, qv_display::PresentMode> present_modes[] = {
    {qv_gpu::PresentMode::Fifo, qv_display::PresentMode::Fifo},
    {qv_gpu::PresentMode::FifoRelaxed, qv_display::PresentMode::FifoRelaxed},
    {qv_gpu::PresentMode::Mailbox, qv_display::PresentMode::Mailbox},
    {qv_gpu::PresentMode::Immediate, qv_display::PresentMode::Immediate},
};

qv_gpu::PresentMode to_gpu(qv_display::PresentMode wanted) {
    for (const auto& [mode, described] : present_modes) {
        if (described == wanted) return mode;
    }
    // Fifo is the fallback because Vulkan requires it of every surface that can present.
    return qv_gpu::PresentMode::Fifo;
}

// A missing backend does not stop the program: the error is printed and the input routing gets a
// null pointer.
std::unique_ptr<qv_gamepad::Gamepads> open_gamepads() {
    auto gamepads = qv_gamepad::open();
    if (gamepads) return std::move(*gamepads);
    telemetry::print_error("no gamepad backend: " + gamepads.error().text);
    return nullptr;
}

}  // namespace

App::App(Request request) : request_(std::move(request)) {}
// Defined here, where Host is a complete type, since the header only declares it and unique_ptr
// must delete it. Members die in reverse order of declaration: the host before the renderer it was
// given, and the renderer before the window that its surface was made from.
App::~App() = default;

void App::resumed(qv_window::EventLoop& loop) {
    if (const auto started = start(loop); !started) {
        fmt::print(stderr, "{}\n", started.error());
        telemetry::line("fatal: " + started.error());
        fail(loop);
    }
}

// What is missing or refused here is missing on this machine: the player is told, and the program ends.
std::expected<void, std::string> App::start(qv_window::EventLoop& loop) {
    auto window = open_window(loop);
    if (!window) return std::unexpected("no window can be opened: " + window.error());
    // Stored before the next steps, because plan_display() asks window_ for its monitor and the
    // renderer takes its first size from it.
    window_ = std::move(*window);
    const auto native_window = to_gpu(window_->native_handle());
    if (!native_window) return std::unexpected("the window system offers nothing to draw on");
    const qv_gpu::Instance instance;
    auto surface = instance.create_surface(*native_window);
    if (!surface) return std::unexpected("the window cannot be drawn on: " + surface.error().text);

    const auto adapter = choose_adapter(instance, *surface);
    if (!adapter) return std::unexpected(adapter.error());
    // Has to come before the renderer is created: the plan decides the present mode, and the
    // surface that it examines is moved into the renderer.
    const auto plan = plan_display(*adapter, *surface);
    pace_by(plan);

    const auto size = window_->inner_size();
    auto renderer =
        qv_render::Renderer::create(std::move(*surface), *adapter,
                                    {.width = size.width, .height = size.height, .present_mode = to_gpu(plan.present)});
    if (!renderer) return std::unexpected("renderer: " + renderer.error());
    // The renderer must be in its final place before open_host(), which hands *renderer_ to the
    // host.
    renderer_.emplace(std::move(*renderer));
    const auto set_up = fmt::format("{}, surface {}x{}", qv_gpu::describe(adapter->info()), size.width, size.height);
    fmt::print("GPU initialisé : {}\n", set_up);
    telemetry::line("GPU: " + set_up);

    if (const auto opened = open_host(); !opened) return opened;
    // Restarts the clock, so that the time spent on setting up does not count in the frame times.
    started_at_ = std::chrono::steady_clock::now();
    window_->request_redraw();
    return {};
}

// Only asks the loop to end and notes the status for exit_status(). The caller still has to return
// at once.
void App::fail(qv_window::EventLoop& loop) {
    exit_status_ = 1;
    loop.exit();
}

// The window sizes that the settings offer: those that are not far too large for this screen.
static std::vector<std::pair<std::uint32_t, std::uint32_t>> offered_sizes(std::uint32_t width, std::uint32_t height) {
    std::vector<std::pair<std::uint32_t, std::uint32_t>> sizes{
        {1280, 720}, {1600, 900}, {1920, 1080}, {2560, 1440}, {3840, 2160}};
    // The limit is twice the given size, with 1280x720 as the least base. From 1366x768 it is
    // 2732x1536, so 2560x1440 stays and 3840x2160 goes; from 800x600 it is 2560x1440.
    const std::uint32_t widest = 2 * std::max(width, 1280u), highest = 2 * std::max(height, 720u);
    std::erase_if(sizes, [&](const auto& size) { return size.first > widest || size.second > highest; });
    return sizes;
}

std::expected<void, std::string> App::open_host() {
    host_ = std::make_unique<Host>(*renderer_, InputRouting(pads::PadRouter(request_.settings), open_gamepads()),
                                   request_.args);
    if (!request_.args.opens_menus()) return host_->open_race();
    // Completes env_ for the menus. Its adapters and display facts were filled in by
    // choose_adapter() and plan_display(), which start() has already run; a race started directly
    // needs none of this.
    env_.resolutions = offered_sizes(renderer_->width(), renderer_->height());
    env_.rate = request_.rate;
    env_.adapter = request_.adapter;
    return host_->open_menus({.settings = request_.settings, .env = env_, .slow_graphics = slow_graphics_});
}

// A side that no window can have, 0 among them, leaves the size to the loop.
static bool is_possible(const qv_settings::Settings& settings) {
    constexpr std::uint32_t longest_side = 16384;
    const auto has = [](std::uint32_t side) { return side > 0 && side <= longest_side; };
    return has(settings.width) && has(settings.height);
}

std::expected<std::unique_ptr<qv_window::Window>, std::string> App::open_window(qv_window::EventLoop& loop) const {
    const auto& settings = request_.settings;
    qv_window::WindowOptions options{.title = "Quorzen", .inner_size = {}, .fullscreen = settings.fullscreen};
    if (is_possible(settings)) options.inner_size = {settings.width, settings.height};
    auto window = loop.create_window(options);
    if (!window) return std::unexpected(window.error().text);
    return std::move(*window);
}

std::expected<qv_gpu::Adapter, std::string> App::choose_adapter(const qv_gpu::Instance& instance,
                                                                const qv_gpu::Surface& surface) {
    // OpenGL is asked only when the primary back ends list no adapter at all. One that is listed
    // but cannot present to the surface still counts as found.
    auto adapters = instance.adapters(qv_gpu::BackEnds::Primary);
    if (adapters.empty()) adapters = instance.adapters(qv_gpu::BackEnds::OpenGl);
    // env_.adapters gets one description for each adapter in the same order, so the index that
    // select() returns is good for both lists. Do not sort or filter one without the other.
    env_.adapters.clear();
    for (const auto& adapter : adapters)
        env_.adapters.push_back(gpu_choice::describe(adapter, adapter.can_present_to(surface)));
    for (const auto& line : qv_display::listing(env_.adapters)) telemetry::print(line);

    const auto selection = qv_display::select(env_.adapters, request_.adapter);
    if (!selection) {
        const auto* advice = adapters.empty() ? " (the graphics card needs a newer driver, one that knows Vulkan)" : "";
        return std::unexpected(
            fmt::format("no usable GPU adapter: {}{}", qv_display::name_of(selection.error()), advice));
    }
    telemetry::print(selection->report);
    slow_graphics_ = env_.adapters[selection->index].kind == qv_display::Kind::Cpu;
    return std::move(adapters[selection->index]);
}

qv_display::Plan App::plan_display(const qv_gpu::Adapter& adapter, const qv_gpu::Surface& surface) {
    // A reference into env_, emptied first: what is gathered here serves the plan now and the
    // menus later.
    qv_display::DisplayFacts& facts = env_.facts = {};
    if (const auto monitor = window_->monitor()) facts.monitor_mhz = monitor->refresh_rate;
    for (const auto offered : surface.abilities(adapter).present_modes) {
        for (const auto& [mode, described] : present_modes) {
            if (mode == offered) facts.present_modes.push_back(described);
        }
    }
    const auto plan = qv_display::plan(request_.rate, facts);
    const auto monitor = fmt::format("monitor {} mHz", qv_base::debug(facts.monitor_mhz));
    fmt::print("{}, offered rates {}\n{}\n", monitor, qv_base::debug(qv_display::offered_rates(facts)),
               plan.describe());
    telemetry::line(fmt::format("{}; {}", monitor, plan.describe()));
    return plan;
}

// Only a plan with a timer gets a pacer. Without one, wait_for_next_frame() does not wait after a
// frame that was shown.
void App::pace_by(const qv_display::Plan& plan) {
    pacer_.reset();
    if (const auto* timer = std::get_if<qv_display::Timer>(&plan.pacing)) {
        // QV_SPIN_MS overrides the plan's spin time and is given in milliseconds: 2 becomes 0.002
        // s. Text that is not a number leaves the plan's own value.
        const auto spin_ms = qv_base::parse_f64(qv_system::environment("QV_SPIN_MS").value_or(""));
        pacer_.emplace(timer->period_s, spin_ms ? *spin_ms / 1000 : timer->spin_s);
    }
    // No target rate means uncapped. A target within 0.15 of 30 counts as 30 if a timer paces it:
    // 29.97 is off by 0.03 and passes, 29.8 is off by 0.2 and stays with Hz60.
    auto kind = qv_game::LoopKind::Hz60;
    if (!plan.target_hz) {
        kind = qv_game::LoopKind::Uncapped;
    } else if (pacer_ && std::abs(*plan.target_hz - 30) <= 0.15) {
        // Its frames pay for two ticks each, so no screen may set their pace: the window may move to a faster one.
        kind = qv_game::LoopKind::Paired30;
    }
    display_loop_ = qv_game::DisplayLoop(kind);
}

void App::resized(qv_window::Size size) {
    // host_ is null until open_host() has run; events before that are dropped.
    if (host_) host_->resize(size.width, size.height);
}

void App::close_requested(qv_window::EventLoop& loop) {
    telemetry::line("window closed by the user");
    loop.exit();
}

void App::key_changed(qv_window::Key key, bool pressed) {
    if (host_) host_->key(key, pressed);
}

void App::redraw_requested(qv_window::EventLoop& loop) {
    if (!host_) return;
    const double now = seconds();
    // Time from the start of the last frame to the start of this one, waiting included; 0 for the
    // first. The subtraction is done in double and only the small result is narrowed, so a long
    // session costs no precision.
    const float dt = frames_.empty() ? 0.0f : static_cast<float>(now - frames_.back().time);
    const auto plan = display_loop_.frame(dt, most_ticks_per_frame, *host_);
    record_frame(now);
    // Before the check for a lost device, so that the errors leading up to the loss are still
    // printed.
    report_gpu_errors();
    if (renderer_->device().is_lost()) {
        telemetry::print_error("The graphics card has stopped working for this program. Please start it again.");
        return fail(loop);
    }

    if (host_->is_over()) return loop.exit();
    follow_settings();

    // With a limit, record_frame() keeps every frame, so the size of frames_ is the number of
    // frames run.
    if (request_.frame_limit && frames_.size() >= *request_.frame_limit) {
        telemetry::print(frame_statistics(frames_));
        return loop.exit();
    }
    wait_for_next_frame(plan.sleep_ms);
    window_->request_redraw();
}

// The window changes as soon as the player has left the settings.
void App::follow_settings() {
    const qv_settings::Settings& wanted = host_->settings();
    qv_settings::Settings& shown = request_.settings;
    // Only these three values count as a change of the window.
    const auto display = [](const auto& settings) {
        return std::tuple(settings.fullscreen, settings.width, settings.height);
    };
    if (display(wanted) == display(shown)) return;
    window_->set_fullscreen(wanted.fullscreen);
    // A size is set only for a window that is not fullscreen, and an impossible one is passed
    // over.
    if (!wanted.fullscreen && is_possible(wanted)) window_->set_inner_size({wanted.width, wanted.height});
    // Without this the window would be set again on every frame.
    shown = wanted;
}

void App::record_frame(double now) {
    // frames_ is empty only on the first call, so this line is written at most once. The test has
    // to precede clear().
    if (frames_.empty() && host_->presented()) telemetry::line("first picture");
    if (!request_.frame_limit) frames_.clear();
    frames_.push_back({now, host_->total_ticks()});
    telemetry::frame(now);
}

void App::report_gpu_errors() {
    constexpr std::size_t most_told = 100;  // for errors whose text differs every time
    for (const auto& error : host_->take_errors()) {
        // The size is tested first, so the set stops growing at 100 texts, and new errors after
        // that are dropped without a word.
        if (told_gpu_errors_.size() >= most_told || !told_gpu_errors_.insert(error.text).second) continue;
        telemetry::print_error("GPU error: " + error.text);
    }
}

void App::wait_for_next_frame(std::uint32_t suggested_sleep_ms) {
    const auto sleep = [](double s) { std::this_thread::sleep_for(std::chrono::duration<double>(s)); };
    if (pacer_) {
        // Sleeps until the spin time before the deadline and busy-waits for the rest, because
        // sleep_for may wake late. With a deadline of 10.033 s and a spin of 0.002 s the sleep
        // aims at 10.031 s. A deadline already past costs no wait.
        const double deadline = pacer_->next_deadline(seconds());
        if (const double rest = deadline - pacer_->spin() - seconds(); rest > 0) sleep(rest);
        while (seconds() < deadline) qv_system::pause_hint();
    } else if (!host_->presented()) {
        // Nothing was shown, so the screen did not pace the frame: a minimised window would run the race away.
        sleep((suggested_sleep_ms > 0 ? suggested_sleep_ms : rest_without_picture_ms) / 1000.0);
    }
}

double App::seconds() const {
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - started_at_).count();
}

}  // namespace qv_native
