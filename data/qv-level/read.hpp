#pragma once

#include <vector>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/debug.hpp"

// What the readers of a level's files have in common: the cursor of the binary ones, and the error of all. Readers of
// XML report what an element lacks at offset 0.
namespace qv_level::read {

using Reader = qv_base::ByteCursor;
using Error = qv_base::ByteError;

template <typename T>
using Result = std::expected<T, Error>;

// The next N words. An error names the first one that does not fit.
template <std::size_t N>
Result<std::array<std::uint32_t, N>> words(Reader& in) {
    std::array<std::uint32_t, N> words;
    for (std::uint32_t& word : words) {
        const auto next = in.u32();
        if (!next) return std::unexpected(next.error());
        word = *next;
    }
    return words;
}

// A list of words behind their count.
inline Result<std::vector<std::uint32_t>> counted_words(Reader& in) {
    const auto count = in.u32();
    if (!count) return std::unexpected(count.error());
    const auto bytes = in.bytes(std::uint64_t{*count} * 4);
    if (!bytes) return std::unexpected(in.error("count exceeds data"));
    std::vector<std::uint32_t> words(*count);
    for (std::size_t i = 0; i < words.size(); ++i) words[i] = qv_base::load_u32(bytes->data() + 4 * i);
    return words;
}

// For reports: Error { what: "read past end", at: 16 }
inline std::string debug(const Error& error) {
    return qv_base::debug_record("Error", {{"what", qv_base::debug(error.what)}, {"at", qv_base::debug(error.at)}});
}

}  // namespace qv_level::read
