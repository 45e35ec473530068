/*
 * Reads a game's text file and finds texts by the hash of their identifiers. Parsing checks the
 * table and maps each hash to an offset in the file, which the Dict then owns; get hashes the
 * lowered identifier with the file's own seed and cuts the text out at its zero byte. The
 * identifiers are not compared themselves, only their hashes.
 */
#include "qv-frontend/dict.hpp"

#include <array>
#include <utility>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/fatal.hpp"
#include "qv-base/text.hpp"

// The file: "DICT", 4 bytes, the hashes' seed, 4 bytes, the index of the last entry, then the entries and their texts.
// An entry is a hash, where its text stands, and 4 more bytes. Texts end with a zero byte.
namespace qv_frontend {

static constexpr std::size_t seed_at = 8, last_entry_at = 16, header_size = 20;
static constexpr std::size_t entry_size = 12, entry_bytes_used = 8;

std::optional<Dict> Dict::parse(std::vector<std::uint8_t> file) {
    if (file.size() < header_size || !qv_base::text_of(file).starts_with("DICT")) return std::nullopt;
    Dict dict;
    dict.seed_ = qv_base::load_u32(&file[seed_at]);
    // Counted in 64 bits, since the largest index plus one would wrap to zero in 32.
    const std::uint64_t count = std::uint64_t{qv_base::load_u32(&file[last_entry_at])} + 1;
    // The last entry needs only the 8 bytes that are read: two entries ask for 20 + 12 + 8 = 40
    // bytes. Checked before reserving, so a damaged count cannot ask for more memory than the
    // file's size warrants.
    if (header_size + (count - 1) * entry_size + entry_bytes_used > file.size()) return std::nullopt;

    dict.places_.reserve(count);
    for (std::size_t entry = header_size; entry < header_size + count * entry_size; entry += entry_size) {
        const std::size_t field = entry + 4;  // the distance counts from its second byte
        const std::uint32_t distance = qv_base::load_u32(&file[field]);
        if (distance == 0) continue;  // no text
        // An entry at 20 has its field at 24, so a distance of 100 leads to 125. If a hash occurs
        // twice, the later entry wins.
        const std::size_t place = field + distance + 1;
        if (place >= file.size()) return std::nullopt;
        dict.places_[qv_base::load_u32(&file[entry])] = place;
    }
    dict.file_ = std::move(file);
    return dict;
}

// The view points into the Dict's own file and must not outlive it. A text without a closing zero,
// or one that is not UTF-8, counts as missing.
std::optional<std::string_view> Dict::get(std::string_view identifier) const {
    const std::string lowered = qv_base::ascii_lower(identifier);
    const auto place = places_.find(dict::lookup2(qv_base::bytes_of(lowered), seed_));
    if (place == places_.end()) return std::nullopt;
    const std::string_view rest = qv_base::text_of(file_).substr(place->second);
    const std::size_t end = rest.find('\0');
    if (end == rest.npos || !qv_base::is_utf8(rest.substr(0, end))) return std::nullopt;
    return rest.substr(0, end);
}

// An unknown identifier is shown as it is, so a missing text stays visible.
std::string Dict::text(std::string_view identifier) const {
    return std::string(get(identifier).value_or(identifier));
}

std::string_view dict::file_of(std::size_t language) {
    static constexpr std::array<std::string_view, 5> files = {"_unnamed/69b0ab81.txt", "_unnamed/9ffa88c5.txt",
                                                              "_unnamed/0bbc887d.txt", "_unnamed/332da382.txt",
                                                              "_unnamed/5bc9e3ea.txt"};
    return qv_base::at(files, language, "language");
}

// The order of the steps and the shifts are part of the hash: any change and no entry of a file
// would be found. The subtractions are meant to wrap around.
static void mix(std::uint32_t& a, std::uint32_t& b, std::uint32_t& c) {
    a -= b, a -= c, a ^= c >> 13;
    b -= c, b -= a, b ^= a << 8;
    c -= a, c -= b, c ^= b >> 13;
    a -= b, a -= c, a ^= c >> 12;
    b -= c, b -= a, b ^= a << 16;
    c -= a, c -= b, c ^= b >> 5;
    a -= b, a -= c, a ^= c >> 3;
    b -= c, b -= a, b ^= a << 10;
    c -= a, c -= b, c ^= b >> 15;
}

std::uint32_t dict::lookup2(std::span<const std::uint8_t> key, std::uint32_t seed) {
    constexpr std::uint32_t golden_ratio = 0x9e3779b9;
    std::uint32_t a = golden_ratio, b = golden_ratio, c = seed;
    // Taken before the loop shortens the key, as the whole length goes into the hash.
    const auto length = static_cast<std::uint32_t>(key.size());
    for (; key.size() >= 12; key = key.subspan(12)) {
        a += qv_base::load_u32(&key[0]);
        b += qv_base::load_u32(&key[4]);
        c += qv_base::load_u32(&key[8]);
        mix(a, b, c);
    }
    c += length;
    // At most 11 bytes are left here, filling a, then b, then the upper three bytes of c: byte 8
    // is shifted by 8, byte 10 by 24.
    for (std::uint32_t i = 0; i < key.size(); ++i) {
        const std::uint32_t byte = key[i];
        if (i < 4)
            a += byte << (8 * i);
        else if (i < 8)
            b += byte << (8 * (i - 4));
        else
            c += byte << (8 * (i - 7));  // its lowest byte is the length's
    }
    // Runs even when no bytes are left, so that the length is mixed in.
    mix(a, b, c);
    return c;
}

}  // namespace qv_frontend
