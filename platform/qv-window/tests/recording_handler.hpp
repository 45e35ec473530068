/*
 * Turns each event into a line of text, in order of arrival, so that a test can compare a whole
 * run with a list of strings. Tests steer the run through two optional hooks, one after the window
 * opens and one at each redraw.
 */
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "qv-window/window.hpp"

namespace qv_window {

// Opens a window, writes down what the loop tells it, and leaves when it is closed.
class RecordingHandler : public Handler {
public:
    void resumed(EventLoop& loop) override {
        auto created = loop.create_window({.title = "Test", .inner_size = Size{320, 200}});
        if (!created) {
            log.push_back("no window: " + created.error().text);
            return loop.exit();
        }
        window = std::move(*created);
        log.push_back("resumed");
        // Called after the log entry, so whatever the hook sets off is written down after
        // "resumed".
        if (on_resumed) on_resumed(*window);
    }
    void resized(Size size) override {
        log.push_back("resized " + std::to_string(size.width) + "x" + std::to_string(size.height));
    }
    void close_requested(EventLoop& loop) override {
        log.push_back("close");
        loop.exit();
    }
    void redraw_requested(EventLoop& loop) override {
        log.push_back("redraw");
        if (on_redraw) on_redraw(loop);
    }
    void key_changed(Key key, bool pressed) override {
        log.push_back(std::string(key_name(key)) + (pressed ? " down" : " up"));
    }

    std::function<void(Window&)> on_resumed;
    std::function<void(EventLoop&)> on_redraw;
    // Null until resumed() succeeds. A window may refer to its loop, so the loop should be
    // declared before this handler and thus be destroyed after it.
    std::unique_ptr<Window> window;
    std::vector<std::string> log;
};

}  // namespace qv_window
