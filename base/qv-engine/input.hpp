#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

// Every input device as a small standard pad.
namespace qv_engine {

// Bits of Pad::buttons, by their number on a standard pad.
enum PadButton : std::uint32_t {
    South,
    East,
    West,
    North,
    LeftShoulder,
    RightShoulder,
    Select,
    Start,
    LeftStickPress,
    RightStickPress,
    DpadUp,
    DpadDown,
    DpadLeft,
    DpadRight,
};
constexpr std::uint32_t mask_of(PadButton button) {
    return 1u << button;
}

enum class PadAxis : std::uint8_t { LeftX, LeftY, RightX, RightY, LeftTrigger, RightTrigger };

struct Pad {
    float lx = 0, ly = 0;  // left stick, -1 to 1; up is positive
    float rx = 0, ry = 0;
    float lt = 0, rt = 0;  // triggers, 0 to 1
    std::uint32_t buttons = 0;

    bool operator==(const Pad&) const = default;
    bool is_pressed(PadButton button) const { return (buttons & mask_of(button)) != 0; }
};

// One change of one device.
struct PadEvent {
    struct Connected {
        bool operator==(const Connected&) const = default;
    };
    struct Disconnected {
        bool operator==(const Disconnected&) const = default;
    };
    struct Button {
        std::uint32_t mask = 0;
        bool pressed = false;
        bool operator==(const Button&) const = default;
    };
    struct Axis {
        PadAxis axis = PadAxis::LeftX;
        float value = 0;
        bool operator==(const Axis&) const = default;
    };

    std::uint32_t pad = 0;
    std::variant<Connected, Disconnected, Button, Axis> change;

    bool operator==(const PadEvent&) const = default;
};

struct InputState {
    std::vector<Pad> pads;           // in the order of their identifiers
    std::vector<std::string> texts;  // no device fills it yet
};

// Keeps the pads' states from their events.
class EventInput {
public:
    explicit EventInput(std::optional<float> dead_zone = {}) : dead_zone_(dead_zone) {}

    void push(const PadEvent& event);  // events of a pad that is not connected are dropped
    InputState poll() const;

private:
    std::optional<float> dead_zone_;  // of both sticks
    std::map<std::uint32_t, Pad> pads_;
};

namespace input {

// A stick's position with its inner part taken as rest; beyond it the length grows from 0 to 1.
std::pair<float, float> dead_zone(std::pair<float, float> stick, float dead_zone);

}  // namespace input

}  // namespace qv_engine
