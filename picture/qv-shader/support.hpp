#pragma once

#include <optional>
#include <string>

#include "qv-shader/ir.hpp"

namespace qv_shader::support {

// The first thing in a shader that the WGSL writer has no words for, such as "op:lit"; nothing when it can write all.
std::optional<std::string> unsupported(const Shader& shader);

}  // namespace qv_shader::support
