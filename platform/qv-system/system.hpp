#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <utility>
#include <vector>

// What the standard library does not tell of the process and its machine. All texts are UTF-8, but on Linux arguments
// and variables are the bytes that were given, which may name a file and be no text: qv_base::is_utf8 tells.
namespace qv_system {

// The arguments after the program's name. Call it first: it also lets the console show UTF-8, and keeps what is printed
// out of other files.
std::vector<std::string> arguments(int count, char** values);

// From now on only what is printed gets lost when nobody can take it: the terminal is closed, or the disk full.
void outlive_console();

std::optional<std::filesystem::path> executable_path();

// Nothing when unset.
std::optional<std::string> environment(const std::string& name);
std::vector<std::pair<std::string, std::string>> environment_variables();  // in the system's order

const char* operating_system();  // "linux", "windows"
std::string back_trace();        // of the calling thread, one call a line

// Tells the processor that the thread only waits.
void pause_hint();

}  // namespace qv_system
