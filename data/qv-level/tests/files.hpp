#pragma once

#include <gtest/gtest.h>

#include <string_view>

#include "qv-base/byte_cursor.hpp"
#include "writers/bytes.hpp"

// How the tests of this library look at readers.
namespace qv_level {

// The error that a reader must give, as its text; "no error" when it accepts the file.
template <typename Result>
std::string error_of(const Result& result) {
    return result ? "no error" : result.error().text();
}

// The file with one 32-bit word replaced.
inline demo::Bytes with_word(demo::Bytes file, std::size_t position, std::uint32_t word) {
    demo::ByteBuilder builder{std::move(file)};
    return builder.patch_u32(position, word).bytes;
}

// The file with so many bytes more, or fewer.
inline demo::Bytes resized(demo::Bytes file, int difference) {
    file.resize(file.size() + static_cast<std::size_t>(difference));
    return file;
}

// The text with one piece of it replaced.
inline demo::Bytes changed(const demo::Bytes& file, std::string_view piece, std::string_view by) {
    std::string text(file.begin(), file.end());
    const std::size_t at = text.find(piece);
    EXPECT_NE(at, text.npos) << piece;
    return demo::to_bytes(text.replace(at, piece.size(), by));
}

}  // namespace qv_level
