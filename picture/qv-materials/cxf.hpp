#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "qv-materials/reader.hpp"

// CXF records: the game's compiled shaders, in pairs of a vertex and a pixel shader.
namespace qv_materials::cxf {

// A named value that a shader takes from outside, and the registers that hold it.
struct Const {
    std::string name;
    std::uint32_t register_set = 2;  // 0 booleans, 1 integers, 2 floats, 3 samplers
    std::uint32_t reg = 0;           // the first of them
    std::uint32_t count = 0;
};

struct Stage {
    std::vector<Const> constants;
    std::uint64_t code_start = 0;  // bytes into the record; Cxf::code gives the code itself
    std::uint64_t code_end = 0;
};

struct Block {
    std::string name;
    Stage vertex;
    Stage pixel;
};

struct Cxf {
    std::vector<std::uint8_t> bytes;  // the whole record
    std::vector<Block> blocks;
    std::uint32_t header_word = 0;

    static Result<Cxf> parse(std::vector<std::uint8_t> bytes);

    // The shader's bytecode, inside `bytes`.
    std::span<const std::uint8_t> code(const Stage& stage) const;
};

}  // namespace qv_materials::cxf
