#pragma once

#include <vector>

#include "qv-base/debug.hpp"
#include "qv-base/reader.hpp"

// What the readers of a level's files have in common: the reader of the binary ones, and the error of all. Readers of
// XML report what an element lacks at offset 0.
namespace qv_level::read {

using Reader = qv_base::Reader;
using Error = qv_base::ByteError;

template <typename T>
using Result = std::expected<T, Error>;

// A list of words behind their count.
inline std::vector<std::uint32_t> counted_words(Reader& in) {
    std::vector<std::uint32_t> words(in.count(in.u32(), 4));
    for (std::uint32_t& word : words) word = in.u32();
    return words;
}

// For reports: Error { what: "read past end", at: 16 }
inline std::string debug(const Error& error) {
    return qv_base::debug_record("Error", {{"what", qv_base::debug(error.what)}, {"at", qv_base::debug(error.at)}});
}

}  // namespace qv_level::read
