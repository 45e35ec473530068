#include "qv-native/input_routing.hpp"

#include <algorithm>
#include <string>
#include <utility>

namespace qv_native {
namespace {

using qv_settings::Profile;

std::optional<qv_settings::Key> menu_key(const qv_settings::RawKey& key) {
    for (std::size_t i = 0; i < qv_settings::menu_key_count; ++i) {
        const auto action = static_cast<qv_settings::Action>(std::to_underlying(qv_settings::Action::MenuUp) + i);
        const auto sources = Profile::default_keyboard().get(action);
        if (std::ranges::find(sources, key, &qv_settings::Source::control) != sources.end())
            return static_cast<qv_settings::Key>(i);
    }
    return {};
}

}  // namespace

void InputRouting::key(qv_window::Key key, bool pressed, MenuInput* menu) {
    const auto name = qv_settings::RawKey::keyboard(std::string(qv_window::key_name(key)));
    const qv_settings::RawEvent event{name, keyboard, pressed ? 1.0f : 0.0f};
    if (!menu || !pressed) keys_.push(event);  // what is let go in the menu is held in no race
    const auto [held, is_new] = down_.try_emplace(key, menu != nullptr);
    const bool may_repeat = held->second;
    if (!pressed) down_.erase(held);
    if (!menu) return;

    const auto navigation = menu_key(name);
    if (!navigation || !menu->is_capturing()) menu->raw(event);
    if (!pressed || !navigation) return;
    const bool is_direction = *navigation != qv_settings::Key::Accept && *navigation != qv_settings::Key::Back;
    if (is_new || (may_repeat && is_direction)) menu->key(*navigation);
}

void InputRouting::pump(MenuInput* menu) {
    if (gamepads_) {
        if (menu) catch_up(*menu);
        const auto pumped = router_.pump(*gamepads_);
        // Asked for in races and captures too: what is held when they end is no new press for the menu.
        const auto keys = router_.nav_keys();
        const bool start_was_down = std::exchange(start_is_down_, router_.drive().value_or(Controls{}).pause);
        if (menu) {
            if (router_.pads() != told_pads_) menu->set_pads(told_pads_ = router_.pads());
            const bool was_capturing = menu->is_capturing();
            for (const auto& event : pumped.native) menu->raw(event);
            if (!was_capturing) {
                for (const auto key : keys) menu->key(key);
                if (start_is_down_ && !start_was_down) menu->start();
            }
            router_.end_of_look();  // a race looks once more, when it polls
        }
    }
    menu_was_open_ = menu != nullptr;
    // What is changed in the menu takes effect at once.
    if (menu && menu->settings() != router_.settings()) router_.set_settings(menu->settings());
}

// A menu that opens does not know where the pads' controls stand: pedals may rest at either end.
void InputRouting::catch_up(MenuInput& menu) {
    if (menu_was_open_) return;
    for (const auto& level : router_.levels()) menu.raw(level);
}

void InputRouting::race_started() {
    keys_.disconnect(keyboard);
    for (auto& [key, began_in_menu] : down_) began_in_menu = false;
    keyboard_joined_ = true;
}

Controls InputRouting::poll() {
    const Controls keys = keyboard_joined_ ? keys_.drive(keyboard, Profile::default_keyboard()) : Controls{};
    Controls controls = router_.drive().value_or(keys);
    controls.pause |= keys.pause;  // whoever drives, Escape leaves the race
    keys_.end_of_look();
    router_.end_of_look();
    return controls;
}

std::vector<qv_engine::Pad> InputRouting::pads() const {
    std::vector<qv_engine::Pad> pads = router_.states();
    if (keyboard_joined_) {
        const Controls drive = keys_.drive(keyboard, Profile::default_keyboard());
        pads.push_back({.lx = drive.steer, .lt = drive.brake, .rt = drive.throttle});
    }
    return pads;
}

}  // namespace qv_native
