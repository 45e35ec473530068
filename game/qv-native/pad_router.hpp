#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <vector>

#include "pad-input/pads.hpp"
#include "qv-engine/input.hpp"
#include "qv-gamepad/gamepad.hpp"
#include "qv-settings/model.hpp"
#include "qv-settings/pads.hpp"

namespace qv_native::pads {

// Leads every gamepad into the input. A pad with bindings of its own is routed: its controls are read through them and
// played into the input as those of a standard pad. All others go in directly.
class PadRouter {
public:
    explicit PadRouter(qv_settings::Settings settings) : settings_(std::move(settings)) {}

    const qv_settings::Settings& settings() const { return settings_; }
    void set_settings(const qv_settings::Settings& settings);
    const std::vector<qv_settings::PadInfo>& pads() const { return pads_; }  // at the last pump

    qv_pad::Pumped pump(qv_gamepad::Gamepads& gamepads, qv_engine::EventInput& input);  // once a frame
    void synthesize(qv_engine::EventInput& input);                                      // plays the routed pads
    std::vector<qv_settings::Key> nav_keys();  // menu keys newly pressed on any pad

private:
    bool needs_route(const qv_settings::PadInfo& pad) const;

    qv_settings::Settings settings_;
    std::vector<qv_settings::PadInfo> pads_;
    std::set<std::uint32_t> routed_;
    qv_settings::PadTracker native_, standard_;
    qv_settings::Nav nav_;
    std::map<std::uint32_t, qv_settings::PadDrive> driven_;  // what routed pads were last played as
};

}  // namespace qv_native::pads
