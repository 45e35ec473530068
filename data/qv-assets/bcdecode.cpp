/*
 * Turns block-compressed textures into lines of four-byte pixels, red first. decode_blocks walks
 * the blocks row by row; a codec type gives the size of a block and unpacks it into 16 pixels,
 * which are then copied to their place in the image. The codecs share two parts, decode_colours
 * for the colours and decode_channel for a single channel. Images in Bgra8 need no unpacking, only
 * red and blue exchanged.
 */
#include "qv-assets/bcdecode.hpp"

#include <algorithm>
#include <array>
#include <cstring>

namespace qv_assets::bcdecode {

namespace {

// A pixel as it lies in memory: red in the lowest byte, alpha in the highest.
using Pixel = std::uint32_t;
using Block = std::array<Pixel, 16>;  // four rows of four

constexpr Pixel opaque = 0xFF000000;

constexpr Pixel pixel(std::uint32_t red, std::uint32_t green, std::uint32_t blue) {
    return red | green << 8 | blue << 16 | opaque;
}

// The two end colours and two between them. BC1 may choose one between them and a transparent one instead.
std::array<Pixel, 4> palette_of(const std::uint8_t* colours, bool may_be_transparent) {
    const std::uint32_t ends[] = {qv_base::load_u16(colours), qv_base::load_u16(colours + 2)};
    std::array<std::array<std::uint32_t, 3>, 2> rgb;
    for (std::size_t i = 0; i < 2; ++i) {
        const std::uint32_t red = ends[i] >> 11;
        const std::uint32_t green = ends[i] >> 5 & 0x3F;
        const std::uint32_t blue = ends[i] & 0x1F;
        // The top bits are repeated in the low ones, so that the highest value reaches 255: red 31
        // gives 248 | 7, green 63 gives 252 | 3.
        rgb[i] = {red << 3 | red >> 2, green << 2 | green >> 4, blue << 3 | blue >> 2};
    }
    const auto mix = [&](std::uint32_t first, std::uint32_t second) {
        const std::uint32_t sum = first + second;
        return pixel((first * rgb[0][0] + second * rgb[1][0]) / sum, (first * rgb[0][1] + second * rgb[1][1]) / sum,
                     (first * rgb[0][2] + second * rgb[1][2]) / sum);
    };
    // The order of the two raw 16-bit ends chooses the mode. Here index 2 is the even mix and
    // index 3 is 0, transparent black; with the larger end first all four colours are opaque.
    if (may_be_transparent && ends[0] <= ends[1]) return {mix(1, 0), mix(0, 1), mix(1, 1), 0};
    return {mix(1, 0), mix(0, 1), mix(2, 1), mix(1, 2)};
}

inline void decode_colours(const std::uint8_t* colours, bool may_be_transparent, Block& block) {
    const std::array<Pixel, 4> palette = palette_of(colours, may_be_transparent);
    const std::uint32_t indices = qv_base::load_u32(colours + 4);
    for (std::size_t i = 0; i < block.size(); ++i) block[i] = palette[indices >> (2 * i) & 3];
}

// A channel of its own: two end values, and what lies between them in seven or in five steps.
std::array<std::uint32_t, 16> decode_channel(const std::uint8_t* channel) {
    const std::uint32_t first = channel[0];
    const std::uint32_t last = channel[1];
    std::array<std::uint32_t, 8> palette = {first, last};
    // Equal ends fall under five steps. With 200 and 60 there are seven, and the first value
    // between them is (6 * 200 + 60) / 7 = 180. Five steps fill the palette only up to index 5,
    // which leaves 6 and 7 for the fixed 0 and 255.
    const std::uint32_t steps = first > last ? 7 : 5;
    for (std::uint32_t i = 1; i < steps; ++i) palette[i + 1] = ((steps - i) * first + i * last) / steps;
    if (steps == 5) {
        palette[6] = 0;
        palette[7] = 255;
    }
    // The shift drops the two end values; 48 bits remain, three for each of the 16 pixels.
    const std::uint64_t indices = qv_base::load_u64(channel) >> 16;
    std::array<std::uint32_t, 16> values;
    for (std::size_t i = 0; i < values.size(); ++i) values[i] = palette[indices >> (3 * i) & 7];
    return values;
}

struct Bc1 {
    static constexpr std::size_t size = 8;
    static void decode(const std::uint8_t* from, Block& block) { decode_colours(from, true, block); }
};

struct Bc2 {
    static constexpr std::size_t size = 16;
    static void decode(const std::uint8_t* from, Block& block) {
        // The colours must come first, since they write whole pixels with full alpha. After that
        // only the top byte is replaced, here as in Bc3.
        decode_colours(from + 8, false, block);
        const std::uint64_t alphas = qv_base::load_u64(from);
        for (std::size_t i = 0; i < block.size(); ++i) {
            // Times 17 spreads 0 to 15 over 0 to 255, so 8 becomes 136.
            const auto alpha = static_cast<std::uint32_t>(alphas >> (4 * i) & 0xF) * 17;
            block[i] = (block[i] & ~opaque) | alpha << 24;
        }
    }
};

struct Bc3 {
    static constexpr std::size_t size = 16;
    static void decode(const std::uint8_t* from, Block& block) {
        decode_colours(from + 8, false, block);
        const auto alphas = decode_channel(from);
        for (std::size_t i = 0; i < block.size(); ++i) block[i] = (block[i] & ~opaque) | alphas[i] << 24;
    }
};

struct Bc5 {
    static constexpr std::size_t size = 16;
    static void decode(const std::uint8_t* from, Block& block) {
        const auto reds = decode_channel(from);
        const auto greens = decode_channel(from + 8);
        for (std::size_t i = 0; i < block.size(); ++i) block[i] = pixel(reds[i], greens[i], 0);
    }
};

template <typename Codec>
std::optional<Pixels> decode_blocks(std::uint32_t width, std::uint32_t height, std::span<const std::uint8_t> data) {
    // A partial block at the edge counts as a whole one: a width of 5 has 2 columns. In 64 bits
    // the + 3 cannot wrap.
    const std::uint64_t columns = (std::uint64_t{width} + 3) / 4;
    const std::uint64_t rows = (std::uint64_t{height} + 3) / 4;
    // Dividing the data keeps this test from overflowing: the largest sizes give 2^60 blocks, and
    // 16 bytes for each would wrap to 0. Surplus data is ignored, and an image without width or
    // height gives empty pixels.
    if (data.size() / Codec::size < columns * rows) return std::nullopt;

    const std::size_t pitch = std::size_t{width} * sizeof(Pixel);
    Pixels pixels(pitch * height);
    const std::uint8_t* from = data.data();
    Block block;
    for (std::uint64_t row = 0; row < rows; ++row) {
        std::uint8_t* const to = pixels.data() + row * 4 * pitch;
        const std::size_t lines = std::min<std::size_t>(4, height - row * 4);
        for (std::uint64_t column = 0; column < columns; ++column, from += Codec::size) {
            // A codec must fill all 16 pixels, because the block is reused and not cleared.
            Codec::decode(from, block);
            std::uint8_t* corner = to + column * 4 * sizeof(Pixel);
            if (lines == 4 && column * 4 + 4 <= width) {
                for (std::size_t line = 0; line < 4; ++line)
                    std::memcpy(corner + line * pitch, &block[line * 4], 4 * sizeof(Pixel));
            } else {  // at the right or lower edge only a part of the block is seen
                // With a width of 5 the second column shows one pixel; copying all four would run
                // into the next line or past the buffer.
                const std::size_t seen = std::min<std::size_t>(4, width - column * 4);
                for (std::size_t line = 0; line < lines; ++line)
                    std::memcpy(corner + line * pitch, &block[line * 4], seen * sizeof(Pixel));
            }
        }
    }
    return pixels;
}

}  // namespace

std::optional<Pixels> decode(texture::Format format, std::uint32_t width, std::uint32_t height,
                             std::span<const std::uint8_t> data) {
    switch (format) {
        case texture::Format::Bc1:
            return decode_blocks<Bc1>(width, height, data);
        case texture::Format::Bc2:
            return decode_blocks<Bc2>(width, height, data);
        case texture::Format::Bc3:
            return decode_blocks<Bc3>(width, height, data);
        case texture::Format::Bgra8:
            return std::nullopt;
    }
    return std::nullopt;
}

std::optional<Pixels> decode(const texture::Dds& image) {
    const auto data = image.subresource(0, 0);
    if (!data) return std::nullopt;
    if (image.format != texture::Format::Bgra8) return decode(image.format, image.width, image.height, *data);
    // Unlike the block formats, this one needs exactly the right size.
    if (data->size() != std::size_t{image.width} * image.height * sizeof(Pixel)) return std::nullopt;
    Pixels pixels(data->begin(), data->end());
    for (std::size_t at = 0; at < pixels.size(); at += sizeof(Pixel)) std::swap(pixels[at], pixels[at + 2]);
    return pixels;
}

// BC5 has no case in the switch of decode, so callers come here for it. Its blue is 0 and its
// alpha full.
std::optional<Pixels> decode_bc5(std::uint32_t width, std::uint32_t height, std::span<const std::uint8_t> data) {
    return decode_blocks<Bc5>(width, height, data);
}

}  // namespace qv_assets::bcdecode
