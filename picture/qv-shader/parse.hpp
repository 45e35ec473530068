#pragma once

#include <cstdint>
#include <expected>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qv-shader/ir.hpp"

namespace qv_shader {

struct ParseError {
    enum Kind : std::uint8_t { Truncated, UnsupportedVersion, UnknownOpcode, BadOperand, BadNesting };

    Kind kind = Truncated;
    std::uint32_t value = 0;  // the version token or the opcode
    std::string_view what;    // which operand, or what is wrong with the blocks: a literal

    std::string text() const;  // "unknown opcode 80"

    friend bool operator==(const ParseError&, const ParseError&) = default;
};

namespace parse {

// Reads the bytecode of a vertex or pixel shader, model 2 or 3.
std::expected<Shader, ParseError> parse(std::span<const std::uint8_t> bytecode);

// A shader found inside other data. The bytes belong to the buffer that was searched.
struct Found {
    std::uint64_t offset = 0;
    std::span<const std::uint8_t> bytecode;
};

// All model 3 shaders in a buffer, each with its size in front of it.
std::vector<Found> scan(std::span<const std::uint8_t> buffer);

}  // namespace parse
}  // namespace qv_shader
