/*
 * Adds tags and texts to the basic reader, checking each as it is read.
 */
#include "qv-materials/reader.hpp"

#include <algorithm>

#include "qv-base/text.hpp"

namespace qv_materials::reader {

void Rd::tag(std::string_view expected) {
    // Taken before the read, so that an error points to the start of the tag and not behind it.
    const std::uint64_t at = position();
    expect(qv_base::text_of(bytes(expected.size())) == expected, "tag", at);
}

std::string Rd::str() {
    constexpr std::uint32_t longest = 4096;
    const std::uint64_t at = position();
    const std::uint32_t length = u32();
    expect(length >= 1 && length <= longest, "string length", at);
    if (!ok()) return {};
    // Five letters have the length 6 with their zero, so 6 + 2 = 8 bytes are read, of which the
    // last three must be zero.
    const auto stored = bytes(length + length % 4);
    // A start beyond the end of the span would be undefined, so it is held within the bytes that
    // were read.
    expect(std::ranges::all_of(stored.subspan(std::min<std::size_t>(length - 1, stored.size())),
                               [](std::uint8_t byte) { return byte == 0; }),
           "string terminator", at);
    if (!ok()) return {};
    return qv_base::from_latin1(qv_base::text_of(stored.first(length - 1)));
}

}  // namespace qv_materials::reader
