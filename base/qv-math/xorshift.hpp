#pragma once

#include <cstdint>

namespace qv_math {

// The xorshift generator of 32 bits with the shifts 13, 17 and 5, for what is only seen or heard: particles and hiss.
struct Xorshift {
    std::uint32_t state = 1;  // never 0

    std::uint32_t next_bits() {
        state ^= state << 13;
        state ^= state >> 17;
        state ^= state << 5;
        return state;
    }

    float next() { return static_cast<float>(next_bits() >> 8) * 0x1p-24f; }  // 0 to less than 1
};

}  // namespace qv_math
