#pragma once

#include <fmt/format.h>

#include <expected>
#include <optional>
#include <string>
#include <utility>

#include "qv-base/debug.hpp"

namespace qv_base {

// Why a file could not be read, as a person is told.
struct FormatError {
    std::string message;

    friend bool operator==(const FormatError&, const FormatError&) = default;
};

// FormatError("not an FSB4 file")
inline std::string debug(const FormatError& error) {
    return "FormatError(" + debug_text(error.message) + ")";
}

// What readers with error texts of their own are built on. They go through a file without stopping at a failure: the
// first one is kept, and everything after it reads as 0 or empty. Ask once, at the end: `return
// in.result(std::move(value))`.
class FirstFailure {
public:
    bool ok() const { return !error_; }
    const std::optional<FormatError>& error() const { return error_; }

    void fail(std::string message) {
        if (!error_) error_ = FormatError{std::move(message)};
    }

    // Refuses the file unless `holds`: in.expect(size >= 8, "chunk of size {} at {:#x}", size, start)
    template <typename... Values>
    void expect(bool holds, fmt::format_string<const Values&...> message, const Values&... values) {
        if (!holds && !error_) fail(fmt::format(message, values...));
    }

    // Fails as a reader of a part of the file did.
    void expect(const FirstFailure& part) {
        if (!error_) error_ = part.error_;
    }

    // What such a reader gave, or nothing with its error.
    template <typename T>
    T take(std::expected<T, FormatError> inner) {
        if (inner) return *std::move(inner);
        fail(std::move(inner.error().message));
        return T{};
    }

    template <typename T>
    std::expected<T, FormatError> result(T value) const {
        if (error_) return std::unexpected(*error_);
        return value;
    }

private:
    std::optional<FormatError> error_;
};

}  // namespace qv_base
