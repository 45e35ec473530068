/*
 * Runs the loop from open_event_loop() on real SDL, once on a virtual X11 screen and otherwise on
 * SDL's dummy driver, which needs no screen. The tests push events into SDL's queue from the
 * handler's hooks, run the loop until it exits and compare the handler's log. Environment
 * variables belong to the whole process, so the tests set or clear those they depend on before
 * they open a loop.
 */
#include <SDL.h>
#include <gmock/gmock.h>

#include <cstdlib>
#include <string>

#include "qv-window/testing/virtual_screen.hpp"
#include "recording_handler.hpp"

namespace qv_window {
namespace {

using testing::ElementsAre;

// SDL copies the event into its queue, so a local one will do. Only the scan code is filled in,
// not the key symbol, so the names in the log must come from the key's place on the keyboard.
void push_key(Uint32 type, SDL_Scancode scan_code, bool repeat = false) {
    SDL_Event event{};
    event.type = type;
    event.key.keysym.scancode = scan_code;
    event.key.repeat = repeat;
    SDL_PushEvent(&event);
}

// Of the only window; SDL never uses a number twice.
Uint32 window_id() {
    // Windows of earlier tests may have used up the low numbers, hence the search from 1 upwards.
    // It ends only if a window exists, so this must not be called before the handler has one.
    Uint32 id = 1;
    while (!SDL_GetWindowFromID(id)) ++id;
    return id;
}

void push_window_event(Uint8 kind) {
    SDL_Event event{};
    event.type = SDL_WINDOWEVENT;
    event.window.event = kind;
    event.window.windowID = window_id();
    SDL_PushEvent(&event);
}

void push_quit() {
    SDL_Event event{};
    event.type = SDL_QUIT;
    SDL_PushEvent(&event);
}

TEST(SdlWindow, ReportsSizeHandlesAndMonitorOnAScreen) {
    // Declared first and so destroyed last: the screen outlives the loop and the window on it.
    const VirtualScreen screen;
    if (!screen.runs()) GTEST_SKIP() << "no Xvfb on this machine";
    setenv("DISPLAY", screen.display().c_str(), 1);
    setenv("SDL_VIDEODRIVER", "wayland", 1);  // as many Wayland desktops set it; the window is an X11 one all the same

    auto loop = open_event_loop();
    ASSERT_TRUE(loop) << loop.error().text;
    RecordingHandler handler;
    handler.on_resumed = [](Window& window) {
        EXPECT_EQ(window.inner_size(), (Size{320, 200}));
        const NativeHandle handle = window.native_handle();
        const auto* xlib = std::get_if<XlibHandle>(&handle);
        ASSERT_TRUE(xlib);
        EXPECT_NE(xlib->display, nullptr);
        EXPECT_NE(xlib->window, 0u);
        EXPECT_TRUE(window.monitor());
        // The redraw hook below is what calls exit(); without this request the run would not end.
        window.request_redraw();
    };
    handler.on_redraw = [](EventLoop& running) { running.exit(); };
    (*loop)->run(handler);
    EXPECT_THAT(handler.log, ElementsAre("resumed", "redraw"));
}

TEST(SdlWindow, IsRefusedWithoutAWindowSystem) {
    // A dummy driver set by another test would open without a screen. XDG_RUNTIME_DIR goes too,
    // because a Wayland client looks there for a default socket when WAYLAND_DISPLAY is unset.
    for (const auto* name : {"SDL_VIDEODRIVER", "DISPLAY", "WAYLAND_DISPLAY", "XDG_RUNTIME_DIR"}) unsetenv(name);
    const auto loop = open_event_loop();
    ASSERT_FALSE(loop);
    EXPECT_FALSE(loop.error().text.empty());
}

class SdlWindowWithoutScreen : public testing::Test {
protected:
    void SetUp() override {
        setenv("SDL_VIDEODRIVER", "dummy", 1);
        auto opened = open_event_loop();
        ASSERT_TRUE(opened) << opened.error().text;
        loop = std::move(*opened);
    }

    // Members are destroyed in reverse order, so the handler goes first, and its window does not
    // outlive the loop.
    std::unique_ptr<EventLoop> loop;
    RecordingHandler handler;
};

TEST_F(SdlWindowWithoutScreen, ReleasesHeldKeysWhenTheFocusIsLost) {
    handler.on_resumed = [](Window&) {
        push_key(SDL_KEYDOWN, SDL_SCANCODE_W);
        push_key(SDL_KEYDOWN, SDL_SCANCODE_W, true);
        push_key(SDL_KEYDOWN, SDL_SCANCODE_LEFT);
        push_key(SDL_KEYDOWN, SDL_SCANCODE_SPACE);
        push_key(SDL_KEYUP, SDL_SCANCODE_SPACE);
        // W and the left arrow are still down and get one release each, W in spite of its repeat.
        // Space is already up and gets none, and the later KEYUP of W adds nothing to the log.
        push_window_event(SDL_WINDOWEVENT_FOCUS_LOST);
        push_key(SDL_KEYUP, SDL_SCANCODE_W);  // the finger leaves the key later
        push_quit();
    };
    loop->run(handler);
    EXPECT_THAT(handler.log, ElementsAre("resumed", "KeyW down", "KeyW down", "ArrowLeft down", "Space down",
                                         "Space up", "KeyW up", "ArrowLeft up", "close"));
}

TEST_F(SdlWindowWithoutScreen, InputComesBetweenRedrawsThatNeverPause) {
    handler.on_resumed = [](Window& window) { window.request_redraw(); };
    handler.on_redraw = [&](EventLoop&) {
        handler.window->request_redraw();
        handler.window->request_redraw();
        push_key(SDL_KEYDOWN, SDL_SCANCODE_KP_ENTER);
        // The log has 2 entries at the first redraw and 4 at the second, which queues the quit
        // behind its key. Both come before the third redraw, already asked for, because a turn
        // delivers events first.
        if (handler.log.size() > 3) push_quit();
    };
    loop->run(handler);
    EXPECT_THAT(handler.log,
                ElementsAre("resumed", "redraw", "NumpadEnter down", "redraw", "NumpadEnter down", "close"));
}

TEST_F(SdlWindowWithoutScreen, LeavesTheEventsOfGamepadsInTheQueue) {
    handler.on_resumed = [](Window&) {
        SDL_Event press{};
        press.type = SDL_JOYBUTTONDOWN;
        press.jbutton.button = 5;
        SDL_PushEvent(&press);
        push_quit();
    };
    loop->run(handler);
    SDL_Event left;
    // SDL_GETEVENT takes the event out of the queue, and the button number shows that it is the
    // one pushed above. A loop that polled for events of every type would have swallowed it.
    ASSERT_EQ(SDL_PeepEvents(&left, 1, SDL_GETEVENT, SDL_JOYBUTTONDOWN, SDL_JOYBUTTONDOWN), 1);
    EXPECT_EQ(left.jbutton.button, 5);
}

TEST_F(SdlWindowWithoutScreen, HasNoSizeWhileItIsMinimised) {
    handler.on_resumed = [](Window&) {
        // These are only messages: the window itself keeps its 320 by 200, which is the size told
        // again once it is restored.
        push_window_event(SDL_WINDOWEVENT_MINIMIZED);
        push_window_event(SDL_WINDOWEVENT_RESTORED);
        push_quit();
    };
    loop->run(handler);
    EXPECT_THAT(handler.log, ElementsAre("resumed", "resized 0x0", "resized 320x200", "close"));
}

TEST_F(SdlWindowWithoutScreen, TellsOfANewSize) {
    handler.on_resumed = [](Window& window) {
        window.set_inner_size({400, 300});
        window.request_redraw();
    };
    handler.on_redraw = [](EventLoop& running) { running.exit(); };
    loop->run(handler);
    EXPECT_THAT(handler.log, ElementsAre("resumed", "resized 400x300", "redraw"));
}

TEST_F(SdlWindowWithoutScreen, FillsTheScreenWithoutAPointerAndComesBack) {
    handler.on_resumed = [](Window& window) {
        window.set_fullscreen(true);
        EXPECT_GT(window.inner_size().width, 320u);
        EXPECT_EQ(SDL_ShowCursor(SDL_QUERY), SDL_DISABLE);
        window.set_fullscreen(false);
        // Allowed only after leaving the full screen. The sizes are read back at once, before the
        // loop has delivered any event about them.
        window.set_inner_size({400, 300});
        EXPECT_EQ(window.inner_size(), (Size{400, 300}));
        EXPECT_EQ(SDL_ShowCursor(SDL_QUERY), SDL_ENABLE);
        push_quit();
    };
    loop->run(handler);
    EXPECT_EQ(handler.log.back(), "close");
}

}  // namespace
}  // namespace qv_window
