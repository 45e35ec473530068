#pragma once

namespace qv_render {

extern const char* const post_shader;  // WGSL: all passes of the post-processing, for on_full_screen()

}  // namespace qv_render
