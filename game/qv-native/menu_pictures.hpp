#pragma once

#include <expected>
#include <string>

#include "qv-display/adapter.hpp"
#include "qv-native/args.hpp"

// Pictures of the menus, taken without a window. Nothing of the player's is read or written.
namespace qv_native::sandbox {

// --menu-shots: presses keys and takes a picture after each, then of the results of a made-up race.
std::expected<void, std::string> menu_shots(const Args& args, const qv_display::Pref& adapter);

// --fe-layer: one scene of those behind the menus.
std::expected<void, std::string> scene_shot(const Args& args, const qv_display::Pref& adapter);

}  // namespace qv_native::sandbox
