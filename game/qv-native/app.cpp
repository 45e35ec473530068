#include "qv-native/app.hpp"

#include <fmt/format.h>

#include <cmath>
#include <cstdio>
#include <thread>
#include <utility>
#include <variant>

#include "qv-base/debug.hpp"
#include "qv-base/numbers.hpp"
#include "qv-native/game.hpp"
#include "qv-native/gpu_choice.hpp"
#include "qv-native/host.hpp"
#include "qv-native/telemetry.hpp"
#include "qv-system/system.hpp"

namespace qv_native {
namespace {

constexpr std::uint32_t most_ticks_per_frame = 10;
constexpr std::uint32_t rest_without_picture_ms = 5;

void print(const std::string& text) {
    std::fputs((text + "\n").c_str(), stdout);
    std::fflush(stdout);
}

void print_and_log(const std::string& text) {
    print(text);
    telemetry::line(text);
}

void complain_and_log(const std::string& text) {
    std::fprintf(stderr, "%s\n", text.c_str());
    telemetry::line(text);
}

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
    return qv_gpu::PresentMode::Fifo;
}

std::unique_ptr<qv_gamepad::Gamepads> open_gamepads() {
    auto gamepads = qv_gamepad::open();
    if (gamepads) return std::move(*gamepads);
    std::fprintf(stderr, "no gamepad backend: %s\n", gamepads.error().text.c_str());
    return nullptr;
}

}  // namespace

App::App(Request request) : request_(std::move(request)) {}
App::~App() = default;

void App::resumed(qv_window::EventLoop& loop) {
    if (const auto started = start(loop); !started) {
        complain_and_log(started.error());
        fail(loop);
    }
}

// What is missing or refused here is missing on this machine: the player is told, and the program ends.
std::expected<void, std::string> App::start(qv_window::EventLoop& loop) {
    auto window = open_window(loop);
    if (!window) return std::unexpected("no window can be opened: " + window.error());
    window_ = std::move(*window);
    const auto native_window = to_gpu(window_->native_handle());
    if (!native_window) return std::unexpected("the window system offers nothing to draw on");
    const qv_gpu::Instance instance;
    auto surface = instance.create_surface(*native_window);
    if (!surface) return std::unexpected("the window cannot be drawn on: " + surface.error().text);

    const auto adapter = choose_adapter(instance, *surface);
    if (!adapter) return std::unexpected(adapter.error());
    const auto plan = plan_display(*adapter, *surface);
    pace_by(plan);

    const auto size = window_->inner_size();
    auto renderer =
        qv_render::Renderer::create(std::move(*surface), *adapter,
                                    {.width = size.width, .height = size.height, .present_mode = to_gpu(plan.present)});
    if (!renderer) return std::unexpected("renderer: " + renderer.error());
    renderer_.emplace(std::move(*renderer));
    const auto set_up = fmt::format("{}, surface {}x{}", qv_gpu::describe(adapter->info()), size.width, size.height);
    print("GPU initialisé : " + set_up);
    telemetry::line("GPU: " + set_up);

    auto race = load_race();
    if (!race) return std::unexpected(race.error());
    host_ = std::make_unique<Host>(*renderer_, InputRouting(pads::PadRouter(request_.settings), open_gamepads()), std::move(*race),
                  Host::Extras{.script = read_script(), .pad_debug = request_.args.pad_debug});
    started_at_ = std::chrono::steady_clock::now();
    window_->request_redraw();
    return {};
}

void App::fail(qv_window::EventLoop& loop) {
    exit_status_ = 1;
    loop.exit();
}

std::expected<std::unique_ptr<Game>, std::string> App::load_race() const {
    const auto start = std::chrono::steady_clock::now();
    auto race = load_game(request_.args, request_.args.race_in_window(), *renderer_);
    if (!race) return race;
    const std::chrono::duration<double> took = std::chrono::steady_clock::now() - start;
    print_and_log(fmt::format("level loaded in {:.1f} s: {}", took.count(), debug((*race)->race.load_stats())));
    return race;
}

std::optional<qv_sandbox::Script> App::read_script() const {
    if (!request_.args.script) return {};
    auto script = qv_sandbox::Script::parse(*request_.args.script);
    if (script) return std::move(*script);
    std::fprintf(stderr, "%s\n", script.error().c_str());
    return {};
}

std::expected<std::unique_ptr<qv_window::Window>, std::string> App::open_window(qv_window::EventLoop& loop) const {
    const auto& settings = request_.settings;
    // A side that no window can have, 0 among them, leaves the size to the loop.
    constexpr std::uint32_t longest_side = 16384;
    const auto is_possible = [](std::uint32_t side) { return side > 0 && side <= longest_side; };
    qv_window::WindowOptions options{.title = "Quorzen", .inner_size = {}, .fullscreen = settings.fullscreen};
    if (is_possible(settings.width) && is_possible(settings.height))
        options.inner_size = {settings.width, settings.height};
    auto window = loop.create_window(options);
    if (!window) return std::unexpected(window.error().text);
    return std::move(*window);
}

std::expected<qv_gpu::Adapter, std::string> App::choose_adapter(const qv_gpu::Instance& instance,
                                                                const qv_gpu::Surface& surface) {
    auto adapters = instance.adapters(qv_gpu::BackEnds::Primary);
    if (adapters.empty()) adapters = instance.adapters(qv_gpu::BackEnds::OpenGl);
    std::vector<qv_display::AdapterDesc> descriptions;
    for (const auto& adapter : adapters)
        descriptions.push_back(gpu_choice::describe(adapter, adapter.can_present_to(surface)));
    for (const auto& line : qv_display::listing(descriptions)) print_and_log(line);

    const auto selection = qv_display::select(descriptions, request_.adapter);
    if (!selection)
        return std::unexpected(fmt::format("no usable GPU adapter: {}", qv_display::name_of(selection.error())));
    print_and_log(selection->report);
    return std::move(adapters[selection->index]);
}

qv_display::Plan App::plan_display(const qv_gpu::Adapter& adapter, const qv_gpu::Surface& surface) const {
    qv_display::DisplayFacts facts;
    if (const auto monitor = window_->monitor()) facts.monitor_mhz = monitor->refresh_rate;
    for (const auto offered : surface.abilities(adapter).present_modes) {
        for (const auto& [mode, described] : present_modes) {
            if (mode == offered) facts.present_modes.push_back(described);
        }
    }
    const auto plan = qv_display::plan(request_.rate, facts);
    const auto monitor = fmt::format("monitor {} mHz", qv_base::debug(facts.monitor_mhz));
    print(fmt::format("{}, offered rates {}", monitor, qv_base::debug(qv_display::offered_rates(facts))));
    print(plan.describe());
    telemetry::line(fmt::format("{}; {}", monitor, plan.describe()));
    return plan;
}

void App::pace_by(const qv_display::Plan& plan) {
    pacer_.reset();
    if (const auto* timer = std::get_if<qv_display::Timer>(&plan.pacing)) {
        const auto spin_ms = qv_base::parse_f64(qv_system::environment("QV_SPIN_MS").value_or(""));
        pacer_.emplace(timer->period_s, spin_ms ? *spin_ms / 1000 : timer->spin_s);
    }
    auto kind = qv_game::LoopKind::Hz60;
    if (!plan.target_hz) {
        kind = qv_game::LoopKind::Uncapped;
    } else if (std::abs(*plan.target_hz - 30) <= 0.15) {
        kind = qv_game::LoopKind::Paired30;
    }
    display_loop_ = qv_game::DisplayLoop(kind);
}

void App::resized(qv_window::Size size) {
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
    const float dt = frames_.empty() ? 0.0f : static_cast<float>(now - frames_.back().time);
    const auto plan = display_loop_.frame(dt, most_ticks_per_frame, *host_);
    record_frame(now);
    report_gpu_errors();
    if (renderer_->device().is_lost()) {
        complain_and_log("The graphics card has stopped working for this program. Please start it again.");
        return fail(loop);
    }

    if (request_.frame_limit && frames_.size() >= *request_.frame_limit) {
        print_and_log(frame_statistics(frames_));
        return loop.exit();
    }
    wait_for_next_frame(plan.sleep_ms);
    window_->request_redraw();
}

void App::record_frame(double now) {
    if (frames_.empty() && host_->presented()) telemetry::line("first picture");
    if (!request_.frame_limit) frames_.clear();
    frames_.push_back({now, host_->total_ticks()});
    telemetry::frame(now);
}

void App::report_gpu_errors() {
    constexpr std::size_t most_told = 100;  // for errors whose text differs every time
    for (const auto& error : host_->take_errors()) {
        if (told_gpu_errors_.size() >= most_told || !told_gpu_errors_.insert(error.text).second) continue;
        complain_and_log("GPU error: " + error.text);
    }
}

void App::wait_for_next_frame(std::uint32_t suggested_sleep_ms) {
    const auto sleep = [](double s) { std::this_thread::sleep_for(std::chrono::duration<double>(s)); };
    if (pacer_) {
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
