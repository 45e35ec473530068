#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <variant>

#include "qv-window/keys.hpp"

// The window and the loop that runs the program. Everything here belongs to the thread that opened the event loop.
namespace qv_window {

struct Error {
    std::string text;
};

struct Size {
    std::uint32_t width = 0;  // physical pixels
    std::uint32_t height = 0;
    bool operator==(const Size&) const = default;
};

struct WindowOptions {
    std::string title;
    std::optional<Size> inner_size;  // a size of the loop's own choice without it
    bool fullscreen = false;         // borderless, on the current monitor, and without the mouse pointer
};

// What a GPU surface needs to know of the window. The pointers live as long as the window.
struct XlibHandle {
    void* display = nullptr;
    std::uint64_t window = 0;
};
struct WaylandHandle {
    void* display = nullptr;
    void* surface = nullptr;
};
struct WindowsHandle {
    void* hinstance = nullptr;
    void* hwnd = nullptr;
};
using NativeHandle =
    std::variant<std::monostate, XlibHandle, WaylandHandle, WindowsHandle>;  // none: nothing to draw on

struct Monitor {
    std::string device_name;
    std::optional<std::uint32_t> refresh_rate;  // millihertz
};

class Window {
public:
    virtual ~Window() = default;
    virtual Size inner_size() const = 0;
    virtual NativeHandle native_handle() const = 0;
    virtual std::optional<Monitor> monitor() const = 0;  // the one that holds the window
    // Both as in WindowOptions. The loop tells of the new size.
    virtual void set_fullscreen(bool fullscreen) = 0;
    virtual void set_inner_size(Size inner_size) = 0;  // only while the window does not fill the screen
    // Asks for one redraw in the loop's next turn, however often it is called before that.
    virtual void request_redraw() = 0;
};

class EventLoop;

// What the program does with the loop's events.
class Handler {
public:
    virtual ~Handler() = default;
    virtual void resumed(EventLoop& loop) = 0;  // comes first, and once: the moment to create the window
    virtual void resized(Size inner_size) = 0;  // 0 by 0 while the window is minimised
    virtual void close_requested(EventLoop& loop) = 0;
    virtual void redraw_requested(EventLoop& loop) = 0;
    // An automatic repeat counts as another press. Keys that are down when the window loses the focus are released.
    virtual void key_changed(Key key, bool pressed) = 0;
};

class EventLoop {
public:
    virtual ~EventLoop() = default;
    // One window at a time. It must be gone before its loop.
    virtual std::expected<std::unique_ptr<Window>, Error> create_window(const WindowOptions& options) = 0;
    // Returns after exit(). Each turn delivers the events that wait, then at most one redraw, so that drawing without a
    // pause never holds up the input.
    virtual void run(Handler& handler) = 0;
    virtual void exit() = 0;  // no event follows
};

// The loop of the machine's own window system; an error without a display.
std::expected<std::unique_ptr<EventLoop>, Error> open_event_loop();

}  // namespace qv_window
