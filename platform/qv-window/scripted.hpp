#pragma once

#include <variant>
#include <vector>

#include "qv-window/window.hpp"

namespace qv_window {

// The steps of a scripted run, in the order in which they happen.
struct Resize {
    Size inner_size;
};
struct ChangeKey {
    Key key;
    bool pressed;
};
struct Close {};
struct Frames {
    int count;  // turns of the loop; each redraws when a redraw was requested
};
using ScriptStep = std::variant<Resize, ChangeKey, Close, Frames>;

// A loop that plays a script instead of listening to a window system, for tests and for machines without a display. It
// ends after the last step, or earlier when the handler asks for it.
class ScriptedEventLoop final : public EventLoop {
public:
    explicit ScriptedEventLoop(std::vector<ScriptStep> script, std::optional<Monitor> monitor = std::nullopt);

    std::expected<std::unique_ptr<Window>, Error> create_window(const WindowOptions& options) override;
    void run(Handler& handler) override;
    void exit() override;

private:
    class ScriptedWindow;
    void deliver_new_size(Handler& handler);

    std::vector<ScriptStep> script_;
    std::optional<Monitor> monitor_;
    Size inner_size_{1280, 720};
    std::optional<Size> new_size_;  // that the handler does not know yet
    bool redraw_requested_ = false;
    bool exiting_ = false;
};

}  // namespace qv_window
