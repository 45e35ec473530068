#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "qv-materials/reader.hpp"

// RDHS records: what the game's tools noted down about each shader's registers and inputs.
namespace qv_materials::rdhs {

struct Entry {
    std::uint32_t first = 0;
    std::uint32_t vectors = 0;
    std::string name;
};

struct Item {
    std::uint32_t value = 0;
    std::string name;
};

struct Input {
    std::string name;
    std::array<std::uint32_t, 3> words = {};
};

struct Block {
    std::string name;  // that of the shader, a block of a CXF record
    std::array<std::vector<Entry>, 4> groups;
    std::array<std::vector<Item>, 4> lists;
    std::vector<Input> inputs;
};

struct Rdhs {
    std::vector<Block> blocks;

    static Result<Rdhs> parse(std::span<const std::uint8_t> bytes);
};

}  // namespace qv_materials::rdhs
