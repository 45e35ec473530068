#include "qvark/lzss.hpp"

#include <algorithm>
#include <cstring>

namespace qvark {

namespace {

// A stream consists of groups: a flag byte, then one item for each of its bits from the lowest on, a set bit for a
// plain byte, a clear one for a copy of earlier output. A copy is two bytes: 12 bits name its source as a place in the
// last 4096 bytes of output, seen as a ring whose first byte went to place 4078, and 4 bits give its length less 3.
constexpr std::size_t ring_size = 4096;
constexpr std::size_t first_place = 4078;
constexpr std::size_t shortest_copy = 3;
constexpr std::size_t longest_copy = 18;

// Copies move whole blocks and may write this much behind their end.
constexpr std::size_t block = 8;
constexpr std::size_t overshoot = longest_copy + 2 * block;

// Appends what lies `distance` bytes back. Output that the copy itself writes is repeated.
void copy_earlier(std::uint8_t* to, std::size_t distance, std::size_t length) {
    const std::uint8_t* from = to - distance;
    if (distance >= block) {
        for (std::size_t done = 0; done < length; done += block) std::memcpy(to + done, from + done, block);
    } else {
        for (std::size_t i = 0; i < length; ++i) to[i] = from[i];
    }
}

// The ring holds zeros where nothing was written yet.
void copy_from_before_start(std::vector<std::uint8_t>& output, std::size_t written, std::size_t distance,
                            std::size_t length) {
    for (std::size_t i = written; i < written + length; ++i) output[i] = i < distance ? 0 : output[i - distance];
}

}  // namespace

std::vector<std::uint8_t> lzss(std::span<const std::uint8_t> stream, std::size_t expected) {
    // An expected size comes from a file; memory is taken only for what the stream can fill.
    expected = static_cast<std::size_t>(std::min<std::uint64_t>(expected, most_unpacked(stream.size())));
    std::vector<std::uint8_t> output(expected + overshoot);
    std::size_t written = 0;

    const std::uint8_t* next = stream.data();
    const std::uint8_t* const end = next + stream.size();
    while (next != end && written < expected) {
        const unsigned flags = *next++;
        if (flags == 0xFF && end - next >= 8) {
            std::memcpy(output.data() + written, next, 8);
            next += 8;
            written += 8;
            continue;
        }
        for (int bit = 0; bit < 8 && next != end && written < expected; ++bit) {
            if (flags >> bit & 1) {
                output[written++] = *next++;
                continue;
            }
            if (end - next < 2) {
                next = end;  // half a copy
                break;
            }
            const std::size_t place = next[0] | (next[1] & 0xF0u) << 4;
            const std::size_t length = (next[1] & 0x0Fu) + shortest_copy;
            next += 2;
            // From 1 to 4096: the place that is written next still holds the oldest byte.
            const std::size_t distance = (first_place + written - place - 1) % ring_size + 1;
            if (distance <= written) {
                copy_earlier(output.data() + written, distance, length);
            } else {
                copy_from_before_start(output, written, distance, length);
            }
            written += length;
        }
    }
    output.resize(std::min(written, expected));
    return output;
}

}  // namespace qvark
