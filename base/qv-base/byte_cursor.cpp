/*
 * Words a read error with its hex offset, and takes NUL-terminated text off the front of the
 * cursor's unread bytes.
 */
#include "qv-base/byte_cursor.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "qv-base/text.hpp"

namespace qv_base {

std::string ByteError::text() const {
    return fmt::format("{} @{:#x}", what, at);
}

std::expected<std::string, ByteError> ByteCursor::text_until_nul() {
    const auto rest = bytes_.last(remaining());
    const auto nul = std::ranges::find(rest, 0);
    if (nul == rest.end()) return std::unexpected(error("unterminated string"));
    const auto text = rest.first(nul - rest.begin());
    // The NUL counts too: "ab" moves the position by 3, an empty text by 1.
    position_ += text.size() + 1;
    return repair_utf8(text_of(text));
}

}  // namespace qv_base
