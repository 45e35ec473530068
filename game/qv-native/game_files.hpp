#pragma once

#include <expected>
#include <filesystem>
#include <string>

#include "qv-native/args.hpp"
#include "qv-sandbox/game_files.hpp"

// The game's folder and archives, as the options and the environment of this process name them.
namespace qv_native::sandbox {

std::expected<std::filesystem::path, std::string> game_folder(const Args& args);

// Those of the race that is asked for.
std::expected<qv_sandbox::Files, std::string> race_files(const Args& args);

}  // namespace qv_native::sandbox
