#pragma once

#include <cstdint>
#include <expected>
#include <span>

#include "qv-base/byte_cursor.hpp"

// What the binary readers of textures and models have in common.
namespace qv_assets::bytes {

using Error = qv_base::ByteError;

template <typename T>
using Result = std::expected<T, Error>;

// A part of a file, by its first byte and the one behind its last.
struct Range {
    std::uint64_t start = 0;
    std::uint64_t end = 0;

    friend bool operator==(const Range&, const Range&) = default;
};

inline Result<std::uint32_t> u32_at(std::span<const std::uint8_t> bytes, std::uint64_t position) {
    return qv_base::ByteCursor(bytes, position).u32();
}

inline Result<float> f32_at(std::span<const std::uint8_t> bytes, std::uint64_t position) {
    return qv_base::ByteCursor(bytes, position).f32();
}

}  // namespace qv_assets::bytes
