/*
 * Keeps a list of pads and a queue of events that the caller fills by hand; send() queues an event
 * without looking for its pad in the list.
 */
#include "qv-gamepad/scripted.hpp"

#include <utility>

namespace qv_gamepad {

void ScriptedGamepads::connect(PadInfo pad) {
    events_.push_back({EventKind::Connected, pad.id});
    pads_.push_back(std::move(pad));
}

void ScriptedGamepads::disconnect(std::uint32_t pad) {
    // An unknown id leaves no event behind.
    if (std::erase_if(pads_, [&](const PadInfo& known) { return known.id == pad; }) == 0) return;
    events_.push_back({EventKind::Disconnected, pad});
}

void ScriptedGamepads::send(const Event& event) {
    events_.push_back(event);
}

std::vector<PadInfo> ScriptedGamepads::pads() {
    return pads_;
}

std::vector<Event> ScriptedGamepads::take_events() {
    return std::exchange(events_, {});
}

}  // namespace qv_gamepad
