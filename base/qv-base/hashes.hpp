#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

namespace qv_base {

// What eight steps of the CRC's division make of each low byte of the register.
inline constexpr auto crc32_table = [] {
    std::array<std::uint32_t, 256> table{};
    for (std::uint32_t byte = 0; byte < 256; ++byte) {
        std::uint32_t remainder = byte;
        for (int bit = 0; bit < 8; ++bit) remainder = (remainder >> 1) ^ (remainder & 1 ? 0xEDB88320 : 0);
        table[byte] = remainder;
    }
    return table;
}();

constexpr std::uint32_t crc32_step(std::uint32_t state, std::uint8_t byte) {
    return (state >> 8) ^ crc32_table[(state ^ byte) & 0xFF];
}

// CRC-32 as the game's files use it for names: the usual reflected polynomial, but the register is not inverted at the
// end. The second argument goes on from an earlier result.
constexpr std::uint32_t crc32_register(std::string_view text, std::uint32_t state = 0xFFFFFFFF) {
    for (const char letter : text) state = crc32_step(state, static_cast<std::uint8_t>(letter));
    return state;
}

constexpr std::uint32_t crc32_register(std::span<const std::uint8_t> bytes, std::uint32_t state = 0xFFFFFFFF) {
    for (const std::uint8_t byte : bytes) state = crc32_step(state, byte);
    return state;
}

// The hash under which an archive lists a path. Letters count as they are: archives list lower-case paths.
constexpr std::uint32_t path_hash(std::string_view path) {
    std::uint32_t hash = 0;
    for (const char letter : path) hash = hash * 31 + static_cast<std::uint8_t>(letter);
    return hash;
}

// FNV-1a, in 32 bits for names and in 64 bits for contents. The second argument goes on from an earlier result.
constexpr std::uint32_t fnv1a_32(std::string_view text, std::uint32_t hash = 0x811C9DC5) {
    for (const char letter : text) hash = (hash ^ static_cast<std::uint8_t>(letter)) * 0x01000193;
    return hash;
}

constexpr std::uint64_t fnv1a_64(std::span<const std::uint8_t> bytes, std::uint64_t hash = 0xCBF29CE484222325) {
    for (const std::uint8_t byte : bytes) hash = (hash ^ byte) * 0x100000001B3;
    return hash;
}

}  // namespace qv_base
