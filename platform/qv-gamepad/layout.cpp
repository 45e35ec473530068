#include "qv-gamepad/layout.hpp"

#include <algorithm>
#include <bit>
#include <charconv>
#include <optional>
#include <utility>

namespace qv_gamepad {

namespace {

constexpr std::pair<std::string_view, Control> control_names[] = {
    {"a", Control::south},
    {"b", Control::east},
    {"x", Control::west},
    {"y", Control::north},
    {"leftshoulder", Control::left_shoulder},
    {"rightshoulder", Control::right_shoulder},
    {"lefttrigger", Control::left_trigger},
    {"righttrigger", Control::right_trigger},
    {"back", Control::select},
    {"start", Control::start},
    {"guide", Control::mode},
    {"leftstick", Control::left_stick_press},
    {"rightstick", Control::right_stick_press},
    {"dpup", Control::dpad_up},
    {"dpdown", Control::dpad_down},
    {"dpleft", Control::dpad_left},
    {"dpright", Control::dpad_right},
    {"leftx", Control::left_stick_x},
    {"lefty", Control::left_stick_y},
    {"rightx", Control::right_stick_x},
    {"righty", Control::right_stick_y},
    {"paddle1", Control::other},
    {"paddle2", Control::other},
    {"paddle3", Control::other},
    {"paddle4", Control::other},
    {"misc1", Control::other},
    {"touchpad", Control::other},
};

bool is_trigger(Control control) {
    return control == Control::left_trigger || control == Control::right_trigger;
}

std::optional<std::uint32_t> number(std::string_view text) {
    std::uint32_t value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc{} || end != text.data() + text.size()) return std::nullopt;
    return value;
}

// Takes the text up to the separator off the front.
std::string_view take_field(std::string_view& text, char separator) {
    const std::size_t end = std::min(text.find(separator), text.size());
    const std::string_view field = text.substr(0, end);
    text.remove_prefix(std::min(end + 1, text.size()));
    return field;
}

}  // namespace

Layout::Layout(std::string_view mapping) {
    take_field(mapping, ',');  // the model's identifier
    take_field(mapping, ',');  // its name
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
    if (named == std::end(control_names) || input.empty()) return;
    Control control = named->second;

    const char half = input.front() == '+' || input.front() == '-' ? input.front() : ' ';
    if (half != ' ') input.remove_prefix(1);
    const bool backwards = input.ends_with('~');
    if (backwards) input.remove_suffix(1);
    if (input.empty()) return;
    const char kind = input.front();
    input.remove_prefix(1);

    if (kind == 'b') {
        if (const auto button = number(input)) places_.push_back({native_code(InputKind::button, *button), control});
    } else if (kind == 'h') {
        const auto hat = number(take_field(input, '.'));
        const auto direction = number(input);
        if (!hat || !direction || !std::has_single_bit(*direction)) return;
        const std::uint32_t index = *hat * 4 + std::countr_zero(*direction);
        places_.push_back({native_code(InputKind::hat_button, index), control});
    } else if (kind == 'a') {
        const auto axis = number(input);
        if (!axis) return;
        float zero = is_trigger(control) && half == ' ' ? -1.f : 0.f;
        float one = half == '-' ? -1.f : 1.f;
        if (backwards) {
            zero = -zero;
            one = -one;
        }
        // Sticks report down as positive.
        if (control == Control::left_stick_y || control == Control::right_stick_y) one = -one;
        // A d-pad on two axes: the positive direction of each says which way it runs.
        if (control == Control::dpad_down || control == Control::dpad_left) return;
        if (control == Control::dpad_up) control = Control::dpad_y;
        if (control == Control::dpad_right) control = Control::dpad_x;
        places_.push_back({native_code(InputKind::axis, *axis), control, zero, one});
    }
}

void Layout::button_changed(std::uint32_t pad, std::uint32_t code, bool pressed, std::vector<Event>& events) const {
    const EventKind kind = pressed ? EventKind::pressed : EventKind::released;
    if (places_.empty()) events.push_back({kind, pad, Control::other, code});
    for (const Place& place : places_) {
        if (place.code == code) events.push_back({kind, pad, place.control, code});
    }
}

void Layout::axis_changed(std::uint32_t pad, std::uint32_t code, float position, std::vector<Event>& events) const {
    if (places_.empty()) events.push_back({EventKind::axis_value, pad, Control::other, code, position});
    for (const Place& place : places_) {
        if (place.code != code) continue;
        const float value = (position - place.zero) / (place.one - place.zero);
        if (is_trigger(place.control)) {
            events.push_back({EventKind::button_value, pad, place.control, code, std::clamp(value, 0.f, 1.f)});
        } else {
            events.push_back({EventKind::axis_value, pad, place.control, code, std::clamp(value, -1.f, 1.f)});
        }
    }
}

}  // namespace qv_gamepad
