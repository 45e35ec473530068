/*
 * Reads little-endian numbers and length-prefixed strings from a span. Everything goes through
 * raw, which checks the bounds and moves the position; while ok() is false it returns no bytes and
 * stays put, and numbers come out as 0.
 */
#include "qv-audio-formats/bytes.hpp"

#include <algorithm>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/text.hpp"

namespace qv_audio_formats {

std::span<const std::uint8_t> Reader::raw(std::uint64_t count) {
    // Compared with what remains, because position plus a huge count could wrap.
    expect(count <= remaining(), "truncated: need {} bytes at {:#x}, file has {:#x}", count, position_, data_.size());
    if (!ok()) return {};
    const auto bytes = data_.subspan(position_, count);
    position_ += count;
    return bytes;
}

template <typename T>
static T load(std::span<const std::uint8_t> bytes) {
    return bytes.empty() ? T{} : qv_base::load_little_endian<T>(bytes.data());
}

std::uint16_t Reader::u16() {
    return load<std::uint16_t>(raw(2));
}
std::uint32_t Reader::u32() {
    return load<std::uint32_t>(raw(4));
}
std::uint64_t Reader::u64() {
    return load<std::uint64_t>(raw(8));
}
float Reader::f32() {
    return load<float>(raw(4));
}

std::string Reader::string() {
    constexpr std::uint32_t longest = 4096;
    const std::uint64_t start = position_;
    const std::uint32_t length = u32();
    expect(length >= 1 && length <= longest, "bad string length {} at {:#x}", length, start);
    const auto bytes = raw(length);
    // Without bytes there is no last one to look at, and a length of 0 would wrap below.
    if (!ok()) return {};
    // The length counts the NUL, and the first NUL must be the last byte: "abc" is stored with
    // length 4.
    expect(std::ranges::find(bytes, 0) == bytes.end() - 1, "string at {:#x} is not NUL-terminated", start);
    return qv_base::from_latin1(qv_base::text_of(bytes.first(length - 1)));
}

std::string Reader::string_or_empty() {
    // Only peeks, so that string() can still read the length itself.
    if (remaining() >= 4 && qv_base::load_u32(data_.data() + position_) == 0) {
        u32();
        return {};
    }
    return string();
}

}  // namespace qv_audio_formats
