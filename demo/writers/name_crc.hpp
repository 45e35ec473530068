#pragma once

#include <cstdint>
#include <string_view>

namespace demo {

// The hash by which level files refer to names: a CRC-32 that leaves out the last step, the inversion.
constexpr std::uint32_t name_crc(std::string_view name) {
    std::uint32_t crc = ~0u;
    for (const char c : name) {
        crc ^= static_cast<std::uint8_t>(c);
        for (int bit = 0; bit < 8; ++bit) crc = crc & 1 ? crc >> 1 ^ 0xEDB88320u : crc >> 1;
    }
    return crc;
}

}  // namespace demo
