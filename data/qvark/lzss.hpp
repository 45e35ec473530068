#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace qvark {

// No stream unpacks to more: at best, 17 bytes stand for 144.
constexpr std::uint64_t most_unpacked(std::uint64_t stream_size) {
    return stream_size * 9;
}

// Unpacks the first `expected` bytes of a stream, or all it holds when that is less. Any input is fine.
std::vector<std::uint8_t> lzss(std::span<const std::uint8_t> stream, std::size_t expected);

}  // namespace qvark
