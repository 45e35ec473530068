/*
 * Reads whole bytes and bit fields through one position counted in bits. Whole-byte reads go
 * through raw, which checks the length and rounds up to the next byte. After a failure reads give
 * zeros or empty values, so callers can read on and test for the error later.
 */
#include "qv-gfx-formats/reader.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <bit>

#include "qv-base/text.hpp"

namespace qv_gfx_formats {

void Reader::truncated(std::uint64_t needed) {
    fail(fmt::format("truncated: need {} bytes at {:#x} of {:#x}", needed, position(), data_.size()));
}

std::span<const std::uint8_t> Reader::raw(std::uint64_t count) {
    // Failing here makes ok() false, so the next line returns before subspan could go out of
    // range.
    if (count > remaining()) truncated(count);
    if (!ok()) return {};
    const auto bytes = data_.subspan(position(), count);
    seek(position() + count);
    return bytes;
}

std::uint64_t Reader::number(int width) {
    const auto bytes = raw(static_cast<std::uint64_t>(width));
    std::uint64_t value = 0;
    // Lowest byte first: 34 12 becomes 0x1234. After a failure there are no bytes and the value
    // stays 0.
    for (std::size_t i = 0; i < bytes.size(); ++i) value |= std::uint64_t{bytes[i]} << (8 * i);
    return value;
}

float Reader::f32() {
    return std::bit_cast<float>(u32());
}

std::string Reader::cstr() {
    const auto rest = data_.last(remaining());
    const auto end = std::ranges::find(rest, 0);
    if (end == rest.end()) fail(fmt::format("unterminated string at {:#x}", position()));
    if (!ok()) return {};
    const auto letters = raw(static_cast<std::uint64_t>(end - rest.begin()));
    // Passes over the zero byte, which is not part of the text.
    u8();
    return qv_base::from_latin1({reinterpret_cast<const char*>(letters.data()), letters.size()});
}

std::string Reader::pstr() {
    const auto letters = raw(u8());
    return qv_base::from_latin1({reinterpret_cast<const char*>(letters.data()), letters.size()});
}

std::uint32_t Reader::bits(int count) {
    if (bit_ + static_cast<std::uint64_t>(count) > data_.size() * 8) fail("truncated in a bit field");
    if (!ok()) return 0;
    std::uint64_t value = 0;
    while (count > 0) {
        const int left_in_byte = 8 - static_cast<int>(bit_ % 8);
        const int taken = std::min(count, left_in_byte);
        const unsigned byte = data_[bit_ / 8];
        // Takes what the current byte still has. Five bits from bit 6 of 03 a0 are 3 from the
        // first byte and 5 from the second: 3 << 3 | 5 = 29.
        value = value << taken | (byte >> (left_in_byte - taken) & ((1U << taken) - 1));
        bit_ += static_cast<std::uint64_t>(taken);
        count -= taken;
    }
    return static_cast<std::uint32_t>(value);
}

std::int32_t Reader::sbits(int count) {
    // Without this the shift below would be by 32, which is undefined.
    if (count == 0) return 0;
    const int unused = 32 - count;
    // Moves the field's top bit to the sign and back, copying it down: 29 in five bits, 11101,
    // becomes -3.
    return static_cast<std::int32_t>(bits(count) << unused) >> unused;
}

std::optional<std::uint8_t> Reader::peek(std::uint64_t ahead) const {
    if (ahead >= remaining()) return std::nullopt;
    return data_[position() + ahead];
}

std::size_t Reader::count(std::uint32_t announced, std::uint64_t smallest) {
    // Widened first, so that a large count does not wrap in 32 bits and pass.
    const std::uint64_t needed = std::uint64_t{announced} * smallest;
    if (needed > remaining()) truncated(needed);
    return ok() ? announced : 0;
}

}  // namespace qv_gfx_formats
