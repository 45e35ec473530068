/*
 * Turns one line of SDL's mapping text into a table of places, then uses that table to translate
 * raw button and axis changes into events. The constructor cuts the line into fields and hands
 * them to add(), which stores an entry for an input it can read and silently skips the rest.
 * button_changed() and axis_changed() search the table by native code. An empty table stands for
 * an unknown pad, whose changes pass through as `Other`.
 */
#include "qv-gamepad/layout.hpp"

#include <algorithm>
#include <bit>
#include <utility>

#include "qv-base/numbers.hpp"

namespace qv_gamepad {

namespace {

using qv_base::parse_u32;

// A name that is missing here is dropped by add(). Those mapped to `Other` are listed so that they
// still get a place, and their changes are reported with the code alone.
constexpr std::pair<std::string_view, Control> control_names[] = {
    {"a", Control::South},
    {"b", Control::East},
    {"x", Control::West},
    {"y", Control::North},
    {"leftshoulder", Control::LeftShoulder},
    {"rightshoulder", Control::RightShoulder},
    {"lefttrigger", Control::LeftTrigger},
    {"righttrigger", Control::RightTrigger},
    {"back", Control::Select},
    {"start", Control::Start},
    {"guide", Control::Mode},
    {"leftstick", Control::LeftStickPress},
    {"rightstick", Control::RightStickPress},
    {"dpup", Control::DpadUp},
    {"dpdown", Control::DpadDown},
    {"dpleft", Control::DpadLeft},
    {"dpright", Control::DpadRight},
    {"leftx", Control::LeftStickX},
    {"lefty", Control::LeftStickY},
    {"rightx", Control::RightStickX},
    {"righty", Control::RightStickY},
    {"paddle1", Control::Other},
    {"paddle2", Control::Other},
    {"paddle3", Control::Other},
    {"paddle4", Control::Other},
    {"misc1", Control::Other},
    {"touchpad", Control::Other},
};

bool is_trigger(Control control) {
    return control == Control::LeftTrigger || control == Control::RightTrigger;
}

// Takes the text up to the separator off the front.
std::string_view take_field(std::string_view& text, char separator) {
    // Without a separator find() gives npos, so the whole text is the field and nothing is left.
    // The second min() keeps remove_prefix() within the text in that case.
    const std::size_t end = std::min(text.find(separator), text.size());
    const std::string_view field = text.substr(0, end);
    text.remove_prefix(std::min(end + 1, text.size()));
    return field;
}

}  // namespace

Layout::Layout(std::string_view mapping) {
    take_field(mapping, ',');  // the model's identifier
    take_field(mapping, ',');  // its name
    // Ends because take_field() shortens a text that is not empty by at least one character. A
    // comma at the end of the line adds no field.
    while (!mapping.empty()) {
        std::string_view input = take_field(mapping, ',');
        const std::string_view name = take_field(input, ':');
        add(name, input);
    }
}

// Inputs are "b3" (button 3), "h0.4" (hat 0, the direction with bit 4) and "a2" (axis 2), which may be one half of the
// axis ("+a2", "-a2") or run backwards ("a2~").
void Layout::add(std::string_view name, std::string_view input) {
    const auto* named = std::ranges::find(control_names, name, &std::pair<std::string_view, Control>::first);
    // Fields that describe no control, such as "platform:Linux", end here.
    if (named == std::end(control_names) || input.empty()) return;
    Control control = named->second;

    // The sign stands before the kind, so it has to go before the kind is read. A blank means the
    // whole axis.
    const char half = input.front() == '+' || input.front() == '-' ? input.front() : ' ';
    if (half != ' ') input.remove_prefix(1);
    const bool backwards = input.ends_with('~');
    if (backwards) input.remove_suffix(1);
    if (input.empty()) return;
    const char kind = input.front();
    input.remove_prefix(1);

    if (kind == 'b') {
        if (const auto button = parse_u32(input)) places_.push_back({native_code(InputKind::Button, *button), control});
    } else if (kind == 'h') {
        const auto hat = parse_u32(take_field(input, '.'));
        const auto direction = parse_u32(input);
        // Zero and combined directions have no button of their own. Bits 1, 2, 4 and 8 become 0 to
        // 3, so "h0.8" is index 3 and "h1.2" is 1 * 4 + 1 = 5.
        if (!hat || !direction || !std::has_single_bit(*direction)) return;
        const std::uint32_t index = *hat * 4 + std::countr_zero(*direction);
        places_.push_back({native_code(InputKind::HatButton, index), control});
    } else if (kind == 'a') {
        const auto axis = parse_u32(input);
        if (!axis) return;
        // A trigger on a whole axis rests at -1 and is fully pulled at 1. On half an axis it
        // starts from the middle: "-a2" runs from 0 to -1.
        float zero = is_trigger(control) && half == ' ' ? -1.f : 0.f;
        float one = half == '-' ? -1.f : 1.f;
        if (backwards) {
            zero = -zero;
            one = -one;
        }
        // Sticks report down as positive.
        if (control == Control::LeftStickY || control == Control::RightStickY) one = -one;
        // A d-pad on two axes: the positive direction of each says which way it runs.
        if (control == Control::DpadDown || control == Control::DpadLeft) return;
        // "dpup:-a2" has one = -1, so position -1 becomes DpadY = 1. The same entry covers down,
        // as -1.
        if (control == Control::DpadUp) control = Control::DpadY;
        if (control == Control::DpadRight) control = Control::DpadX;
        places_.push_back({native_code(InputKind::Axis, *axis), control, zero, one});
    }
}

void Layout::button_changed(std::uint32_t pad, std::uint32_t code, bool pressed, std::vector<Event>& events) const {
    const EventKind kind = pressed ? EventKind::Pressed : EventKind::Released;
    // The loop below has nothing to visit then, so the change is reported once.
    if (places_.empty()) events.push_back({kind, pad, Control::Other, code});
    for (const Place& place : places_) {
        if (place.code != code) continue;
        // A trigger that is a mere switch still reports a value, 1 or 0, as an analog one does.
        if (is_trigger(place.control)) {
            events.push_back({EventKind::ButtonValue, pad, place.control, code, pressed ? 1.f : 0.f});
        } else {
            events.push_back({kind, pad, place.control, code});
        }
    }
}

void Layout::axis_changed(std::uint32_t pad, std::uint32_t code, float position, std::vector<Event>& events) const {
    if (places_.empty()) events.push_back({EventKind::AxisValue, pad, Control::Other, code, position});
    for (const Place& place : places_) {
        if (place.code != code) continue;
        // Maps zero to 0 and one to 1: a trigger from -1 to 1 at position 0.5 gives 1.5 / 2 =
        // 0.75. add() never stores equal ends, so the divisor is not 0. Clamping holds a trigger
        // on half an axis at 0 while the other half is in use.
        const float value = (position - place.zero) / (place.one - place.zero);
        if (is_trigger(place.control)) {
            events.push_back({EventKind::ButtonValue, pad, place.control, code, std::clamp(value, 0.f, 1.f)});
        } else {
            events.push_back({EventKind::AxisValue, pad, place.control, code, std::clamp(value, -1.f, 1.f)});
        }
    }
}

}  // namespace qv_gamepad
