#pragma once

#include <string>
#include <string_view>

namespace qv_render {

// A WGSL module for shaders that fill their whole target: with the vertex entry `vs`, which gives each pixel a Corner
// { position, uv from the top left }. The shader's own part comes first, so that a compiler's line numbers are right
// for it.
std::string on_full_screen(std::string_view shader);

}  // namespace qv_render
