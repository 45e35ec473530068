#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace qv_base {

// Why a binary file could not be read, and where in it.
struct ByteError {
    std::string_view what;  // a literal: it must outlive the error
    std::uint64_t at = 0;   // byte offset into the file

    // "read past end @0x10"
    std::string text() const;

    friend bool operator==(const ByteError&, const ByteError&) = default;
};

// Unchecked loads, for code that has checked the whole range once. The address need not be aligned.
template <typename T>
T load_little_endian(const std::uint8_t* from) {
    static_assert(std::endian::native == std::endian::little, "loads copy the file's little-endian bytes as they are");
    T value;
    std::memcpy(&value, from, sizeof value);
    return value;
}

inline std::uint16_t load_u16(const std::uint8_t* from) {
    return load_little_endian<std::uint16_t>(from);
}
inline std::uint32_t load_u32(const std::uint8_t* from) {
    return load_little_endian<std::uint32_t>(from);
}
inline std::uint64_t load_u64(const std::uint8_t* from) {
    return load_little_endian<std::uint64_t>(from);
}
inline std::int16_t load_i16(const std::uint8_t* from) {
    return load_little_endian<std::int16_t>(from);
}
inline std::int32_t load_i32(const std::uint8_t* from) {
    return load_little_endian<std::int32_t>(from);
}
inline float load_f32(const std::uint8_t* from) {
    return load_little_endian<float>(from);
}
inline std::uint16_t load_u16_be(const std::uint8_t* from) {
    return std::byteswap(load_u16(from));
}
inline std::uint32_t load_u32_be(const std::uint8_t* from) {
    return std::byteswap(load_u32(from));
}
inline float load_f32_be(const std::uint8_t* from) {
    return std::bit_cast<float>(load_u32_be(from));
}

// The `count` bytes from `offset` on, or nothing when they do not all lie inside. Any pair of numbers is safe.
inline std::optional<std::span<const std::uint8_t>> sub_range(std::span<const std::uint8_t> bytes, std::uint64_t offset,
                                                              std::uint64_t count) {
    if (offset > bytes.size() || count > bytes.size() - offset) return std::nullopt;
    return bytes.subspan(offset, count);
}

// The same bytes seen as text, and the other way round. Nothing is copied or checked.
inline std::string_view text_of(std::span<const std::uint8_t> bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}
inline std::span<const std::uint8_t> bytes_of(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

// Reads a little-endian file from front to back. It never copies the bytes, which must outlive it, and never reads
// outside them: a read that does not fit fails with "read past end" and leaves the position where it was.
class ByteCursor {
public:
    explicit ByteCursor(std::span<const std::uint8_t> bytes, std::uint64_t position = 0)
        : bytes_(bytes), position_(position) {}

    std::expected<std::uint8_t, ByteError> u8() { return read<std::uint8_t, load_little_endian<std::uint8_t>>(); }
    std::expected<std::uint16_t, ByteError> u16() { return read<std::uint16_t, load_u16>(); }
    std::expected<std::uint32_t, ByteError> u32() { return read<std::uint32_t, load_u32>(); }
    std::expected<std::uint64_t, ByteError> u64() { return read<std::uint64_t, load_u64>(); }
    std::expected<std::int16_t, ByteError> i16() { return read<std::int16_t, load_i16>(); }
    std::expected<std::int32_t, ByteError> i32() { return read<std::int32_t, load_i32>(); }
    std::expected<float, ByteError> f32() { return read<float, load_f32>(); }
    std::expected<std::uint32_t, ByteError> u32_be() { return read<std::uint32_t, load_u32_be>(); }
    std::expected<float, ByteError> f32_be() { return read<float, load_f32_be>(); }

    // Floats one by one: when one does not fit, the position stays in front of it, behind those that did.
    template <std::size_t N>
    std::expected<std::array<float, N>, ByteError> f32s() {
        std::array<float, N> values;
        for (float& value : values) {
            const auto next = f32();
            if (!next) return std::unexpected(next.error());
            value = *next;
        }
        return values;
    }

    // A view of the next `count` bytes.
    std::expected<std::span<const std::uint8_t>, ByteError> bytes(std::uint64_t count) {
        const auto range = sub_range(bytes_, position_, count);
        if (!range) return std::unexpected(error("read past end"));
        position_ += count;
        return *range;
    }

    // Text up to the next NUL, which is skipped. Invalid UTF-8 is replaced by U+FFFD. Without a NUL before the end it
    // fails with "unterminated string".
    std::expected<std::string, ByteError> text_until_nul();

    std::uint64_t position() const { return position_; }
    std::uint64_t remaining() const { return position_ < bytes_.size() ? bytes_.size() - position_ : 0; }

    // Any position may be set; reads from one behind the end fail.
    void seek(std::uint64_t position) { position_ = position; }

    // An error at the current position, for readers that refuse what they have read.
    ByteError error(std::string_view what) const { return {what, position_}; }

private:
    template <typename T, T (*load)(const std::uint8_t*)>
    std::expected<T, ByteError> read() {
        if (remaining() < sizeof(T)) return std::unexpected(error("read past end"));
        const T value = load(bytes_.data() + position_);
        position_ += sizeof(T);
        return value;
    }

    std::span<const std::uint8_t> bytes_;
    std::uint64_t position_;
};

}  // namespace qv_base
