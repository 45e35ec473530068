#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "qv-engine/input.hpp"
#include "qv-gamepad/gamepad.hpp"
#include "qv-settings/pads.hpp"

// Turns what gamepads report into events of standard pads, and into raw events for the bindings.
namespace qv_pad {

std::vector<qv_settings::PadInfo> info(qv_gamepad::Gamepads& gamepads);

std::vector<qv_engine::PadEvent> translate(const qv_gamepad::Event& event);

// With the control numbers that all well-known pads share: see Profile::default_standard.
std::vector<qv_settings::RawEvent> std_events(const qv_gamepad::Event& event);

struct Pumped {
    std::vector<qv_settings::RawEvent> native;  // with the pads' own control codes
    std::vector<qv_settings::RawEvent> standard;
    std::vector<std::uint32_t> connected, disconnected;
};

// Takes all events that wait. Those of pads that pass the route test stay out of the input: their owner plays them
// into it through a binding profile.
Pumped pump_full(qv_gamepad::Gamepads& gamepads, qv_engine::EventInput& input,
                 const std::function<bool(std::uint32_t pad)>& is_routed);
void pump(qv_gamepad::Gamepads& gamepads, qv_engine::EventInput& input);

}  // namespace qv_pad
