#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "qv-engine/input.hpp"

// A pad seen as an old-style joystick, and actions bound to its controls.
namespace qv_engine {

struct DiState {
    static constexpr std::uint32_t centred = 0xFFFFFFFF;

    std::array<std::int32_t, 8> axes{};  // X, Y (down positive), Z (triggers), Rx, Ry, Rz, two sliders; +-32767
    std::uint32_t buttons = 0;
    std::uint32_t pov = centred;  // hundredths of a degree, clockwise from up

    bool operator==(const DiState&) const = default;
    static DiState of(const Pad& pad);
};

struct Binding {
    enum class Kind : std::uint8_t { Button, HalfAxis, Hat };

    std::uint16_t angle = 0;  // of the hat, degrees; up is 360
    std::uint8_t action = 0;
    std::uint8_t index = 0;  // button; or twice the axis, plus 1 for its negative half
    Kind kind = Kind::Button;

    float value(const DiState& state, float dead_zone) const;  // 0 to 1
};

namespace joystick {

float action_value(std::span<const Binding> bindings, const DiState& state, std::uint8_t action, float dead_zone);
bool action_pressed(std::span<const Binding> bindings, const DiState& state, std::uint8_t action, float dead_zone);

}  // namespace joystick

}  // namespace qv_engine
