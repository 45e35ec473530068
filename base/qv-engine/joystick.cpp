/*
 * Translates a pad into integer axes, a button mask and a hat angle, and reads bound actions back
 * out of that form. DiState::of makes the translation; action_value looks up the binding for an
 * action and lets Binding::value measure its control, and action_pressed applies a threshold to
 * the result.
 */
#include "qv-engine/joystick.hpp"

#include <algorithm>
#include <cmath>

namespace qv_engine {
namespace {

// Keeps bits 0 to 9, South to RightStickPress.
constexpr std::uint32_t joystick_buttons = 0x3FF;  // the d-pad's are told by the hat
constexpr float axis_range = 32767;
// Slightly more than axis_range, so a full deflection reads as about 0.99998.
constexpr float binding_range = 32767.5f;

std::int32_t axis_of(float value) {
    return static_cast<std::int32_t>(std::round(std::clamp(value, -1.0f, 1.0f) * axis_range));
}

// Opposite directions cancel out. Left is 27000, or 31500 together with up; right is 9000, or 4500
// with up.
std::uint32_t hat_of(const Pad& pad) {
    const int right = pad.is_pressed(DpadRight) - pad.is_pressed(DpadLeft);
    const int up = pad.is_pressed(DpadUp) - pad.is_pressed(DpadDown);
    if (right < 0) return static_cast<std::uint32_t>(27000 + 4500 * up);
    if (right > 0) return static_cast<std::uint32_t>(9000 - 4500 * up);
    if (up == 0) return DiState::centred;
    return up > 0 ? 0 : 18000;
}

}  // namespace

DiState DiState::of(const Pad& pad) {
    // Both triggers share the third axis, so pressing them equally reads as rest.
    return {.axes = {axis_of(pad.lx), axis_of(-pad.ly), axis_of(pad.lt - pad.rt), axis_of(pad.rx), axis_of(-pad.ry)},
            .buttons = pad.buttons & joystick_buttons,
            .pov = hat_of(pad)};
}

float Binding::value(const DiState& state, float dead_zone) const {
    switch (kind) {
        case Kind::Button:
            // The index is tested first because shifting a 32-bit value by 32 or more is
            // undefined.
            return index < 32 && (state.buttons >> index & 1) != 0 ? 1.0f : 0.0f;
        case Kind::HalfAxis: {
            if (index / 2u >= state.axes.size()) return 0;
            const auto axis = static_cast<float>(state.axes[index / 2u]);
            const float level = std::clamp(index % 2 == 0 ? axis : -axis, 0.0f, binding_range) / binding_range;
            // Rescaled to start from 0 at the edge of the dead zone: 0.6 with 0.2 gives 0.5.
            return level < dead_zone ? 0 : (level - dead_zone) / (1 - dead_zone);
        }
        case Kind::Hat: {
            // Only the low 16 bits count, so 0xFFFF means centred as well as 0xFFFFFFFF.
            if ((state.pov & 0xFFFF) == 0xFFFF) return 0;
            const auto degrees = static_cast<int>(state.pov / 100 + (state.pov < 4500 ? 360 : 0));
            return angle - 45 <= degrees && degrees <= angle + 45 ? 1.0f : 0.0f;
        }
    }
    return 0;
}

float joystick::action_value(std::span<const Binding> bindings, const DiState& state, std::uint8_t action,
                             float dead_zone) {
    // The first binding of an action decides; later ones for the same action are not consulted. An
    // unbound action gives 0 and so is not pressed.
    const auto bound = std::ranges::find(bindings, action, &Binding::action);
    return bound == bindings.end() ? 0 : bound->value(state, dead_zone);
}

bool joystick::action_pressed(std::span<const Binding> bindings, const DiState& state, std::uint8_t action,
                              float dead_zone) {
    return action_value(bindings, state, action, dead_zone) > 0.5f;
}

}  // namespace qv_engine
