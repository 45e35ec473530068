/*
 * Decodes and encodes UTF-8 and builds trimming, word splitting, repair and Unicode case mapping
 * on those two steps. take_character shortens a view by one character and append_character writes
 * one to a string, so a round trip through both replaces whatever is broken. Case mapping searches
 * sorted tables between the two. The ASCII helpers, split and lines work on single bytes instead;
 * ASCII values cannot occur inside a longer UTF-8 character. No state is kept between calls.
 */
#include "qv-base/text.hpp"

#include <algorithm>

#include "qv-base/unicode_tables.hpp"

namespace qv_base {
namespace {

constexpr char32_t replacement = U'\uFFFD';

// Both binary searches rely on sorted tables: ranges by their last character, expansions by the
// character they start from. The first range whose end is not below the character is the only one
// tried; after that come the expansions, and a character found in neither is written unchanged.
void append_mapped(std::string& out, char32_t character, const unicode_tables::CaseMapping& mapping) {
    const auto range = std::ranges::lower_bound(mapping.ranges, character, {}, &unicode_tables::CaseRange::last);
    // The step lets one range cover alternating letters: from 0x100 with step 2, 0x102 is mapped
    // and 0x101 is not. Testing against first beforehand keeps the unsigned subtraction from
    // wrapping.
    if (range != mapping.ranges.end() && character >= range->first && (character - range->first) % range->step == 0) {
        return append_character(out, character + range->distance);
    }
    const auto expansion =
        std::ranges::lower_bound(mapping.expansions, character, {}, &unicode_tables::CaseExpansion::from);
    if (expansion == mapping.expansions.end() || expansion->from != character) return append_character(out, character);
    for (const char32_t part : expansion->to) {
        // Zeros fill the unused places of shorter expansions.
        if (part != 0) append_character(out, part);
    }
}

// A character has case if either mapping changes it. Encoded strings are compared because a
// mapping may yield several characters.
bool has_case(char32_t character) {
    std::string same, upper, lower;
    append_character(same, character);
    append_mapped(upper, character, unicode_tables::upper);
    append_mapped(lower, character, unicode_tables::lower);
    return upper != same || lower != same;
}

}  // namespace

std::string ascii_lower(std::string_view text) {
    std::string result(text);
    for (char& letter : result) letter = ascii_lower(letter);
    return result;
}

std::string ascii_upper(std::string_view text) {
    std::string result(text);
    for (char& letter : result) letter = ascii_upper(letter);
    return result;
}

bool equal_ignoring_case(std::string_view left, std::string_view right) {
    return std::ranges::equal(left, right, [](char a, char b) { return ascii_lower(a) == ascii_lower(b); });
}

bool is_white_space(char32_t character) {
    return (character >= 0x09 && character <= 0x0D) || character == 0x20 || character == 0x85 || character == 0xA0 ||
           character == 0x1680 || (character >= 0x2000 && character <= 0x200A) || character == 0x2028 ||
           character == 0x2029 || character == 0x202F || character == 0x205F || character == 0x3000;
}

std::string_view trim(std::string_view text) {
    return trim_end(trim_start(text));
}

std::string_view trim_start(std::string_view text) {
    // The text moves up to rest only after the character has proved white, so at the break it
    // still begins with the character just examined.
    for (auto rest = text; !rest.empty(); text = rest) {
        if (!is_white_space(take_character(rest))) break;
    }
    return text;
}

std::string_view trim_end(std::string_view text) {
    while (!text.empty()) {
        auto start = text.size() - 1;
        while (start > 0 && (text[start] & 0xC0) == 0x80) --start;  // back over the bytes that continue a character
        auto last = text.substr(start);
        // The piece must be exactly one character. For a space followed by a stray 0x80, the walk
        // back stops at the space, decoding leaves the 0x80 over, and both stay.
        if (!is_white_space(take_character(last)) || !last.empty()) break;
        text.remove_suffix(text.size() - start);
    }
    return text;
}

std::vector<std::string_view> words(std::string_view text) {
    std::vector<std::string_view> result;
    // Trimming before each round puts a non-white character in front, so every word has at least
    // one byte and the loop advances.
    for (text = trim_start(text); !text.empty(); text = trim_start(text)) {
        auto rest = text;
        // Grows only after a non-white character, so the white one that ends the loop is not
        // counted: "ab c" gives 1, then 2, and stops.
        std::size_t length = 0;
        while (!rest.empty() && !is_white_space(take_character(rest))) length = text.size() - rest.size();
        result.push_back(text.substr(0, length));
        text.remove_prefix(length);
    }
    return result;
}

std::vector<std::string_view> split(std::string_view text, char separator) {
    std::vector<std::string_view> parts;
    for (;;) {
        const auto end = text.find(separator);
        parts.push_back(text.substr(0, end));
        // Must come before the prefix is removed: npos + 1 wraps to 0, and the loop would never
        // end.
        if (end == text.npos) return parts;
        text.remove_prefix(end + 1);
    }
}

std::vector<std::string_view> lines(std::string_view text) {
    std::vector<std::string_view> result;
    while (!text.empty()) {
        const auto end = text.find('\n');
        if (end == text.npos) {
            result.push_back(text);
            break;
        }
        const auto line = text.substr(0, end);
        // Ending in "\r" means the line has at least one byte, so end - 1 cannot wrap.
        result.push_back(line.ends_with('\r') ? line.substr(0, end - 1) : line);
        text.remove_prefix(end + 1);
    }
    return result;
}

char32_t take_character(std::string_view& rest) {
    const auto lead = static_cast<unsigned char>(rest[0]);
    std::size_t length = 1;
    // Bytes from 0x80 to 0xC1 and above 0xF4 begin no character; they keep length 1 and become the
    // replacement at the end.
    if (lead >= 0xC2 && lead <= 0xDF) length = 2;
    if (lead >= 0xE0 && lead <= 0xEF) length = 3;
    if (lead >= 0xF0 && lead <= 0xF4) length = 4;

    // After some first bytes the second is limited: no longer form than needed, no surrogates, nothing past U+10FFFF.
    unsigned lowest = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
    unsigned highest = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
    // The shifted mask leaves the lead byte's own bits: 0x1F, 0x0F or 0x07 for two, three or four
    // bytes. For ß, 0xC3 gives 3, and 0x9F then makes it 3 * 64 + 31 = 0xDF.
    char32_t character = length == 1 ? lead : lead & (0x7Fu >> length);
    std::size_t used = 1;
    for (; used < length && used < rest.size(); ++used) {
        const auto byte = static_cast<unsigned char>(rest[used]);
        // The unfit byte is not counted as used, so it stays in rest and may begin the next
        // character.
        if (byte < lowest || byte > highest) break;
        character = character << 6 | (byte & 0x3Fu);
        // Only the second byte has special limits; later ones may be any continuation byte.
        lowest = 0x80;
        highest = 0xBF;
    }
    rest.remove_prefix(used);
    return used < length || (length == 1 && lead >= 0x80) ? replacement : character;
}

std::u32string characters(std::string_view text) {
    std::u32string result;
    // No character takes less than one byte, so this is always enough.
    result.reserve(text.size());
    while (!text.empty()) result += take_character(text);
    return result;
}

void append_character(std::string& text, char32_t character) {
    // Done first, so the branches below see only values that UTF-8 can hold.
    if ((character >= 0xD800 && character <= 0xDFFF) || character > 0x10FFFF) character = replacement;
    // Packs six bits into a continuation byte. The euro sign, 0x20AC, becomes 0xE2, then 0x82 for
    // shift 6 and 0xAC for shift 0.
    const auto continuation = [&](int shift) { return static_cast<char>(0x80 | (character >> shift & 0x3F)); };
    if (character < 0x80) {
        text += static_cast<char>(character);
    } else if (character < 0x800) {
        text += {static_cast<char>(0xC0 | character >> 6), continuation(0)};
    } else if (character < 0x10000) {
        text += {static_cast<char>(0xE0 | character >> 12), continuation(6), continuation(0)};
    } else {
        text += {static_cast<char>(0xF0 | character >> 18), continuation(12), continuation(6), continuation(0)};
    }
}

std::string from_characters(std::u32string_view characters) {
    std::string text;
    text.reserve(characters.size());
    for (const char32_t character : characters) append_character(text, character);
    return text;
}

bool is_utf8(std::string_view bytes) {
    // Valid text survives the round trip byte for byte, even a genuine U+FFFD, whereas a broken
    // sequence comes back changed.
    return repair_utf8(bytes) == bytes;
}

std::string repair_utf8(std::string_view bytes) {
    std::string text;
    text.reserve(bytes.size());
    while (!bytes.empty()) append_character(text, take_character(bytes));
    return text;
}

std::string from_latin1(std::string_view bytes) {
    std::string text;
    text.reserve(bytes.size());
    // Without the cast, a platform with signed char would turn 0xE9 into a huge value, and so into
    // U+FFFD.
    for (const char byte : bytes) append_character(text, static_cast<unsigned char>(byte));
    return text;
}

std::string to_upper(std::string_view text) {
    std::string result;
    result.reserve(text.size());
    while (!text.empty()) append_mapped(result, take_character(text), unicode_tables::upper);
    return result;
}

std::string to_lower(std::string_view text) {
    std::string result;
    result.reserve(text.size());
    // Decoded as a whole because a sigma depends on the characters on both sides of it.
    const std::u32string all = characters(text);
    // For the first character, i - 1 wraps to the largest index, which the bounds check rejects,
    // so nothing counts as standing before it.
    const auto is_letter = [&](std::size_t index) { return index < all.size() && has_case(all[index]); };
    for (std::size_t i = 0; i < all.size(); ++i) {
        if (all[i] == U'Σ' && is_letter(i - 1) && !is_letter(i + 1)) {
            append_character(result, U'ς');  // the form that ends a word
        } else {
            append_mapped(result, all[i], unicode_tables::lower);
        }
    }
    return result;
}

}  // namespace qv_base
