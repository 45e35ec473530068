#pragma once

#include <string>
#include <string_view>

namespace qv_render {

// WGSL for shaders that fill their whole target: `vs` draws one triangle that covers it, and each pixel gets a Corner.
inline constexpr std::string_view full_screen_triangle = R"(
struct Corner {
    @builtin(position) position: vec4f,
    @location(0) uv: vec2f,  // from the top left
}

@vertex fn vs(@builtin(vertex_index) i: u32) -> Corner {
    let p = vec2f(f32((i << 1) & 2), f32(i & 2)) * 2.0 - 1.0;
    return Corner(vec4f(p, 0.0, 1.0), vec2f(p.x * 0.5 + 0.5, 0.5 - p.y * 0.5));
}
)";

// The shader's own part comes first, so that a compiler's line numbers are right for it.
inline std::string on_full_screen(std::string_view shader) {
    return std::string(shader).append(full_screen_triangle);
}

}  // namespace qv_render
