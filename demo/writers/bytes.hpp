#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace demo {

using Bytes = std::vector<std::uint8_t>;

// The bytes of a text, without a closing zero.
inline Bytes to_bytes(std::string_view text) {
    return {text.begin(), text.end()};
}

// Builds a file from front to back: ByteBuilder().u32(2).f32(0.5f).text("abc").bytes
// Numbers are little-endian unless the name says "big".
struct ByteBuilder {
    Bytes bytes;

    std::size_t size() const { return bytes.size(); }

    ByteBuilder& u8(std::uint8_t value) {
        bytes.push_back(value);
        return *this;
    }
    ByteBuilder& u16(std::uint16_t value) { return little(value, 2); }
    ByteBuilder& u32(std::uint32_t value) { return little(value, 4); }
    ByteBuilder& u64(std::uint64_t value) { return little(value, 8); }
    ByteBuilder& f32(float value) { return u32(std::bit_cast<std::uint32_t>(value)); }
    ByteBuilder& f64(double value) { return u64(std::bit_cast<std::uint64_t>(value)); }
    ByteBuilder& u16_big(std::uint16_t value) { return big(value, 2); }
    ByteBuilder& u32_big(std::uint32_t value) { return big(value, 4); }
    ByteBuilder& f32_big(float value) { return u32_big(std::bit_cast<std::uint32_t>(value)); }

    ByteBuilder& append(std::span<const std::uint8_t> more) {
        bytes.insert(bytes.end(), more.begin(), more.end());
        return *this;
    }
    ByteBuilder& text(std::string_view value) {
        bytes.insert(bytes.end(), value.begin(), value.end());
        return *this;
    }
    ByteBuilder& nul_text(std::string_view value) { return text(value).u8(0); }

    ByteBuilder& fill(std::size_t count, std::uint8_t value = 0) {
        bytes.insert(bytes.end(), count, value);
        return *this;
    }
    // Fills up to the next multiple of `alignment`.
    ByteBuilder& align(std::size_t alignment, std::uint8_t value = 0) {
        return fill((alignment - size() % alignment) % alignment, value);
    }

    // Overwrites a number written earlier, such as a size that is known only now.
    ByteBuilder& patch_u32(std::size_t position, std::uint32_t value) {
        for (std::size_t i = 0; i < 4; ++i) bytes.at(position + i) = static_cast<std::uint8_t>(value >> (8 * i));
        return *this;
    }

private:
    ByteBuilder& little(std::uint64_t value, int width) {
        for (int i = 0; i < width; ++i) u8(static_cast<std::uint8_t>(value >> (8 * i)));
        return *this;
    }
    ByteBuilder& big(std::uint64_t value, int width) {
        for (int i = width - 1; i >= 0; --i) u8(static_cast<std::uint8_t>(value >> (8 * i)));
        return *this;
    }
};

}  // namespace demo
