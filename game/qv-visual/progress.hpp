#pragma once

#include <string_view>

// Tells what a long load is about, to a hook, and lets others have a turn. Only the first of each kind
// of hook counts, for the life of the process.
namespace qv_visual::progress {

void set(void (*hook)(std::string_view text));
void say(std::string_view text);

// Is called again and again while models are loaded, by the thread that loads them: time to draw a frame.
void set_yield(void (*hook)());
void yield_now();

// For the shaders and pipelines that a load builds: see qv_scene::pipeline.
void set_clock(double (*milliseconds)());
void set_unchecked_pipelines(bool on);

}  // namespace qv_visual::progress
