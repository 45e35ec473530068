#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "pad-input/pads.hpp"
#include "qv-gamepad/gamepad.hpp"
#include "qv-settings/model.hpp"
#include "qv-settings/pads.hpp"

namespace qv_native::pads {

// Reads every gamepad through the bindings that it has in the settings, or else through those of a standard pad. One
// whose layout nobody knows counts only once the player has bound it.
class PadRouter {
public:
    explicit PadRouter(qv_settings::Settings settings) : settings_(std::move(settings)) {}

    const qv_settings::Settings& settings() const { return settings_; }
    void set_settings(const qv_settings::Settings& settings);
    const std::vector<qv_settings::PadInfo>& pads() const { return pads_; }         // at the last pump
    std::vector<qv_settings::RawEvent> levels() const { return native_.levels(); }  // of all controls

    qv_pad::Pumped pump(qv_gamepad::Gamepads& gamepads);  // once a frame
    const qv_settings::PadInfo* driving_pad() const;      // the first one that can drive; null without one
    std::optional<qv_settings::PadDrive> drive() const;   // by that pad
    void end_of_look() {
        native_.end_of_look();
        standard_.end_of_look();
    }

    // Every pad that can drive, the first one first, as what its bindings make of it.
    std::vector<qv_engine::Pad> states() const;

    std::vector<qv_settings::Key> nav_keys();  // menu keys newly pressed on any pad

private:
    // A pad's controls, by the numbers that its bindings name.
    struct Reading {
        const qv_settings::PadTracker& tracker;
        const qv_settings::Profile& profile;
    };
    std::optional<Reading> reading(const qv_settings::PadInfo& pad) const;

    qv_settings::Settings settings_;
    std::vector<qv_settings::PadInfo> pads_;
    qv_settings::PadTracker native_, standard_;
    qv_settings::Nav nav_;
};

}  // namespace qv_native::pads
