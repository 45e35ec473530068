#pragma once

#include "qv-base/byte_cursor.hpp"
#include "qv-base/debug.hpp"

// What the readers of a level's files have in common: the cursor of the binary ones, and the error of all. Readers of
// XML report what an element lacks at offset 0.
namespace qv_level::read {

using Reader = qv_base::ByteCursor;
using Error = qv_base::ByteError;

template <typename T>
using Result = std::expected<T, Error>;

// For reports: Error { what: "read past end", at: 16 }
inline std::string debug(const Error& error) {
    return qv_base::debug_record("Error", {{"what", qv_base::debug(error.what)}, {"at", qv_base::debug(error.at)}});
}

}  // namespace qv_level::read
