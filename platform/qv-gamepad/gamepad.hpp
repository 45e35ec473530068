#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <string>
#include <vector>

// Gamepads, wheels and joysticks as they report themselves: no dead zone, no smoothing, nothing converted.
namespace qv_gamepad {

struct Error {
    std::string text;
};

// A control by its place on a standard pad.
enum class Control : std::uint8_t {
    Other,  // a control without a place there; its code still tells it apart
    South,
    East,
    West,
    North,
    LeftShoulder,
    RightShoulder,
    LeftTrigger,  // the lower ones, which are analog on most pads
    RightTrigger,
    Select,
    Start,
    Mode,
    LeftStickPress,
    RightStickPress,
    DpadUp,
    DpadDown,
    DpadLeft,
    DpadRight,
    LeftStickX,  // right is positive
    LeftStickY,  // up is positive
    RightStickX,
    RightStickY,
    DpadX,  // only where the pad reports its d-pad as two axes
    DpadY,
};

enum class EventKind : std::uint8_t {
    Connected,  // also sent for every pad that is there when the program starts
    Disconnected,
    Pressed,
    Released,
    ButtonValue,  // of an analog trigger: 0 .. 1
    AxisValue,    // -1 .. 1
};

struct Event {
    EventKind kind;
    std::uint32_t pad;  // tells the pad apart while the program runs
    Control control = Control::Other;
    std::uint32_t code = 0;  // native_code() of the control
    float value = 0;
    bool operator==(const Event&) const = default;
};

// The parts of a pad that have numbers of their own. A hat has four buttons: up, right, down, left.
enum class InputKind : std::uint8_t { Button = 1, HatButton = 2, Axis = 3 };

// One physical control of one pad model. Binding profiles store these numbers, so they never change.
constexpr std::uint32_t native_code(InputKind kind, std::uint32_t index) {
    return std::uint32_t{static_cast<std::uint8_t>(kind)} << 16 | index;
}

struct PadInfo {
    std::string name;
    std::uint32_t id = 0;
    std::uint16_t vendor = 0;  // USB identifiers, 0 when unknown
    std::uint16_t product = 0;
    bool known_layout = true;  // else each of its controls is `Other`, until a player binds them
};

class Gamepads {
public:
    virtual ~Gamepads() = default;
    virtual std::vector<PadInfo> pads() = 0;       // those connected now
    virtual std::vector<Event> take_events() = 0;  // what happened since the last call, in order
};

std::expected<std::unique_ptr<Gamepads>, Error> open();

}  // namespace qv_gamepad
