/*
 * Holds two hooks for the whole process, one for messages and one for giving others a turn, and
 * hands the pipeline settings on to qv_scene. Without a hook, `say` and `yield_now` do nothing.
 */
#include "qv-visual/progress.hpp"

#include <atomic>

#include "qv-scene/pipeline.hpp"

namespace qv_visual {
namespace {

template <typename... Args>
struct Hook {
    std::atomic<void (*)(Args...)> function = nullptr;

    void set(void (*given)(Args...)) {
        // The exchange succeeds only while the hook is still null, so later ones are ignored.
        void (*none)(Args...) = nullptr;
        function.compare_exchange_strong(none, given);
    }
    void call(Args... args) {
        if (const auto given = function.load()) given(args...);
    }
};

Hook<std::string_view> listener;
Hook<> turn;

}  // namespace

void progress::set(void (*hook)(std::string_view)) {
    listener.set(hook);
}
void progress::say(std::string_view text) {
    listener.call(text);
}

void progress::set_yield(void (*hook)()) {
    turn.set(hook);
}
void progress::yield_now() {
    turn.call();
}

void progress::set_clock(double (*milliseconds)()) {
    qv_scene::pipeline::set_clock(milliseconds);
}
void progress::set_unchecked_pipelines(bool on) {
    qv_scene::pipeline::set_unchecked(on);
}

}  // namespace qv_visual
