/*
 * Plays a list of steps to a handler on the caller's thread. The window has no state of its own:
 * it reads and writes the loop's fields, so it must not be used after the loop is gone. A new size
 * or a redraw that is asked for through the window is only noted, and run() delivers it at the
 * next step or frame, if one follows.
 */
#include "qv-window/scripted.hpp"

#include <utility>

namespace qv_window {

class ScriptedEventLoop::ScriptedWindow final : public Window {
public:
    explicit ScriptedWindow(ScriptedEventLoop& loop) : loop_(loop) {}

    Size inner_size() const override { return loop_.inner_size_; }
    NativeHandle native_handle() const override { return {}; }
    std::optional<Monitor> monitor() const override { return loop_.monitor_; }
    void set_inner_size(Size inner_size) override { loop_.new_size_ = inner_size; }
    void set_fullscreen(bool) override {}  // there is no screen to fill
    void request_redraw() override { loop_.redraw_requested_ = true; }

private:
    ScriptedEventLoop& loop_;
};

ScriptedEventLoop::ScriptedEventLoop(std::vector<ScriptStep> script, std::optional<Monitor> monitor)
    : script_(std::move(script)), monitor_(std::move(monitor)) {}

std::expected<std::unique_ptr<Window>, Error> ScriptedEventLoop::create_window(const WindowOptions& options) {
    if (options.inner_size) inner_size_ = *options.inner_size;
    return std::make_unique<ScriptedWindow>(*this);
}

void ScriptedEventLoop::run(Handler& handler) {
    exiting_ = false;
    handler.resumed(*this);
    for (const ScriptStep& step : script_) {
        if (exiting_) return;
        deliver_new_size(handler);
        if (const auto* resize = std::get_if<Resize>(&step)) {
            inner_size_ = resize->inner_size;
            handler.resized(inner_size_);
        } else if (const auto* change = std::get_if<ChangeKey>(&step)) {
            handler.key_changed(change->key, change->pressed);
        } else if (std::holds_alternative<Close>(step)) {
            handler.close_requested(*this);
        } else {
            const int count = std::get<Frames>(step).count;
            for (int frame = 0; frame < count && !exiting_; ++frame) {
                deliver_new_size(handler);
                // The flag is cleared before the call, so a handler that asks again while it
                // redraws is served in the next turn. With Frames{3} and a single request, one
                // turn redraws and two do nothing.
                if (std::exchange(redraw_requested_, false)) handler.redraw_requested(*this);
            }
        }
    }
}

void ScriptedEventLoop::deliver_new_size(Handler& handler) {
    // The request is taken out first, so a size set from within resized() waits for the next
    // delivery instead of being lost.
    if (const auto size = std::exchange(new_size_, {})) handler.resized(inner_size_ = *size);
}

void ScriptedEventLoop::exit() {
    exiting_ = true;
}

}  // namespace qv_window
