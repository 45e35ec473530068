#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

namespace qv_audio_formats {

// Sound in 4 bits a sample: each code moves the last value up or down by a share of the step, and chooses the next
// step. The files differ only in how they pack the codes into blocks.
struct ImaAdpcm {
    static constexpr std::array<std::int32_t, 89> steps = {
        7,    8,     9,     10,    11,    12,    13,    14,    16,    17,    19,    21,    23,    25,   28,
        31,   34,    37,    41,    45,    50,    55,    60,    66,    73,    80,    88,    97,    107,  118,
        130,  143,   157,   173,   190,   209,   230,   253,   279,   307,   337,   371,   408,   449,  494,
        544,  598,   658,   724,   796,   876,   963,   1060,  1166,  1282,  1411,  1552,  1707,  1878, 2066,
        2272, 2499,  2749,  3024,  3327,  3660,  4026,  4428,  4871,  5358,  5894,  6484,  7132,  7845, 8630,
        9493, 10442, 11487, 12635, 13899, 15289, 16818, 18500, 20350, 22385, 24623, 27086, 29794, 32767};

    ImaAdpcm(std::int16_t first, unsigned first_step)
        : value(first), step(std::min<std::int32_t>(first_step, steps.size() - 1)) {}

    std::int16_t next(unsigned code) {
        constexpr std::int32_t moves[] = {-1, -1, -1, -1, 2, 4, 6, 8};
        const std::int32_t size = steps[step];
        const std::int32_t change =
            (size >> 3) + (code & 4 ? size : 0) + (code & 2 ? size >> 1 : 0) + (code & 1 ? size >> 2 : 0);
        value = std::clamp(code & 8 ? value - change : value + change, -32768, 32767);
        step = std::clamp<std::int32_t>(step + moves[code & 7], 0, steps.size() - 1);
        return static_cast<std::int16_t>(value);
    }

    std::int32_t value;
    std::int32_t step;  // index into `steps`
};

}  // namespace qv_audio_formats
