/*
 * Reads the header of a DDS file and works out where each face and mip level lies in the bytes
 * behind it. Dds::parse checks the header, fills in the image and takes as payload the length that
 * payload_len derives from those fields. The sizes all come from level_of, which level_below and
 * level_at repeat down the chain, so that parse, mips and subresource agree on the layout. Sums
 * and products that a hostile header could overflow stop at the highest 64-bit number instead of
 * wrapping round to a small one.
 */
#include <algorithm>
#include <limits>

#include "qv-assets/texture.hpp"

namespace qv_assets::texture {

namespace {

using bytes::Error;
using qv_base::load_u32;

constexpr std::size_t dds_header_size = 128;
constexpr std::uint32_t largest_side = 65536;

// Offsets in the header.
constexpr std::size_t height_at = 12;
constexpr std::size_t width_at = 16;
constexpr std::size_t depth_at = 24;
constexpr std::size_t mip_count_at = 28;
constexpr std::size_t pixel_flags_at = 80;
constexpr std::size_t code_at = 84;
constexpr std::size_t bits_per_pixel_at = 88;
constexpr std::size_t masks_at = 92;
constexpr std::size_t shape_at = 112;

constexpr std::uint32_t rgb_with_alpha = 0x41;
constexpr std::uint32_t cube_map = 0x200;
constexpr std::uint32_t volume = 0x200000;

constexpr std::uint64_t highest = std::numeric_limits<std::uint64_t>::max();

// Dividing first finds an overflow before it happens; the test for zero keeps that division valid.
constexpr std::uint64_t saturating_product(std::uint64_t a, std::uint64_t b) {
    return b != 0 && a > highest / b ? highest : a * b;
}
constexpr std::uint64_t saturating_sum(std::uint64_t a, std::uint64_t b) {
    return a > highest - b ? highest : a + b;
}

// The four masks must come in the order red, green, blue, alpha. With these values a pixel's bytes
// are blue, green, red, alpha, as the header's numbers are little-endian.
bool is_bgra8(const std::uint8_t* header) {
    constexpr std::uint32_t masks[] = {0x00FF0000, 0x0000FF00, 0x000000FF, 0xFF000000};
    for (std::size_t i = 0; i < 4; ++i) {
        if (load_u32(header + masks_at + 4 * i) != masks[i]) return false;
    }
    return load_u32(header + code_at) == 0 && load_u32(header + bits_per_pixel_at) == 32 &&
           (load_u32(header + pixel_flags_at) & rgb_with_alpha) == rgb_with_alpha;
}

// "DXT1" to "DXT5", or no code at all for uncompressed pixels. Even numbers stand for colours that are already
// multiplied by their alpha.
bool read_format(const std::uint8_t* header, Dds& image) {
    const std::string_view code = qv_base::text_of({header + code_at, 4});
    if (code.starts_with("DXT") && code[3] >= '1' && code[3] <= '5') {
        const int number = code[3] - '0';
        // Halving maps the codes to three formats: 1 gives 0, 2 and 3 give 1, 4 and 5 give 2. This
        // depends on the order of the values in Format.
        image.format = static_cast<Format>(number / 2);
        image.premultiplied = number % 2 == 0;
        return true;
    }
    image.format = Format::Bgra8;
    return is_bgra8(header);
}

// Compressed levels are counted in blocks of 4×4 pixels, and a block that is begun counts whole. A
// BC1 level of 5×5 has 2 columns and 2 rows of blocks: pitch 16, size 32, padded to 8×8. The
// offset is left for the caller to set.
MipLevel level_of(Format format, std::uint32_t width, std::uint32_t height, std::uint32_t depth) {
    MipLevel level = {.width = width, .height = height, .depth = depth};
    if (format == Format::Bgra8) {
        level.pitch = std::uint64_t{width} * 4;
        level.rows = height;
        level.padded_width = width;
        level.padded_height = height;
    } else {
        const std::uint32_t columns = (width + 3) / 4;
        level.pitch = std::uint64_t{columns} * (format == Format::Bc1 ? 8 : 16);
        level.rows = (height + 3) / 4;
        level.padded_width = columns * 4;
        level.padded_height = static_cast<std::uint32_t>(level.rows) * 4;
    }
    // With sides up to 65536 the pitch times the rows stays far below 64 bits, but the depth may
    // be any 32-bit number.
    level.size = saturating_product(level.pitch * level.rows, depth);
    return level;
}

// Each side is halved, rounded down, but never below 1, so 5×1 is followed by 2×1. The new level
// starts where the given one ends.
MipLevel level_below(Format format, const MipLevel& level) {
    const auto half = [](std::uint32_t size) { return std::max(1u, size / 2); };
    MipLevel below = level_of(format, half(level.width), half(level.height), half(level.depth));
    below.offset = saturating_sum(level.offset, level.size);
    return below;
}

// A file may list billions of levels. From the first one of 1×1×1 on they are all alike, and need not be counted.
MipLevel level_at(const Dds& image, std::uint32_t number) {
    MipLevel level = level_of(image.format, image.width, image.height, image.depth);
    // Whatever is left of number after the loop counts levels of the same size. For level 5 of a
    // 4×4 image, two halvings reach 1×1 and the remaining 3 are added as 3 * size.
    for (; number > 0 && (level.width > 1 || level.height > 1 || level.depth > 1); --number)
        level = level_below(image.format, level);
    level.offset = saturating_sum(level.offset, saturating_product(level.size, number));
    return level;
}

}  // namespace

bytes::Result<Dds> Dds::parse(std::span<const std::uint8_t> file) {
    const std::uint8_t* header = file.data();
    // The length is tested first, since the word at 4 is read from the first 8 bytes. That word
    // gives the header's size without the magic, 124.
    if (file.size() < 8 || !qv_base::text_of(file).starts_with("DDS ") || load_u32(header + 4) != dds_header_size - 4)
        return std::unexpected(Error{"dds magic", 0});
    // All reads at fixed offsets below depend on this check.
    if (file.size() < dds_header_size) return std::unexpected(Error{"dds header", dds_header_size});

    Dds image;
    if (!read_format(header, image)) return std::unexpected(Error{"pixel format", code_at});
    image.width = load_u32(header + width_at);
    image.height = load_u32(header + height_at);
    if (image.width == 0 || image.height == 0 || image.width > largest_side || image.height > largest_side)
        return std::unexpected(Error{"dds size", height_at});

    const std::uint32_t shape = load_u32(header + shape_at);
    // The cube flag wins when both are set, and the depth is then not read.
    if (shape & cube_map) {
        image.shape = Shape::Cube;
    } else if (shape & volume) {
        image.shape = Shape::Volume;
        image.depth = std::max(1u, load_u32(header + depth_at));
    }
    // A count of 0 means just the full-size image. payload_len subtracts 1 from the count, so it
    // must not stay 0.
    image.mip_count = std::max(1u, load_u32(header + mip_count_at));

    // Format, size, shape, depth and mip count all enter into this length, so they must be set
    // before it.
    const std::uint64_t length = image.payload_len();
    const auto payload = qv_base::sub_range(file, dds_header_size, length);
    if (!payload) return std::unexpected(Error{"dds payload", saturating_sum(dds_header_size, length)});
    image.payload = *payload;
    return image;
}

// Makes one element for each level listed. For a parsed image the payload bounds their number, as
// even the smallest level takes up bytes.
std::vector<MipLevel> Dds::mips() const {
    std::vector<MipLevel> levels = {level_of(format, width, height, depth)};
    while (levels.size() < mip_count) levels.push_back(level_below(format, levels.back()));
    return levels;
}

std::optional<std::span<const std::uint8_t>> Dds::subresource(std::uint32_t face, std::uint32_t level) const {
    if (face >= face_count() || level >= mip_count) return std::nullopt;
    const MipLevel wanted = level_at(*this, level);
    // Each face holds its whole chain of levels before the next face begins, so the payload
    // divides evenly among the faces.
    return qv_base::sub_range(payload, face * (payload_len() / face_count()) + wanted.offset, wanted.size);
}

// The end of the last level is the length of one face; every face has the same.
std::uint64_t Dds::payload_len() const {
    const MipLevel last = level_at(*this, mip_count - 1);
    return saturating_product(saturating_sum(last.offset, last.size), face_count());
}

}  // namespace qv_assets::texture
