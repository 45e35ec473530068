#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "frame-host/display.hpp"
#include "qv-native/input_routing.hpp"
#include "qv-render/renderer.hpp"
#include "qv-sandbox/script.hpp"

namespace qv_native {

class Game;

// What runs in the window: a race, driven by the player or by a script. Menus will join it.
class Host final : public qv_game::DisplayHost {
public:
    struct Extras {
        std::optional<qv_sandbox::Script> script;  // drives instead of the player, who keeps the buttons
        bool pad_debug = false;                    // tells every second what the input devices do
    };
    // The renderer must outlive it.
    Host(qv_render::Renderer& renderer, InputRouting input, std::unique_ptr<Game> game, Extras extras);

    ~Host() override;

    void pump() override;
    void update(std::uint32_t ticks) override;
    void render(float alpha) override;

    void key(qv_window::Key key, bool pressed);
    void resize(std::uint32_t width, std::uint32_t height);  // of the window; 0 by 0 while it is minimised

    std::uint64_t total_ticks() const { return total_ticks_; }
    bool presented() const { return presented_; }  // the last frame reached the screen
    std::vector<qv_gpu::Error> take_errors();      // what went wrong in drawing since the last call

private:
    void tell_input(const Controls& controls);

    qv_render::Renderer& renderer_;
    InputRouting input_;
    std::unique_ptr<Game> game_;
    Extras extras_;
    std::uint64_t total_ticks_ = 0;
    bool presented_ = false;
    std::vector<qv_gpu::Error> errors_;  // of the window's surface
    std::chrono::steady_clock::time_point told_input_at_ = std::chrono::steady_clock::now();
};

}  // namespace qv_native
