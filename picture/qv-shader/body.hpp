#pragma once

// The instruction half of the WGSL writer. Private to this folder.

#include <expected>
#include <string>

#include "qv-shader/ir.hpp"

namespace qv_shader::wgsl {

struct Body {
    std::string text;      // of the function sm3_main, between its variables and its result
    bool uses_ci = false;  // reads integer constants that the shader does not define itself
    bool uses_cb = false;  // the same for booleans
};

// Writes instruction after instruction. The shader must have passed support::unsupported.
std::expected<Body, std::string> write_body(const Shader& shader);

inline constexpr std::uint32_t float_constants(bool pixel) {
    return pixel ? 224 : 256;
}

// Whether the shader defines this register itself.
template <typename Def>
const Def* find_def(const std::vector<Def>& defs, std::uint32_t reg) {
    for (const Def& def : defs) {
        if (def.reg == reg) return &def;
    }
    return nullptr;
}

}  // namespace qv_shader::wgsl
