#pragma once

#include "qv-gamepad/gamepad.hpp"

namespace qv_gamepad {

// Pads that exist only in a test or a scripted run.
class ScriptedGamepads final : public Gamepads {
public:
    void connect(PadInfo pad);
    void disconnect(std::uint32_t pad);
    void send(const Event& event);  // a change of a control

    std::vector<PadInfo> pads() override;
    std::vector<Event> take_events() override;

private:
    std::vector<PadInfo> pads_;
    std::vector<Event> events_;
};

}  // namespace qv_gamepad
