#pragma once

#include <array>

namespace qv_scene::graph {

// Which channels of the G-buffer's colours are written: red, green, blue and alpha of each, for five switches that
// leave out colour, alpha, normal and the last colour's alpha and blue.
constexpr std::array<bool, 12> gbuffer_write_masks(bool s0, bool s1, bool s2, bool s3, bool s4) {
    return {!s0, !s0, !s0, !s1, !s2, !s2, !s2, !s1, !s1, !s4, !s3, !s3};
}

}  // namespace qv_scene::graph
