#pragma once

#include <string_view>

// Tells what a long load is about, to whoever wants to know.
namespace qv_visual::progress {

// Only the first hook counts, for the life of the process.
void set(void (*hook)(std::string_view text));

void say(std::string_view text);

}  // namespace qv_visual::progress
