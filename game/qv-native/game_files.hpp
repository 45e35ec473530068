#pragma once

#include <expected>
#include <filesystem>
#include <string>
#include <vector>

#include "qv-native/args.hpp"
#include "qv-sandbox/game_files.hpp"

// The game's folder and archives, as the options and the environment of this process name them.
namespace qv_native::sandbox {

std::expected<std::filesystem::path, std::string> game_folder(const Args& args);

// Those of the race that is asked for.
std::expected<qv_sandbox::Files, std::string> race_files(const Args& args);

// Says in one line what is wrong with a race's files and what was left out because of it, if anything.
void tell_what_is_missing(const qv_sandbox::Files& files, const std::vector<std::string>& left_out = {});

std::filesystem::path movies_folder(const std::filesystem::path& game_folder);

}  // namespace qv_native::sandbox
