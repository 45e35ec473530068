/*
 * Builds a PNG file in memory from raw RGBA rows. Each row first gets its filter byte, the rows
 * then go into a zlib stream of stored blocks, and that stream becomes the one IDAT chunk between
 * IHDR and IEND. The append helpers settle the byte order: big-endian for the PNG fields and the
 * Adler sum, little-endian for the lengths of the blocks. A chunk has its length in front, so its
 * data must be complete before it is appended.
 */
#include "qv-base/png.hpp"

#include <algorithm>

#include "qv-base/fatal.hpp"
#include "qv-base/hashes.hpp"

namespace qv_base {

namespace {

using Bytes = std::vector<std::uint8_t>;

void append(Bytes& to, std::span<const std::uint8_t> bytes) {
    to.insert(to.end(), bytes.begin(), bytes.end());
}

void append_u32_be(Bytes& to, std::uint32_t value) {
    for (const int shift : {24, 16, 8, 0}) to.push_back(static_cast<std::uint8_t>(value >> shift));
}

void append_u16(Bytes& to, std::uint16_t value) {
    to.push_back(static_cast<std::uint8_t>(value));
    to.push_back(static_cast<std::uint8_t>(value >> 8));
}

// Each row behind the number of its filter, 0 for none.
Bytes filter_rows(std::uint64_t row_size, std::span<const std::uint8_t> rgba) {
    // Rounds down, which drops a last row that is not whole: 65543 bytes in rows of 512 make 128
    // rows. The row size may not be 0 here, and encode_png refuses a width of 0 before it calls
    // this.
    const std::uint64_t rows = rgba.size() / row_size;
    Bytes filtered;
    filtered.reserve(rows * (1 + row_size));
    for (std::uint64_t row = 0; row < rows; ++row) {
        filtered.push_back(0);
        append(filtered, rgba.subspan(row * row_size, row_size));
    }
    return filtered;
}

// A zlib stream of stored blocks. A picture without rows gets one empty block, as a stream cannot be without a last.
Bytes store_as_zlib(std::span<const std::uint8_t> data) {
    constexpr std::size_t largest_block = 65535;
    constexpr std::uint64_t adler_modulus = 65521;

    Bytes stream{0x78, 0x01};
    stream.reserve(data.size() + 5 * (data.size() / largest_block + 1) + 6);
    std::uint64_t sum = 1;
    std::uint64_t sum_of_sums = 0;
    bool is_last = false;
    while (!is_last) {
        const auto block = data.first(std::min(data.size(), largest_block));
        data = data.subspan(block.size());
        is_last = data.empty();
        const auto length = static_cast<std::uint16_t>(block.size());
        stream.push_back(is_last);
        append_u16(stream, length);
        // A stored block repeats its length with all bits flipped. The cast is needed because ~
        // works on an int: 5 becomes 0xFFFA.
        append_u16(stream, static_cast<std::uint16_t>(~length));
        append(stream, block);

        // 64 bits hold the sums of a whole block, so one reduction for each is enough.
        for (const std::uint8_t byte : block) {
            sum += byte;
            sum_of_sums += sum;
        }
        sum %= adler_modulus;
        sum_of_sums %= adler_modulus;
    }
    // Both sums are below 65521 by now, so each fits its 16 bits and neither runs into the other.
    append_u32_be(stream, static_cast<std::uint32_t>(sum_of_sums << 16 | sum));
    return stream;
}

}  // namespace

std::vector<std::uint8_t> encode_png(std::uint32_t width, std::uint32_t height, std::span<const std::uint8_t> rgba) {
    if (width == 0) fatal("chunk size must be non-zero");

    Bytes header;
    append_u32_be(header, width);
    append_u32_be(header, height);
    constexpr std::uint8_t bit_depth = 8, colour_type_rgba = 6, compression = 0, filter = 0, interlace = 0;
    header.insert(header.end(), {bit_depth, colour_type_rgba, compression, filter, interlace});

    const Bytes pixels = store_as_zlib(filter_rows(std::uint64_t{width} * 4, rgba));
    Bytes file{0x89, 'P', 'N', 'G', '\r', '\n', 0x1A, '\n'};
    file.reserve(pixels.size() + 100);
    append_png_chunk(file, "IHDR", header);
    append_png_chunk(file, "IDAT", pixels);
    append_png_chunk(file, "IEND", {});
    return file;
}

void append_png_chunk(std::vector<std::uint8_t>& file, std::string_view type, std::span<const std::uint8_t> data) {
    append_u32_be(file, static_cast<std::uint32_t>(data.size()));
    file.insert(file.end(), type.begin(), type.end());
    append(file, data);
    // The checksum covers type and data but not the length. The register runs on from one to the
    // other, and is inverted only here.
    append_u32_be(file, ~crc32_register(data, crc32_register(type)));
}

}  // namespace qv_base
