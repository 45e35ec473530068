#pragma once

#include <fmt/format.h>

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

namespace qv_audio_formats {

// Why a sound file could not be read, as a person is told.
struct FormatError {
    std::string message;

    friend bool operator==(const FormatError&, const FormatError&) = default;
};
std::string debug(const FormatError& error);  // FormatError("not an FSB4 file")

template <typename T>
using Result = std::expected<T, FormatError>;

// Readers go through a file from front to back without stopping at a failure: the first one is kept, and everything
// after it reads as 0 or empty. Whoever reads asks once, at the end: `return in.result(std::move(value))`.
class FirstFailure {
public:
    bool ok() const { return !error_; }

    // Refuses the file unless `holds`: in.expect(size >= 8, "chunk of size {} at {:#x}", size, start)
    template <typename... Values>
    void expect(bool holds, fmt::format_string<const Values&...> message, const Values&... values) {
        if (!holds && !error_) error_ = FormatError{fmt::format(message, values...)};
    }
    // Fails as a reader of a part of the file did.
    void expect(const FirstFailure& part) {
        if (!error_) error_ = part.error_;
    }

    template <typename T>
    Result<T> result(T value) const {
        if (error_) return std::unexpected(*error_);
        return value;
    }

private:
    std::optional<FormatError> error_;
};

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
