#include <SDL.h>
#include <SDL_syswm.h>

#include <chrono>
#include <set>
#include <string>
#include <string_view>
#include <thread>
#include <utility>

#include "qv-window/sdl_subsystem.hpp"
#include "qv-window/window.hpp"

namespace qv_window {

namespace {

std::optional<Key> key_of(SDL_Scancode scan_code) {
    switch (scan_code) {
#define QV_KEY(name, scan_code)    \
    case SDL_SCANCODE_##scan_code: \
        return Key::name;
#include "qv-window/key_list.inc"
        // Some keyboards and systems report these keys under a second number.
        case SDL_SCANCODE_NONUSHASH:
            return Key::Backslash;
        case SDL_SCANCODE_MENU:
            return Key::ContextMenu;
        case SDL_SCANCODE_AUDIOMUTE:
            return Key::AudioVolumeMute;
        default:
            return std::nullopt;
    }
}

Size pixel_size(SDL_Window* window) {
    int width = 0, height = 0;
    SDL_GetWindowSizeInPixels(window, &width, &height);
    return {static_cast<std::uint32_t>(width), static_cast<std::uint32_t>(height)};
}

// Window systems that scale count in larger units than pixels.
void set_pixel_size(SDL_Window* window, Size wanted) {
    int width = 0, height = 0;
    SDL_GetWindowSize(window, &width, &height);
    const Size pixels = pixel_size(window);
    if (pixels.width == 0) return;
    const double units_per_pixel = double(width) / pixels.width;
    SDL_SetWindowSize(window, int(wanted.width * units_per_pixel), int(wanted.height * units_per_pixel));
}

// Else the edges of the screen hide the window's frame, and with it the means to move and close the window.
bool fits_on_screen(Size size) {
    constexpr int title_bar = 40;
    SDL_Rect space;
    if (SDL_GetDisplayUsableBounds(0, &space) != 0) return true;
    return int(size.width) <= space.w && int(size.height) + title_bar <= space.h;
}

class SdlWindow final : public Window {
public:
    SdlWindow(SDL_Window* window, bool& redraw_requested) : window_(window), redraw_requested_(redraw_requested) {}
    ~SdlWindow() override { SDL_DestroyWindow(window_); }
    SdlWindow(const SdlWindow&) = delete;
    SdlWindow& operator=(const SdlWindow&) = delete;

    Size inner_size() const override { return pixel_size(window_); }
    void set_inner_size(Size inner_size) override { set_pixel_size(window_, inner_size); }
    void set_fullscreen(bool fullscreen) override {
        SDL_SetWindowFullscreen(window_, fullscreen ? SDL_WINDOW_FULLSCREEN_DESKTOP : 0);
        SDL_ShowCursor(fullscreen ? SDL_DISABLE : SDL_ENABLE);
    }
    void request_redraw() override { redraw_requested_ = true; }

    NativeHandle native_handle() const override {
        SDL_SysWMinfo info;
        SDL_VERSION(&info.version);
        if (!SDL_GetWindowWMInfo(window_, &info)) return {};
        switch (info.subsystem) {
#ifdef SDL_VIDEO_DRIVER_X11
            case SDL_SYSWM_X11:
                return XlibHandle{info.info.x11.display, info.info.x11.window};
#endif
#ifdef SDL_VIDEO_DRIVER_WAYLAND
            case SDL_SYSWM_WAYLAND:
                return WaylandHandle{info.info.wl.display, info.info.wl.surface};
#endif
#ifdef SDL_VIDEO_DRIVER_WINDOWS
            case SDL_SYSWM_WINDOWS:
                return WindowsHandle{info.info.win.hinstance, info.info.win.window};
#endif
            default:
                return {};
        }
    }

    std::optional<Monitor> monitor() const override {
        const int display = SDL_GetWindowDisplayIndex(window_);
        if (display < 0) return std::nullopt;
        const char* name = SDL_GetDisplayName(display);
        Monitor monitor{name ? name : "", std::nullopt};
        SDL_DisplayMode mode;
        // 0 and 1 hertz both stand for "whatever the hardware does".
        if (SDL_GetCurrentDisplayMode(display, &mode) == 0 && mode.refresh_rate > 1) {
            monitor.refresh_rate = static_cast<std::uint32_t>(mode.refresh_rate) * 1000;
        }
        return monitor;
    }

private:
    SDL_Window* window_;
    bool& redraw_requested_;
};

class SdlEventLoop final : public EventLoop {
public:
    bool has_display() const { return video_.runs(); }

    std::expected<std::unique_ptr<Window>, Error> create_window(const WindowOptions& options) override {
        const Size size = options.inner_size.value_or(Size{1280, 720});
        Uint32 flags = SDL_WINDOW_RESIZABLE | SDL_WINDOW_ALLOW_HIGHDPI;
        if (options.fullscreen) {
            flags |= SDL_WINDOW_FULLSCREEN_DESKTOP;
        } else if (!fits_on_screen(size)) {
            flags |= SDL_WINDOW_MAXIMIZED;
        }
        SDL_Window* window = SDL_CreateWindow(options.title.c_str(), SDL_WINDOWPOS_UNDEFINED, SDL_WINDOWPOS_UNDEFINED,
                                              int(size.width), int(size.height), flags);
        if (!window) return std::unexpected(Error{SDL_GetError()});
#ifdef _WIN32
        // Without this the lower edge can be drawn up to the title. SDL does not tell of that size, and the graphics
        // card is lost for the program when it draws into a window without an area. (Under X11 every window has one,
        // and this call would bring a maximised window back to its former size.)
        SDL_SetWindowMinimumSize(window, 1, 1);
#endif
        if (!(flags & (SDL_WINDOW_FULLSCREEN_DESKTOP | SDL_WINDOW_MAXIMIZED))) set_pixel_size(window, size);
        SDL_ShowCursor(options.fullscreen ? SDL_DISABLE : SDL_ENABLE);
        inner_size_ = pixel_size(window);
        return std::make_unique<SdlWindow>(window, redraw_requested_);
    }

    void run(Handler& handler) override {
        exiting_ = false;
        handler.resumed(*this);
        while (!exiting_) {
            deliver_events(handler);
            if (exiting_) break;
            if (std::exchange(redraw_requested_, false)) {
                handler.redraw_requested(*this);
            } else {
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            }
        }
    }

    void exit() override { exiting_ = true; }

private:
    // Takes the window's own events only: those of the gamepads wait in the same queue for qv-gamepad.
    void deliver_events(Handler& handler) {
        SDL_PumpEvents();
        SDL_Event event;
        while (!exiting_ && SDL_PeepEvents(&event, 1, SDL_GETEVENT, SDL_FIRSTEVENT, SDL_JOYAXISMOTION - 1) > 0) {
            deliver(event, handler);
        }
        SDL_FlushEvents(SDL_FINGERDOWN, SDL_LASTEVENT);
    }

    void deliver(const SDL_Event& event, Handler& handler) {
        switch (event.type) {
            case SDL_QUIT:
                handler.close_requested(*this);
                break;
            case SDL_KEYDOWN:
                press(event.key.keysym.scancode, handler);
                break;
            case SDL_KEYUP:
                release(event.key.keysym.scancode, handler);
                break;
            case SDL_WINDOWEVENT:
                deliver_window_event(event.window, handler);
                break;
            default:
                break;
        }
    }

    void deliver_window_event(const SDL_WindowEvent& event, Handler& handler) {
        switch (event.event) {
            case SDL_WINDOWEVENT_SIZE_CHANGED:
            case SDL_WINDOWEVENT_RESTORED:
                if (SDL_Window* window = SDL_GetWindowFromID(event.windowID)) resize(pixel_size(window), handler);
                break;
            case SDL_WINDOWEVENT_MINIMIZED:
                resize({}, handler);
                break;
            case SDL_WINDOWEVENT_FOCUS_LOST:
                release_all(handler);
                break;
            default:
                break;
        }
    }

    void press(SDL_Scancode scan_code, Handler& handler) {
        const auto key = key_of(scan_code);
        if (!key) return;
        held_keys_.insert(*key);
        handler.key_changed(*key, true);
    }

    void release(SDL_Scancode scan_code, Handler& handler) {
        const auto key = key_of(scan_code);
        if (key && held_keys_.erase(*key) > 0) handler.key_changed(*key, false);
    }

    void release_all(Handler& handler) {
        for (const Key key : std::exchange(held_keys_, {})) handler.key_changed(key, false);
    }

    void resize(Size inner_size, Handler& handler) {
        if (inner_size != std::exchange(inner_size_, inner_size)) handler.resized(inner_size);
    }

    SdlSubsystem video_{SDL_INIT_VIDEO};
    std::set<Key> held_keys_;
    Size inner_size_;  // as the handler knows it
    bool redraw_requested_ = false;
    bool exiting_ = false;
};

}  // namespace

std::expected<std::unique_ptr<EventLoop>, Error> open_event_loop() {
#ifndef _WIN32
    // The GPU library draws in X11 windows only. Wayland desktops show these, too, though some players' variables ask
    // for the other kind. Without a choice, SDL would make do with windows that nobody can see.
    const char* wanted = SDL_getenv("SDL_VIDEODRIVER");
    if (!wanted || std::string_view(wanted).contains("wayland")) SDL_setenv("SDL_VIDEODRIVER", "x11", 1);
#endif
    SDL_SetHint(SDL_HINT_WINDOWS_DPI_AWARENESS, "permonitorv2");  // sizes in true pixels
    auto loop = std::make_unique<SdlEventLoop>();
    if (!loop->has_display()) {
        const std::string error = SDL_GetError();
        return std::unexpected(Error{SDL_getenv("WAYLAND_DISPLAY") ? error + " (this desktop needs Xwayland)" : error});
    }
    SDL_StopTextInput();  // an input method would swallow keys
    return loop;
}

}  // namespace qv_window
