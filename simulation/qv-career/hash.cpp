/*
 * Turns names into checksum keys, one byte for each character rather than for each UTF-8 byte,
 * with node names first brought to a common spelling.
 */
#include "qv-career/hash.hpp"

#include <string>

#include "qv-base/hashes.hpp"
#include "qv-base/text.hpp"

namespace qv_career {

std::uint32_t hash::crc(std::string_view name) {
    std::uint32_t state = qv_base::crc32_register(std::string_view());
    while (!name.empty()) {
        const char32_t character = qv_base::take_character(name);
        // Characters above 255 do not fit a byte and count as '?', so names that differ only in
        // them share a key.
        state = qv_base::crc32_step(state, static_cast<std::uint8_t>(character < 256 ? character : U'?'));
    }
    return state;
}

std::uint32_t hash::node(std::string_view name) {
    std::string tag(name);
    // "Foo (1)" is hashed as "Foo__1_".
    for (char& letter : tag)
        if (std::string_view(" :(),.<>").contains(letter)) letter = '_';
    return crc(tag);
}

}  // namespace qv_career
