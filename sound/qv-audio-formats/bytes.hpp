#pragma once

#include <cstdint>
#include <expected>
#include <span>
#include <string>
#include <vector>

#include "qv-base/first_failure.hpp"

namespace qv_audio_formats {

using qv_base::FirstFailure;
using qv_base::FormatError;

template <typename T>
using Result = std::expected<T, FormatError>;

// Reads a little-endian file. Loops over a count from the file test ok() as they go.
class Reader : public FirstFailure {
public:
    explicit Reader(std::span<const std::uint8_t> data) : data_(data) {}

    // A view of the next `count` bytes.
    std::span<const std::uint8_t> raw(std::uint64_t count);
    std::uint16_t u16();
    std::uint32_t u32();
    std::uint64_t u64();
    float f32();

    // A text behind its length, which counts the closing zero. Every byte is the character of that code.
    std::string string();
    std::string string_or_empty();  // where a length of 0 stands for no text at all

    // The next `count` elements, each taken by `read`. They take memory as they are read, so a count that no data
    // follows does no harm.
    template <typename Read>
    auto list(std::uint64_t count, Read read) {
        std::vector<decltype(read(*this))> elements;
        for (; count > 0 && ok(); --count) elements.push_back(read(*this));
        return elements;
    }

    std::uint64_t position() const { return position_; }
    std::uint64_t remaining() const { return data_.size() - position_; }

private:
    std::span<const std::uint8_t> data_;
    std::uint64_t position_ = 0;
};

}  // namespace qv_audio_formats
