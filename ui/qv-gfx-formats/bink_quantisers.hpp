#pragma once

#include <array>
#include <cstdint>

// By what a coefficient is multiplied, in units of 1/2048: for each of 16 degrees of coarseness, 64 factors in the
// order of the coefficients. Only the first factors of the finest degree and the first one of the coarsest are known.
// Blocks that need another one cannot be decoded; they say so.
namespace qv_gfx_formats::bink_quantisers {

using Table = std::array<std::array<std::uint32_t, 64>, 16>;
constexpr std::uint32_t unknown = 0;

constexpr Table intra = [] {
    Table table{};
    table[0] = {0x10000, 0x16315, 0x1E83D, 0x2A535, 0x14E7B, 0x16577, 0x2F1E6, 0x2724C};
    table[15] = {0x2C0000};
    return table;
}();

constexpr Table inter = [] {
    Table table{};
    table[0] = {0x10000, 0x17946, 0x1A5A9, 0x248DC, 0x16363, 0x152A7, 0x243EC, 0x209EA};
    table[15] = {0x2C0000};
    return table;
}();

}  // namespace qv_gfx_formats::bink_quantisers
