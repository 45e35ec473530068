#pragma once

#include <chrono>
#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "frame-host/display.hpp"
#include "qv-native/args.hpp"
#include "qv-native/input_routing.hpp"
#include "qv-native/menus.hpp"
#include "qv-render/renderer.hpp"
#include "qv-sandbox/script.hpp"

namespace qv_native {

class Game;

// What runs in the window: the menus, a race that they started, or a race alone. It begins with one of the two
// open_menus() and open_race().
class Host final : public qv_game::DisplayHost {
public:
    // The renderer must outlive it.
    Host(qv_render::Renderer& renderer, InputRouting input, sandbox::Args args);
    ~Host() override;

    // Errors are for people.
    std::expected<void, std::string> open_menus(Menus::Surroundings surroundings);
    std::expected<void, std::string> open_race();  // the one that the options ask for

    void pump() override;
    void update(std::uint32_t ticks) override;
    void render(float alpha) override;

    void key(qv_window::Key key, bool pressed);
    void resize(std::uint32_t width, std::uint32_t height);  // of the window; 0 by 0 while it is minimised

    bool is_over() const { return is_over_; }  // the player wants to leave the program
    const qv_settings::Settings& settings() const { return input_.settings(); }  // with the player's latest changes
    std::uint64_t total_ticks() const { return total_ticks_; }
    bool presented() const { return presented_; }  // the last frame reached the screen
    std::vector<qv_gpu::Error> take_errors();      // what went wrong in drawing since the last call

private:
    // A race that the menus started.
    struct FromMenu {
        qv_career::finish::Race entry;                  // into the career
        std::optional<std::uint64_t> finished_at = {};  // tick
    };

    Menus* open_menu() { return game_ ? nullptr : menus_.get(); }  // null while a race runs
    void update_menus(std::uint32_t ticks);
    void start_race(const qv_frontend::Choice& choice);
    void update_race(std::uint32_t ticks);
    void tell_driver();
    void tell_input(const Controls& controls);
    void finish_race();
    void leave_race();

    qv_render::Renderer& renderer_;
    InputRouting input_;
    sandbox::Args args_;
    std::optional<qv_sandbox::Script> script_;  // drives instead of the player, who keeps the buttons

    std::unique_ptr<Menus> menus_;     // null when the program began with a race
    std::unique_ptr<Game> game_;       // null while the menus are in front
    std::optional<FromMenu> started_;  // with menus and a game

    bool is_over_ = false;
    std::uint64_t total_ticks_ = 0;
    bool presented_ = false;
    std::vector<qv_gpu::Error> errors_;  // of the window's surface
    std::string driving_pad_;            // its name, once the player knows it
    std::chrono::steady_clock::time_point told_input_at_ = std::chrono::steady_clock::now();
};

}  // namespace qv_native
