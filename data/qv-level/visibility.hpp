#pragma once

#include <cstdint>
#include <vector>

#include "qv-level/read.hpp"

// Which sectors are seen from which, and in how much detail.
namespace qv_level::visibility {

enum class Level : std::uint8_t { Off, Low, Mid };

// The sectors as seen from one of them; those that are not listed are seen in full. Sectors are named by their numbers.
struct Row {
    struct Cell {
        std::uint32_t sector;
        Level level;

        friend bool operator==(const Cell&, const Cell&) = default;
    };

    std::uint32_t sector = 0;
    std::vector<Cell> cells;
};

read::Result<std::vector<Row>> parse(std::span<const std::uint8_t> file);

}  // namespace qv_level::visibility
