#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "qv-base/first_failure.hpp"

namespace qv_gfx_formats {

using qv_base::FirstFailure;
using qv_base::FormatError;

// Reads a movie's bytes and bit fields from front to back. Loops over a count from the file test ok() as they go.
//
// Bits are taken from the highest of each byte down. Whole bytes begin at a byte boundary: what is left of a partly
// read byte is passed over. Numbers are little-endian.
class Reader : public FirstFailure {
public:
    explicit Reader(std::span<const std::uint8_t> data) : data_(data) {}

    std::uint8_t u8() { return static_cast<std::uint8_t>(number(1)); }
    std::uint16_t u16() { return static_cast<std::uint16_t>(number(2)); }
    std::int16_t i16() { return static_cast<std::int16_t>(number(2)); }
    std::uint32_t u32() { return static_cast<std::uint32_t>(number(4)); }
    std::uint64_t u64() { return number(8); }
    float f32();
    std::span<const std::uint8_t> raw(std::uint64_t count);
    std::string cstr();  // up to a zero byte; every byte is the character of that code
    std::string pstr();  // after its length, one byte

    std::uint32_t bits(int count);
    std::int32_t sbits(int count);
    bool flag() { return bits(1) != 0; }

    // The next whole byte. It may lie past the end after a seek(); nothing is left there.
    std::uint64_t position() const { return (bit_ + 7) / 8; }
    std::uint64_t remaining() const { return !ok() || position() >= data_.size() ? 0 : data_.size() - position(); }
    void align() { bit_ = position() * 8; }
    void seek(std::uint64_t position) { bit_ = position * 8; }
    std::optional<std::uint8_t> peek(std::uint64_t ahead = 0) const;

    // A count from the file, or 0 with an error when so many elements of at least `smallest` bytes cannot follow. What
    // it returns may be reserved.
    std::size_t count(std::uint32_t announced, std::uint64_t smallest);

private:
    std::uint64_t number(int width);
    void truncated(std::uint64_t needed);

    std::span<const std::uint8_t> data_;
    std::uint64_t bit_ = 0;  // the next one, counted from the first byte's highest
};

}  // namespace qv_gfx_formats
