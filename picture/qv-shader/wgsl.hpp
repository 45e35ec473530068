#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <vector>

#include "qv-shader/ir.hpp"

namespace qv_shader {

// A value that goes into a shader stage or comes out of it.
struct Varying {
    std::optional<std::uint32_t> location;  // nothing for the vertex's position on the screen
    std::uint32_t reg = 0;
    std::uint8_t usage = 0;
    std::uint8_t usage_index = 0;
};

struct SamplerBinding {
    std::uint32_t reg = 0;
    std::uint32_t texture_binding = 0;
    std::uint32_t sampler_binding = 0;
    SamplerKind kind = SamplerKind::Tex2d;
};

// What a translated shader expects of the pipeline and the bind groups around it.
//
// Group 0 holds the constants: at binding 0 the floats (224 vectors for a pixel shader, 256 for a vertex shader), at 1
// the 16 integer vectors, at 2 the 32 booleans as 8 vectors. Group 1 holds the textures and samplers. Entry points are
// "vs_main" and "fs_main".
struct ShaderInfo {
    std::vector<Varying> inputs;               // of a vertex shader: the location is the register
    std::vector<Varying> outputs;              // of a vertex shader
    std::vector<std::uint32_t> color_outputs;  // of a pixel shader: the targets it writes, ascending
    std::vector<SamplerBinding> samplers;      // all that are declared, used or not
    std::vector<std::string> in_fields;        // of the module's structures In and Res
    std::vector<std::string> res_fields;
    bool pixel = false;
    bool writes_depth = false;
    bool uses_cf = false;  // the float constants
    bool uses_ci = false;  // the integer constants
    bool uses_cb = false;  // the boolean constants
    bool uses_vpos = false;
    bool uses_vface = false;
};

struct Translated {
    std::string wgsl;
    ShaderInfo info;
};

namespace wgsl {

// A whole WGSL module that does what the shader does, or a short text that says why there is none: "vs-no-position".
std::expected<Translated, std::string> translate(const Shader& shader);

// With `expose_temps` the module's function sm3_main returns the temporary registers too, to look into a shader.
std::expected<Translated, std::string> translate_with(const Shader& shader, bool expose_temps);

// A number as WGSL writes it: "0.5", "1.0e-5".
std::string float_lit(float value);

}  // namespace wgsl
}  // namespace qv_shader
