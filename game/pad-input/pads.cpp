/*
 * Translates gamepad events into the forms that the engine and the settings take. visit_changes
 * holds the one mapping to a standard pad, and translate and std_events only wrap its results in
 * their own event types, so both agree on what a control means. native_event bypasses that mapping
 * and keeps the pad's own codes. pump feeds the engine, while pump_full collects the native and
 * the standard view of the same events side by side.
 */
#include "pad-input/pads.hpp"

#include <optional>
#include <utility>

namespace qv_pad {
namespace {

using qv_engine::PadAxis;
using qv_engine::PadButton;
using qv_engine::PadEvent;
using qv_gamepad::Control;
using qv_gamepad::EventKind;
using qv_settings::RawEvent;
using qv_settings::RawKey;

// An axis value of exactly this size already counts as pressed.
constexpr float dpad_pressed = 0.5f;

// Triggers and stick axes give nothing here, so a Pressed event of a trigger changes nothing on
// the standard pad; its value arrives through axis_of instead.
std::optional<PadButton> button_of(Control control) {
    switch (control) {
        case Control::South:
            return qv_engine::South;
        case Control::East:
            return qv_engine::East;
        case Control::West:
            return qv_engine::West;
        case Control::North:
            return qv_engine::North;
        case Control::LeftShoulder:
            return qv_engine::LeftShoulder;
        case Control::RightShoulder:
            return qv_engine::RightShoulder;
        case Control::Select:
            return qv_engine::Select;
        case Control::Start:
            return qv_engine::Start;
        case Control::LeftStickPress:
            return qv_engine::LeftStickPress;
        case Control::RightStickPress:
            return qv_engine::RightStickPress;
        case Control::DpadUp:
            return qv_engine::DpadUp;
        case Control::DpadDown:
            return qv_engine::DpadDown;
        case Control::DpadLeft:
            return qv_engine::DpadLeft;
        case Control::DpadRight:
            return qv_engine::DpadRight;
        default:
            return {};
    }
}

// The d-pad axes are left out because visit_changes turns them into buttons before it asks here.
std::optional<PadAxis> axis_of(Control control) {
    switch (control) {
        case Control::LeftStickX:
            return PadAxis::LeftX;
        case Control::LeftStickY:
            return PadAxis::LeftY;
        case Control::RightStickX:
            return PadAxis::RightX;
        case Control::RightStickY:
            return PadAxis::RightY;
        case Control::LeftTrigger:
            return PadAxis::LeftTrigger;
        case Control::RightTrigger:
            return PadAxis::RightTrigger;
        default:
            return {};
    }
}

// What an event changes on a standard pad: buttons, an axis, or nothing. A d-pad axis moves two buttons.
template <class OnButton, class OnAxis>
void visit_changes(const qv_gamepad::Event& event, OnButton on_button, OnAxis on_axis) {
    switch (event.kind) {
        case EventKind::Pressed:
        case EventKind::Released:
            if (const auto button = button_of(event.control)) on_button(*button, event.kind == EventKind::Pressed);
            break;
        case EventKind::ButtonValue:
        case EventKind::AxisValue:
            if (event.control == Control::DpadX) {
                // Both directions are reported for each value, so that a return to the centre or a
                // jump to the other side releases the old one. At -1 left is pressed and right
                // released; at 0 both are released.
                on_button(qv_engine::DpadLeft, event.value <= -dpad_pressed);
                on_button(qv_engine::DpadRight, event.value >= dpad_pressed);
            } else if (event.control == Control::DpadY) {
                on_button(qv_engine::DpadDown, event.value <= -dpad_pressed);
                on_button(qv_engine::DpadUp, event.value >= dpad_pressed);
            } else if (const auto axis = axis_of(event.control)) {
                on_axis(*axis, event.value);
            }
            break;
        case EventKind::Connected:
        case EventKind::Disconnected:
            break;
    }
}

// Keys are built from the code of the event and not from its control, so inputs without a place on
// the standard pad come through too. Connecting and disconnecting give nothing.
std::optional<RawEvent> native_event(const qv_gamepad::Event& event) {
    switch (event.kind) {
        case EventKind::Pressed:
            return RawEvent{RawKey::button(event.code), event.pad, 1};
        case EventKind::Released:
            return RawEvent{RawKey::button(event.code), event.pad, 0};
        case EventKind::ButtonValue:  // of a trigger, which may be a plain button
            // The upper 16 bits of the code tell the kind of input. A trigger that is a button
            // keeps a button key, the same as its Pressed and Released events have; others go on
            // as an axis.
            if (event.code >> 16 == std::to_underlying(qv_gamepad::InputKind::Button))
                return RawEvent{RawKey::button(event.code), event.pad, event.value};
            [[fallthrough]];
        case EventKind::AxisValue:
            return RawEvent{RawKey::axis(event.code), event.pad, event.value};
        default:
            return {};
    }
}

}  // namespace

// Lists the pads in the order in which pads() gives them.
std::vector<qv_settings::PadInfo> info(qv_gamepad::Gamepads& gamepads) {
    std::vector<qv_settings::PadInfo> pads;
    for (auto& pad : gamepads.pads()) {
        pads.push_back({.name = std::move(pad.name),
                        .id = pad.id,
                        .vendor = pad.vendor,
                        .product = pad.product,
                        .known_layout = pad.known_layout});
    }
    return pads;
}

// A connection or disconnection gives exactly one event. Others give none, one, or two for a d-pad
// axis.
std::vector<PadEvent> translate(const qv_gamepad::Event& event) {
    if (event.kind == EventKind::Connected) return {{event.pad, PadEvent::Connected{}}};
    if (event.kind == EventKind::Disconnected) return {{event.pad, PadEvent::Disconnected{}}};
    std::vector<PadEvent> events;
    visit_changes(
        event,
        [&](PadButton button, bool pressed) {
            events.push_back({event.pad, PadEvent::Button{qv_engine::mask_of(button), pressed}});
        },
        [&](PadAxis axis, float value) {
            events.push_back({event.pad, PadEvent::Axis{axis, value}});
        });
    return events;
}

// Connections are dropped here, as visit_changes ignores them; pump_full reports them in lists of
// their own.
std::vector<RawEvent> std_events(const qv_gamepad::Event& event) {
    std::vector<RawEvent> events;
    visit_changes(
        event,
        [&](PadButton button, bool pressed) {
            // The key holds the engine's button and not the pad's code as in native_event, so keys
            // of the two views must not be mixed.
            events.push_back({RawKey::button(button), event.pad, pressed ? 1.0f : 0.0f});
        },
        [&](PadAxis axis, float value) {
            events.push_back({RawKey::axis(std::to_underlying(axis)), event.pad, value});
        });
    return events;
}

// One event can land in several lists. Each list keeps the order of the events, but the order
// between lists is lost.
Pumped pump_full(qv_gamepad::Gamepads& gamepads) {
    Pumped pumped;
    for (const auto& event : gamepads.take_events()) {
        // Both views come from a single pass over what take_events returned, so they describe the
        // same events.
        if (const auto native = native_event(event)) pumped.native.push_back(*native);
        if (event.kind == EventKind::Connected) pumped.connected.push_back(event.pad);
        if (event.kind == EventKind::Disconnected) pumped.disconnected.push_back(event.pad);
        for (auto& standard : std_events(event)) pumped.standard.push_back(std::move(standard));
    }
    return pumped;
}

void pump(qv_gamepad::Gamepads& gamepads, qv_engine::EventInput& input) {
    for (const auto& event : gamepads.take_events()) {
        // Changes are pushed in the order of the events; for a d-pad axis the negative direction
        // goes first.
        for (const auto& change : translate(event)) input.push(change);
    }
}

}  // namespace qv_pad
