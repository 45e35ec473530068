/*
 * Appends the shared vertex code; the newline keeps a closing line comment from swallowing it.
 */
#include "qv-render/full_screen.hpp"

#include "qv-render/full_screen.wgsl.hpp"

namespace qv_render {

std::string on_full_screen(std::string_view shader) {
    return std::string(shader).append("\n").append(wgsl::full_screen);
}

}  // namespace qv_render
