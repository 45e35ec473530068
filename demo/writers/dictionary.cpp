/*
 * Packs pairs of identifier and text into one block of bytes: a head of 20 bytes, a table with 12
 * bytes for each text, then the texts with a zero before and after each. Table and texts grow side
 * by side in write(), in the order given. An entry holds only the number that identifier_hash()
 * makes of the identifier and the seed, so a lookup has to use the seed that stands in the head.
 */
#include "writers/dictionary.hpp"

#include <array>
#include <stdexcept>

namespace demo::dictionary {

Bytes write(const Texts& texts, std::uint32_t seed) {
    constexpr std::size_t header = 20, entry = 12;
    // With none, size() - 1 below would wrap round to the largest number.
    if (texts.empty()) throw std::invalid_argument("a dictionary has at least one text");
    ByteBuilder out, letters;
    out.text("DICT").u32(1).u32(seed).u32(0).u32(
        static_cast<std::uint32_t>(texts.size() - 1));  // the last entry's place
    const std::size_t texts_at = header + entry * texts.size();
    for (const auto& [identifier, text] : texts) {
        // For the first of two texts, texts_at is 44 and 24 bytes are out after the hash, so 20 is
        // written: 24 + 20 = 44, the zero before the text.
        out.u32(identifier_hash(identifier, seed));
        // Counted from this number on, to the byte before the text.
        out.u32(static_cast<std::uint32_t>(texts_at + letters.size() - out.size()));
        out.u32(0);
        letters.u8(0).text(text);
    }
    return out.append(letters.u8(0).bytes).bytes;
}

// Bob Jenkins' lookup2.
std::uint32_t identifier_hash(std::string_view identifier, std::uint32_t seed) {
    std::array<std::uint32_t, 3> sums = {0x9e3779b9, 0x9e3779b9, seed};
    auto& [a, b, c] = sums;
    const auto mix = [&] {
        a -= b, a -= c, a ^= c >> 13;
        b -= c, b -= a, b ^= a << 8;
        c -= a, c -= b, c ^= b >> 13;
        a -= b, a -= c, a ^= c >> 12;
        b -= c, b -= a, b ^= a << 16;
        c -= a, c -= b, c ^= b >> 5;
        a -= b, a -= c, a ^= c >> 3;
        b -= c, b -= a, b ^= a << 10;
        c -= a, c -= b, c ^= b >> 15;
    };
    // Place 5 adds to the second sum, shifted by 8 bits. Bytes outside A to Z stay as they are.
    const auto add = [&](std::size_t place, char letter) {
        const bool is_capital = letter >= 'A' && letter <= 'Z';
        const auto byte = static_cast<std::uint8_t>(is_capital ? letter - 'A' + 'a' : letter);
        sums[place / 4] += std::uint32_t{byte} << place % 4 * 8;
    };
    std::size_t at = 0;
    for (; at + 12 <= identifier.size(); at += 12) {
        for (std::size_t i = 0; i < 12; ++i) add(i, identifier[at + i]);
        mix();
    }
    c += static_cast<std::uint32_t>(identifier.size());
    for (std::size_t i = 0; at + i < identifier.size(); ++i)
        add(i < 8 ? i : i + 1, identifier[at + i]);  // the third sum's lowest byte belongs to the length
    mix();
    return c;
}

}  // namespace demo::dictionary
