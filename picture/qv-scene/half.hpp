#pragma once

#include <bit>
#include <cstdint>

// Floats of 16 bits, as textures store them.
namespace qv_scene::half {

// The nearest one, and of two that are equally near the even one. What is too large becomes an infinity.
constexpr std::uint16_t nearest(float value) {
    const auto bits = std::bit_cast<std::uint32_t>(value);
    const std::uint32_t sign = bits >> 16 & 0x8000;
    const std::uint32_t magnitude = bits & 0x7FFFFFFF;
    constexpr std::uint32_t infinity = 0x7F800000;
    if (magnitude > infinity) return static_cast<std::uint16_t>(sign | 0x7E00);     // not a number
    if (magnitude >= 0x47800000) return static_cast<std::uint16_t>(sign | 0x7C00);  // 65536 and above
    const auto rounded = [](std::uint32_t number, std::uint32_t shift) {            // number / 2^shift
        const std::uint32_t half = 1u << (shift - 1);
        return (number + half - 1 + (number >> shift & 1)) >> shift;
    };
    constexpr std::uint32_t smallest_normal = 0x38800000;  // 2^-14
    if (magnitude >= smallest_normal) {
        constexpr std::uint32_t exponent_step = 112u << 23;  // between the exponents' zeros
        return static_cast<std::uint16_t>(sign | rounded(magnitude - exponent_step, 13));
    }
    const std::uint32_t exponent = magnitude >> 23;
    if (exponent < 102) return static_cast<std::uint16_t>(sign);  // less than half of the smallest step
    return static_cast<std::uint16_t>(sign | rounded((magnitude & 0x7FFFFF) | 0x800000, 126 - exponent));
}

// The next one towards 0. What is too large becomes the largest, and what is below 2^-14 becomes 0.
constexpr std::uint16_t cut(float value) {
    const auto bits = std::bit_cast<std::uint32_t>(value);
    const std::uint32_t sign = bits >> 16 & 0x8000;
    const std::uint32_t exponent = bits >> 23 & 0xFF;
    if (exponent > 142) return static_cast<std::uint16_t>(sign | 0x7BFF);
    if (exponent < 113) return static_cast<std::uint16_t>(sign);
    return static_cast<std::uint16_t>(sign | (exponent - 112) << 10 | (bits >> 13 & 0x3FF));
}

}  // namespace qv_scene::half
