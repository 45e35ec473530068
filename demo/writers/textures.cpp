/*
 * Turns pictures into DDS images and packs such images into texture containers. A picture is
 * halved level by level, append_level writes each level as plain pixels or as blocks of 4 by 4,
 * and dds puts the header in front. The container functions work out their offsets before the
 * images are written, from 40 bytes of head and 64 for an entry, so a change to container_head or
 * append_entry must change those sums too. The order of the calls on the ByteBuilder is the layout
 * of the output.
 */
#include "writers/textures.hpp"

#include <algorithm>

namespace demo {
namespace {

// In 16 bits: red in the top five, green in six, blue in five. A grey stays grey, since eyes see a tint sooner than a
// small difference in brightness: green then has the step that goes with the other two.
std::uint16_t packed(const Colour& colour) {
    const auto [red, green, blue, alpha] = colour;
    // Adding half of the divisor before the division rounds to the nearest step.
    const auto nearest = [](int value, int from, int to) { return (2 * value * to + from) / (2 * from); };
    constexpr int nearly_grey = 10;
    const bool is_grey = std::max({red, green, blue}) - std::min({red, green, blue}) < nearly_grey;
    const int red_step = nearest(is_grey ? green : red, 255, 31), blue_step = nearest(is_grey ? green : blue, 255, 31);
    // A grey of 128 becomes step 16 of 31, and green follows that step to 33 of 63; taken from 128
    // directly it would be 32.
    const int green_step = is_grey ? nearest(red_step, 31, 63) : nearest(green, 255, 63);
    return static_cast<std::uint16_t>(red_step << 11 | green_step << 5 | blue_step);
}

using BlockPixels = std::array<Colour, 16>;

// A weight for comparisons, from 0 to 1020, in which green counts twice.
int brightness(const Colour& colour) {
    return colour[0] + 2 * colour[1] + colour[2];
}

// The darkest and the brightest pixel are the ends; every pixel takes the nearest of four steps between them.
void append_colours(ByteBuilder& out, const BlockPixels& pixels) {
    const auto [darkest, brightest] = std::ranges::minmax(pixels, {}, brightness);
    const std::uint16_t high = packed(brightest);
    const std::uint16_t low = packed(darkest);
    // The larger number has to stand first: the other order would mean that the block has holes.
    const bool is_swapped = high < low;
    out.u16(std::max(high, low)).u16(std::min(high, low));
    std::uint32_t indices = 0;
    // Different colours can be equally bright, such as a red of 200 and a green of 100. The range
    // is then 0 and must not become the divisor.
    const int range = std::max(1, brightness(brightest) - brightness(darkest));
    // With equal ends the indices stay 0, so that each pixel takes the first end.
    for (std::size_t i = 0; i < 16 && high != low; ++i) {
        const int steps_down = (3 * (brightness(brightest) - brightness(pixels[i])) + range / 2) / range;
        constexpr std::uint32_t index_of_step[] = {0, 2, 3, 1};  // first end, two steps between, last end
        // Steps count down from the brightest pixel, so they are mirrored when the darkest stands
        // first. Pure green is brighter than pure red, yet packs to 0x07E0 against 0xF800, and the
        // two are swapped.
        indices |= index_of_step[is_swapped ? 3 - steps_down : steps_down] << (2 * i);
    }
    out.u32(indices);
}

// Eight steps from the highest to the lowest alpha.
void append_alphas(ByteBuilder& out, const BlockPixels& pixels) {
    int high = 0;
    int low = 255;
    for (const Colour& pixel : pixels) {
        high = std::max<int>(high, pixel[3]);
        low = std::min<int>(low, pixel[3]);
    }
    std::uint64_t indices = 0;
    for (std::size_t i = 0; i < 16 && high != low; ++i) {
        const int steps_down = (7 * (high - pixels[i][3]) + (high - low) / 2) / (high - low);
        // Index 0 is the highest alpha, 1 the lowest, and 2 to 7 lie between them. From 255 to 0,
        // an alpha of 128 is 3 steps down and gets index 4.
        const int index = steps_down == 0 ? 0 : steps_down == 7 ? 1 : steps_down + 1;
        indices |= static_cast<std::uint64_t>(index) << (3 * i);
    }
    out.u8(static_cast<std::uint8_t>(high)).u8(static_cast<std::uint8_t>(low));
    // Sixteen indices of 3 bits fill 48 bits: the low 16 go first, then the other 32.
    out.u16(static_cast<std::uint16_t>(indices)).u32(static_cast<std::uint32_t>(indices >> 16));
}

void append_level(ByteBuilder& out, const Picture& picture, Pixels format) {
    if (format == Pixels::plain) {
        for (const auto& [red, green, blue, alpha] : picture.pixels) out.u8(blue).u8(green).u8(red).u8(alpha);
        return;
    }
    for (std::uint32_t top = 0; top < picture.height; top += 4) {
        for (std::uint32_t left = 0; left < picture.width; left += 4) {
            BlockPixels block;
            for (std::uint32_t i = 0; i < 16; ++i) {
                // Blocks that reach past the edge repeat the last column and row. In a width of 6
                // the second block reads columns 4, 5, 5, 5.
                const std::uint32_t x = std::min(left + i % 4, picture.width - 1);
                const std::uint32_t y = std::min(top + i / 4, picture.height - 1);
                block[i] = picture.pixels[y * picture.width + x];
            }
            // A bc3 block is 8 bytes of alpha followed by the same 8 bytes of colour that make up
            // a bc1 block.
            if (format == Pixels::bc3) append_alphas(out, block);
            append_colours(out, block);
        }
    }
}

const char* code_of(Pixels format) {
    switch (format) {
        case Pixels::bc1:
            return "DXT1";
        case Pixels::bc3:
            return "DXT5";
        case Pixels::plain:
            return "";
    }
    return "";
}

// Takes 64 bytes: three numbers of 4 and a fill of 52.
void append_entry(ByteBuilder& out, std::uint32_t identifier) {
    out.u32(0).u32(identifier).u32(0xFFFF).fill(52);
}

// The images, each behind its length, and their names.
void append_images(ByteBuilder& out, const std::vector<textures::Texture>& all) {
    for (const auto& texture : all) out.u32(static_cast<std::uint32_t>(texture.dds.size())).append(texture.dds);
    out.text("MN2C");
    for (const auto& texture : all)
        out.u32(texture.identifier).u32(static_cast<std::uint32_t>(texture.name.size())).text(texture.name);
}

// The position of the first image is stored less 16, which counts it from the end of that very
// field. For one texture in container it is 132, stored as 116.
ByteBuilder container_head(std::size_t entry_count, std::size_t half_count, std::size_t first_image) {
    ByteBuilder out = {to_bytes("SXET")};
    out.u32(12).u32(0).u32(static_cast<std::uint32_t>(first_image - 16));
    out.u32(static_cast<std::uint32_t>(entry_count)).u32(0).u32(static_cast<std::uint32_t>(half_count)).fill(12);
    return out;
}

}  // namespace

// Rows are the outer loop, so pixel (x, y) lands at y * width + x, where half and append_level
// look for it.
Picture Picture::paint(std::uint32_t width, std::uint32_t height,
                       const std::function<Colour(std::uint32_t x, std::uint32_t y)>& colour) {
    Picture picture = {width, height, {}};
    for (std::uint32_t y = 0; y < height; ++y) {
        for (std::uint32_t x = 0; x < width; ++x) picture.pixels.push_back(colour(x, y));
    }
    return picture;
}

Picture Picture::half() const {
    return paint(std::max(1u, width / 2), std::max(1u, height / 2), [&](std::uint32_t x, std::uint32_t y) {
        Colour mean;
        for (std::size_t channel = 0; channel < 4; ++channel) {
            int sum = 0;
            for (std::uint32_t i = 0; i < 4; ++i) {
                // The limit matters only for a side of 1, whose single column or row is then
                // counted twice. An odd side above 1 loses its last one: 5 becomes 2, made from
                // columns 0 to 3.
                const std::uint32_t from_x = std::min(2 * x + i % 2, width - 1);
                const std::uint32_t from_y = std::min(2 * y + i / 2, height - 1);
                sum += pixels[from_y * width + from_x][channel];
            }
            mean[channel] = static_cast<std::uint8_t>(sum / 4);
        }
        return mean;
    });
}

namespace textures {

// The fills keep the header at 124 bytes after the four letters, and both branches keep the pixel
// format at 32. A code that isn't empty therefore has to be four characters long.
Bytes dds(const DdsHeader& header, const Bytes& payload) {
    ByteBuilder out = {to_bytes("DDS ")};
    out.u32(124).u32(0x21007).u32(header.height).u32(header.width).u32(0);
    out.u32(header.depth).u32(header.mips).fill(44);
    out.u32(32);  // the pixel format, 32 bytes long
    if (header.code.empty()) {
        // The masks for red, green, blue and alpha match the byte order that append_level writes
        // for plain pixels.
        out.u32(0x41).u32(0).u32(32).u32(0x00FF0000).u32(0x0000FF00).u32(0x000000FF).u32(0xFF000000);
    } else {
        out.u32(4).text(header.code).fill(20);
    }
    out.u32(0x401008).u32((header.cube ? 0xFE00 : 0) | (header.depth > 0 ? 0x200000 : 0)).fill(12);
    return out.append(payload).bytes;
}

Bytes dds(const Picture& picture, Pixels pixels) {
    // A picture of 8 by 2 gives 8x2, 4x1, 2x1 and 1x1, since half never goes below 1.
    std::vector<Picture> levels = {picture};
    while (levels.back().width > 1 || levels.back().height > 1) levels.push_back(levels.back().half());
    return dds(levels, pixels);
}

// Needs at least one level. Only the size of the first is written, so a reader has to derive the
// others by halving.
Bytes dds(const std::vector<Picture>& levels, Pixels pixels) {
    ByteBuilder payload;
    for (const Picture& level : levels) append_level(payload, level, pixels);
    return dds({.width = levels.front().width,
                .height = levels.front().height,
                .mips = static_cast<std::uint32_t>(levels.size()),
                .code = code_of(pixels)},
               payload.bytes);
}

Bytes container(const std::vector<Texture>& all) {
    const std::size_t directory = 40 + 64 * all.size();
    const std::size_t first_image = directory + 16 + 12 * all.size();
    ByteBuilder out = container_head(all.size(), 0, first_image);
    for (const Texture& texture : all) append_entry(out, texture.identifier);
    out.u32(0).u32(0).u32(static_cast<std::uint32_t>(all.size())).u32(static_cast<std::uint32_t>(directory));
    std::size_t image = 0;
    for (const Texture& texture : all) {
        out.u32(0).u32(0).u32(static_cast<std::uint32_t>(image));
        // Offsets count from the first image and include the 4 bytes of each length: images of 100
        // and 50 bytes start at 0 and 104.
        image += 4 + texture.dds.size();
    }
    append_images(out, all);
    return out.bytes;
}

// Each texture gets two entries with the same identifier, hence 128 bytes for each, and no table
// of offsets follows. The companion holds only lengths and images, so its order must stay that of
// the entries.
Streamed streamed_container(const std::vector<StreamedTexture>& all) {
    ByteBuilder out = container_head(2 * all.size(), all.size(), 40 + 128 * all.size());
    ByteBuilder companion;
    std::vector<Texture> small;
    for (const StreamedTexture& texture : all) {
        append_entry(out, texture.small.identifier);
        append_entry(out, texture.small.identifier);
        small.push_back(texture.small);
        companion.u32(static_cast<std::uint32_t>(texture.full_size.size())).append(texture.full_size);
    }
    append_images(out, small);
    return {out.bytes, companion.bytes};
}

}  // namespace textures
}  // namespace demo
