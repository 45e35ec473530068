#pragma once

#include <cstdint>
#include <vector>

#include "frame-host/display.hpp"
#include "qv-native/input_routing.hpp"
#include "qv-render/renderer.hpp"

namespace qv_native {

// What runs in the window. So far this is the test frame; races and menus will join.
class Host final : public qv_game::DisplayHost {
public:
    Host(qv_render::Renderer renderer, InputRouting input) : renderer_(std::move(renderer)), input_(std::move(input)) {}

    void pump() override { input_.pump(nullptr); }
    void update(std::uint32_t ticks) override { total_ticks_ += ticks; }
    void render(float) override { presented_ = renderer_.render(); }

    void key(qv_window::Key key, bool pressed) { input_.key(key, pressed, nullptr); }
    void resize(std::uint32_t width, std::uint32_t height) { renderer_.resize(width, height); }

    std::uint64_t total_ticks() const { return total_ticks_; }
    std::vector<qv_gpu::Error> take_gpu_errors() const { return renderer_.device().take_errors(); }
    bool presented() const { return presented_; }  // the last frame reached the screen

private:
    qv_render::Renderer renderer_;
    InputRouting input_;
    std::uint64_t total_ticks_ = 0;
    bool presented_ = false;
};

}  // namespace qv_native
