#pragma once

#include <expected>
#include <string>

#include "qv-display/adapter.hpp"
#include "qv-native/args.hpp"

// What the program does without a window: each of these runs to its end, and then the program ends.
namespace qv_native::sandbox {

// Runs the one that the options ask for, the first of them if there are several. False when they ask for none.
// `adapter` is the graphics card that the user wants.
std::expected<bool, std::string> headless(const Args& args, const qv_display::Pref& adapter);

}  // namespace qv_native::sandbox
