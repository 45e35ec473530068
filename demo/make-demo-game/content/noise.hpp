#pragma once

#include <cmath>
#include <cstdint>

// Irregularity that is the same on every run.
namespace demo {

// A number from 0 to 1 for each pair of whole numbers.
inline float scatter(std::uint32_t x, std::uint32_t y) {
    std::uint32_t mixed = x * 0x9E3779B1 ^ y * 0x85EBCA77;
    mixed = (mixed ^ mixed >> 15) * 0x2C1B3C6D;
    mixed ^= mixed >> 12;
    return static_cast<float>(mixed >> 8) / static_cast<float>(1 << 24);
}

// Soft hills from 0 to 1 over the plane, one for each unit. They repeat after `period` units, so that a texture tiles.
inline float clouds(float x, float y, std::uint32_t period, std::uint32_t salt = 0) {
    const auto left = static_cast<std::uint32_t>(std::floor(x)), top = static_cast<std::uint32_t>(std::floor(y));
    const auto smooth = [](float share) { return share * share * (3 - 2 * share); };
    const float across = smooth(x - std::floor(x)), down = smooth(y - std::floor(y));
    const auto corner = [&](std::uint32_t i, std::uint32_t j) {
        return scatter((left + i) % period + 64 * salt, (top + j) % period + 977 * salt);
    };
    return std::lerp(std::lerp(corner(0, 0), corner(1, 0), across), std::lerp(corner(0, 1), corner(1, 1), across),
                     down);
}

}  // namespace demo
