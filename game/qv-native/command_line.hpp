#pragma once

#include <expected>
#include <optional>
#include <span>
#include <string>

#include "qv-native/args.hpp"

namespace qv_native {

struct CommandLine {
    sandbox::Args args;
    bool help = false;  // asked for; then nothing else counts
    bool no_log = false;
    std::optional<std::string> adapter;
    std::optional<std::string> display_rate;
    std::optional<std::string> archive;  // whose table is to be listed: the first argument without dashes
};

// The arguments after the program's name; the error is for the user.
std::expected<CommandLine, std::string> parse_args(std::span<const std::string> arguments);

// What --help prints: one screen.
std::string help();

}  // namespace qv_native
