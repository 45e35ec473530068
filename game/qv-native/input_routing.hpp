#pragma once

#include <map>
#include <memory>
#include <set>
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
    virtual void start() = 0;                                  // the pads' button that leaves a race
    virtual void raw(const qv_settings::RawEvent& event) = 0;  // every control of every device
    virtual bool is_capturing() const = 0;                     // a pad's controls are being bound
    virtual void set_pads(const std::vector<qv_settings::PadInfo>& pads) = 0;
    virtual const qv_settings::Settings& settings() const = 0;
};

using Controls = qv_settings::PadDrive;

// Leads the keyboard and the gamepads to the menu, or else to the race. What a control does is told by binding profiles
// alone; those of a standard pad and of the keyboard are in qv-settings.
class InputRouting {
public:
    static constexpr std::uint32_t keyboard = 1000;  // its number among the pads

    InputRouting(pads::PadRouter router, std::unique_ptr<qv_gamepad::Gamepads> gamepads)
        : router_(std::move(router)), gamepads_(std::move(gamepads)) {}

    // A repeat counts as a press, but menus take it for directions only, and only when the press began in them.
    void key(qv_window::Key key, bool pressed, MenuInput* menu);
    void pump(MenuInput* menu);  // the gamepads, once a frame

    // The keyboard joins the race with nothing held down.
    void race_started();

    // The controls of the first device: a gamepad goes before the keyboard. A key that was only tapped since the last
    // call counts as held this once.
    Controls poll();

    // The gamepad that drives; null when the keyboard does.
    const qv_settings::PadInfo* driving_pad() const { return router_.driving_pad(); }

    const qv_settings::Settings& settings() const { return router_.settings(); }

    // Every device, the first one first, as what its bindings make of it.
    std::vector<qv_engine::Pad> pads() const;

private:
    void catch_up(MenuInput& menu);

    pads::PadRouter router_;
    std::unique_ptr<qv_gamepad::Gamepads> gamepads_;  // may be null
    qv_settings::PadTracker keys_;                    // held in a race
    std::map<qv_window::Key, bool> down_;             // all keys that are, and whether that began in the open menu
    bool keyboard_joined_ = false;
    bool menu_was_open_ = false, start_is_down_ = false;  // at the last pump
    std::vector<qv_settings::PadInfo> told_pads_;         // what the menu was last given
};

}  // namespace qv_native
