/*
 * Plays fixed lists of steps through a ScriptedEventLoop and compares the log of a
 * RecordingHandler with the calls that should have arrived. Hooks on the handler ask for redraws
 * or end the run, so the tests cover both the steps themselves and how the loop answers the
 * program.
 */
#include "qv-window/scripted.hpp"

#include <gmock/gmock.h>

#include "recording_handler.hpp"

namespace qv_window {
namespace {

using testing::ElementsAre;

TEST(ScriptedEventLoop, PlaysItsStepsInOrder) {
    ScriptedEventLoop loop(
        {ChangeKey{Key::ArrowUp, true}, Frames{2}, Resize{{640, 480}}, ChangeKey{Key::ArrowUp, false}, Frames{1}});
    RecordingHandler handler;
    handler.on_resumed = [](Window& window) {
        EXPECT_EQ(window.inner_size(), (Size{320, 200}));
        window.request_redraw();
        window.request_redraw();
    };
    loop.run(handler);
    // Two requests make one redraw, and nothing is drawn that was not asked for.
    EXPECT_THAT(handler.log, ElementsAre("resumed", "ArrowUp down", "redraw", "resized 640x480", "ArrowUp up"));
    EXPECT_EQ(handler.window->inner_size(), (Size{640, 480}));
}

TEST(ScriptedEventLoop, DeliversNothingAfterExit) {
    ScriptedEventLoop loop({Frames{10}, ChangeKey{Key::Space, true}});
    RecordingHandler handler;
    handler.on_resumed = [](Window& window) { window.request_redraw(); };
    handler.on_redraw = [&](EventLoop& running) {
        handler.window->request_redraw();
        // The redraw is logged before this hook runs, so 4 entries are "resumed" and three
        // redraws. The exit must then drop the request just made, the frames left and the key.
        if (handler.log.size() == 4) running.exit();
    };
    loop.run(handler);
    EXPECT_THAT(handler.log, ElementsAre("resumed", "redraw", "redraw", "redraw"));
}

}  // namespace
}  // namespace qv_window
