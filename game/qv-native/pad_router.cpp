#include "qv-native/pad_router.hpp"

#include <algorithm>

namespace qv_native::pads {
namespace {

using qv_engine::PadAxis;
using qv_engine::PadButton;
using qv_engine::PadEvent;

void push_changes(std::uint32_t pad, const qv_settings::PadDrive& before, const qv_settings::PadDrive& now,
                  qv_engine::EventInput& input) {
    const auto push_axis = [&](PadAxis axis, float old_value, float value) {
        if (value != old_value) input.push({pad, PadEvent::Axis{axis, value}});
    };
    const auto push_button = [&](PadButton button, bool old_value, bool value) {
        if (value != old_value) input.push({pad, PadEvent::Button{qv_engine::mask_of(button), value}});
    };
    push_axis(PadAxis::LeftX, before.steer, now.steer);
    push_axis(PadAxis::RightTrigger, before.throttle, now.throttle);
    push_axis(PadAxis::LeftTrigger, before.brake, now.brake);
    push_button(qv_engine::West, before.handbrake, now.handbrake);
    push_button(qv_engine::North, before.rewind, now.rewind);
    push_button(qv_engine::Select, before.respawn, now.respawn);
    push_button(qv_engine::RightStickPress, before.look_back, now.look_back);
    push_button(qv_engine::Start, before.pause, now.pause);
}

}  // namespace

bool PadRouter::needs_route(const qv_settings::PadInfo& pad) const {
    return !pad.known_layout || settings_.profile(pad.key()) != nullptr;
}

void PadRouter::set_settings(const qv_settings::Settings& settings) {
    settings_ = settings;
    nav_keys();  // what is held now is no new press because of new bindings
}

qv_pad::Pumped PadRouter::pump(qv_gamepad::Gamepads& gamepads, qv_engine::EventInput& input) {
    const auto known_pads = std::move(pads_);
    const auto was_routed = std::move(routed_);
    pads_ = qv_pad::info(gamepads);
    routed_.clear();
    for (const auto& pad : pads_) {
        if (needs_route(pad)) routed_.insert(pad.id);
    }

    // A pad that changes its way into the input starts there anew: nothing would release what it holds down.
    for (const auto& pad : pads_) {
        const bool is_known = std::ranges::find(known_pads, pad.id, &qv_settings::PadInfo::id) != known_pads.end();
        if (!is_known || routed_.contains(pad.id) == was_routed.contains(pad.id)) continue;
        input.push({pad.id, PadEvent::Disconnected{}});
        input.push({pad.id, PadEvent::Connected{}});
        driven_.erase(pad.id);
    }

    auto pumped = qv_pad::pump_full(gamepads, input, [&](std::uint32_t pad) { return routed_.contains(pad); });
    for (const auto& event : pumped.native) native_.push(event);
    for (const auto& event : pumped.standard) standard_.push(event);
    for (const auto pad : pumped.connected) {
        if (routed_.contains(pad)) input.push({pad, PadEvent::Connected{}});
    }
    for (const auto pad : pumped.disconnected) {
        native_.disconnect(pad);
        standard_.disconnect(pad);
        driven_.erase(pad);
        input.push({pad, PadEvent::Disconnected{}});
    }
    return pumped;
}

void PadRouter::synthesize(qv_engine::EventInput& input) {
    for (const auto& pad : pads_) {
        if (!routed_.contains(pad.id)) continue;
        const auto controls = native_.drive(pad.id, settings_.bindings_for(pad.key()));
        auto& before = driven_[pad.id];
        push_changes(pad.id, before, controls, input);
        before = controls;
    }
}

std::vector<qv_settings::Key> PadRouter::nav_keys() {
    std::vector<qv_settings::Key> keys;
    for (const auto& pad : pads_) {
        const auto pressed = needs_route(pad) ? nav_.poll(native_, pad.id, settings_.bindings_for(pad.key()))
                                              : nav_.poll(standard_, pad.id, qv_settings::Profile::default_standard());
        keys.insert(keys.end(), pressed.begin(), pressed.end());
    }
    return keys;
}

}  // namespace qv_native::pads
