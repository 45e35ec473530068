#pragma once

#include <cstdint>

// The race's two small generators. Every race begins with the same seeds, so it can be repeated.
namespace qv_math {

// Drivers, power plays, crashes and engine sounds draw from generators of this kind, each from its own.
struct Random {
    std::uint32_t state = 123456789;
    std::uint32_t multiplier = 31415821;

    bool operator==(const Random&) const = default;

    // The next state, of 30 bits.
    std::uint32_t next_bits() { return state = (state * multiplier + 1) & 0x3FFFFFFF; }

    // From 0 to 1; the float nearest to 1 reads as 1.
    float next() { return static_cast<float>(next_bits()) * 0x1p-30f; }
};

// The rules of the game modes draw their times, scores and shots from this one.
struct ModeRandom {
    std::uint32_t state = 0;

    bool operator==(const ModeRandom&) const = default;

    float next() {  // 0 to less than 1
        state = state * 1664525 + 1013904223;
        return static_cast<float>(state >> 8) * 0x1p-24f;
    }
};

}  // namespace qv_math
