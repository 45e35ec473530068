#pragma once

#include <cstdint>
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

// Both take all events that wait: as raw events, or into the states of standard pads.
Pumped pump_full(qv_gamepad::Gamepads& gamepads);
void pump(qv_gamepad::Gamepads& gamepads, qv_engine::EventInput& input);

}  // namespace qv_pad
