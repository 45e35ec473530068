#pragma once

#include <array>
#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "qv-base/byte_cursor.hpp"

namespace qv_base {

// Reads a little-endian file from front to back without stopping at a failure: the first one is kept, and everything
// after it reads as 0. Ask once, at the end: `return in.result(std::move(value))`. Loops over a count
// from the file test ok() as they go.
class Reader {
public:
    explicit Reader(std::span<const std::uint8_t> file, std::uint64_t position = 0) : in_(file, position) {}

    std::uint8_t u8() { return take(in_.u8()); }
    std::uint16_t u16() { return take(in_.u16()); }
    std::uint32_t u32() { return take(in_.u32()); }
    std::uint64_t u64() { return take(in_.u64()); }
    std::int16_t i16() { return take(in_.i16()); }
    std::int32_t i32() { return take(in_.i32()); }
    float f32() { return take(in_.f32()); }
    std::uint32_t u32_be() { return take(in_.u32_be()); }
    float f32_be() { return take(in_.f32_be()); }

    template <std::size_t N>
    std::array<float, N> f32s() {
        std::array<float, N> values;
        for (float& value : values) value = f32();
        return values;
    }
    template <std::size_t N>
    std::array<std::uint32_t, N> u32s() {
        std::array<std::uint32_t, N> words;
        for (std::uint32_t& word : words) word = u32();
        return words;
    }

    std::span<const std::uint8_t> bytes(std::uint64_t count) { return take(in_.bytes(count)); }
    std::string text_until_nul() { return take(in_.text_until_nul()); }

    std::uint64_t position() const { return in_.position(); }
    std::uint64_t remaining() const { return failed_ ? 0 : in_.remaining(); }
    void seek(std::uint64_t position) { in_.seek(position); }
    void skip(std::uint64_t count) { bytes(count); }

    // The number of elements that a file announces, or 0 with an error when so many, of at least `smallest` bytes each,
    // cannot follow. What it returns may be reserved.
    std::uint32_t count(std::uint32_t announced, std::uint64_t smallest, std::string_view what = "count exceeds data") {
        expect(std::uint64_t{announced} * smallest <= in_.remaining(), what);
        return ok() ? announced : 0;
    }

    // Refuses the file unless `holds`. The place is where reading stands, if none is named.
    void expect(bool holds, std::string_view what) { expect(holds, what, in_.position()); }
    void expect(bool holds, std::string_view what, std::uint64_t at) {
        if (!holds) fail({what, at});
    }

    bool ok() const { return !failed_; }
    std::optional<ByteError> error() const { return failed_ ? std::optional(error_) : std::nullopt; }

    template <typename T>
    std::expected<T, ByteError> result(T value) const {
        if (failed_) return std::unexpected(error_);
        return value;
    }
    std::expected<void, ByteError> result() const {
        if (failed_) return std::unexpected(error_);
        return {};
    }

private:
    template <typename T>
    T take(std::expected<T, ByteError> value) {
        if (!value) fail(value.error());
        if (failed_) return T{};
        return *std::move(value);
    }

    void fail(const ByteError& error) {
        if (!failed_) error_ = error;
        failed_ = true;
    }

    ByteCursor in_;
    bool failed_ = false;
    ByteError error_{};  // the first, once failed
};

}  // namespace qv_base
