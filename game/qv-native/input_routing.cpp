#include "qv-native/input_routing.hpp"

#include <algorithm>
#include <optional>
#include <string>

namespace qv_native {
namespace {

using qv_engine::PadAxis;
using qv_engine::PadEvent;
using qv_window::Key;

std::optional<qv_settings::Key> menu_key(Key key) {
    switch (key) {
        case Key::KeyW:
        case Key::ArrowUp:
            return qv_settings::Key::Up;
        case Key::KeyS:
        case Key::ArrowDown:
            return qv_settings::Key::Down;
        case Key::KeyA:
        case Key::ArrowLeft:
            return qv_settings::Key::Left;
        case Key::KeyD:
        case Key::ArrowRight:
            return qv_settings::Key::Right;
        case Key::Enter:
        case Key::Space:
        case Key::NumpadEnter:
            return qv_settings::Key::Accept;
        case Key::Escape:
            return qv_settings::Key::Back;
        default:
            return {};
    }
}

// What a key does in a race, as a change of a standard pad.
std::optional<PadEvent> race_event(Key key, bool pressed) {
    const float value = pressed ? 1.0f : 0.0f;
    const auto move = [](PadAxis axis, float position) {
        return PadEvent{InputRouting::keyboard, PadEvent::Axis{axis, position}};
    };
    const auto press = [pressed](qv_engine::PadButton button) {
        return PadEvent{InputRouting::keyboard, PadEvent::Button{qv_engine::mask_of(button), pressed}};
    };
    switch (key) {
        case Key::KeyA:
        case Key::ArrowLeft:
            return move(PadAxis::LeftX, -value);
        case Key::KeyD:
        case Key::ArrowRight:
            return move(PadAxis::LeftX, value);
        case Key::KeyS:
        case Key::ArrowDown:
            return move(PadAxis::LeftTrigger, value);
        case Key::KeyW:
        case Key::ArrowUp:
            return move(PadAxis::RightTrigger, value);
        case Key::Space:
            return press(qv_engine::West);
        case Key::KeyR:
            return press(qv_engine::North);
        case Key::KeyC:
            return press(qv_engine::RightShoulder);
        case Key::KeyT:
            return press(qv_engine::Select);
        default:
            return {};
    }
}

}  // namespace

void InputRouting::key(Key key, bool pressed, MenuInput* menu) {
    if (!menu) {
        if (const auto event = race_event(key, pressed)) input_.push(*event);
        return;
    }
    const auto navigation = menu_key(key);
    if (!navigation || !menu->is_capturing()) {
        const auto name = std::string(qv_window::key_name(key));
        menu->raw({qv_settings::RawKey::keyboard(name), keyboard, pressed ? 1.0f : 0.0f});
    }
    if (pressed && navigation) menu->key(*navigation);
}

void InputRouting::pump(MenuInput* menu) {
    if (gamepads_) {
        const auto known_pads = router_.pads();
        const auto pumped = router_.pump(*gamepads_, input_);
        // Asked for in races and captures too: what is held when they end is no new press for the menu.
        const auto keys = router_.nav_keys();
        if (menu) {
            if (router_.pads() != known_pads) menu->set_pads(router_.pads());
            const bool was_capturing = menu->is_capturing();
            for (const auto& event : pumped.native) menu->raw(event);
            if (!was_capturing) {
                for (const auto key : keys) menu->key(key);
            }
        }
    }
    // What is changed in the menu takes effect at once.
    if (menu && menu->settings() != router_.settings()) router_.set_settings(menu->settings());
}

void InputRouting::race_started() {
    input_.push({keyboard, PadEvent::Disconnected{}});
    input_.push({keyboard, PadEvent::Connected{}});
}

Controls InputRouting::poll() {
    router_.synthesize(input_);
    const auto pads = input_.poll().pads;
    if (pads.empty()) return {};
    const auto& pad = pads.front();
    const auto pedal = [&](float trigger, qv_engine::PadButton button) {
        return std::max(pad.is_pressed(button) ? 1.0f : 0.0f, trigger);
    };
    return {.steer = pad.lx,
            .throttle = pedal(pad.rt, qv_engine::South),
            .brake = pedal(pad.lt, qv_engine::East),
            .handbrake = pad.is_pressed(qv_engine::West),
            .rewind = pad.is_pressed(qv_engine::North),
            .respawn = pad.is_pressed(qv_engine::Select),
            .next_camera = pad.is_pressed(qv_engine::RightShoulder)};
}

}  // namespace qv_native
