#pragma once

#include <memory>
#include <vector>

#include "qv-engine/input.hpp"
#include "qv-gamepad/gamepad.hpp"
#include "qv-native/pad_router.hpp"
#include "qv-settings/model.hpp"
#include "qv-settings/pads.hpp"
#include "qv-window/keys.hpp"

namespace qv_native {

// What an open menu takes.
class MenuInput {
public:
    virtual ~MenuInput() = default;
    virtual void key(qv_settings::Key key) = 0;
    virtual void raw(const qv_settings::RawEvent& event) = 0;  // every control of every device
    virtual bool is_capturing() const = 0;                     // a pad's controls are being bound
    virtual void set_pads(const std::vector<qv_settings::PadInfo>& pads) = 0;
    virtual const qv_settings::Settings& settings() const = 0;
};

// What the player does in a race.
struct Controls {
    float steer = 0;  // -1 to 1, right positive
    float throttle = 0, brake = 0;
    bool handbrake = false, rewind = false, respawn = false, next_camera = false;

    bool operator==(const Controls&) const = default;
};

// Leads the keyboard and the gamepads to the menu, or else to the race.
class InputRouting {
public:
    static constexpr std::uint32_t keyboard = 1000;  // its number among the pads

    InputRouting(pads::PadRouter router, std::unique_ptr<qv_gamepad::Gamepads> gamepads)
        : router_(std::move(router)), gamepads_(std::move(gamepads)) {}

    void key(qv_window::Key key, bool pressed, MenuInput* menu);  // a repeat counts as a press
    void pump(MenuInput* menu);                                   // the gamepads, once a frame

    // The keyboard joins the race with nothing held down.
    void race_started();

    // The controls of the first device: a gamepad goes before the keyboard.
    Controls poll();

private:
    pads::PadRouter router_;
    std::unique_ptr<qv_gamepad::Gamepads> gamepads_;  // may be null
    qv_engine::EventInput input_;
};

}  // namespace qv_native
