/*
 * Turns the packets of a Bink video into pictures, block by block, and pictures into RGBA pixels.
 * Two frames take turns: one is the last finished picture and serves as reference, the other is
 * drawn over and then swapped in. For each plane of a packet a short-lived PlaneDecoder takes
 * block types and motion offsets from the bundles, builds 8 x 8 pixels from the reference, the
 * stream or both, and writes them to the other frame. Errors gather in the shared bit reader, and
 * a packet that fails returns before the swap.
 */
#include "qv-gfx-formats/bink_video.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "qv-base/text.hpp"
#include "qv-gfx-formats/bink_blocks.hpp"

namespace qv_gfx_formats::bink_video {

Frame Frame::blank(std::uint32_t width, std::uint32_t height) {
    // Rounds up to whole blocks: 20 x 10 pixels get 3 x 2 blocks of brightness and 2 x 1 of each
    // colour difference, whose blocks cover 16 pixels each way.
    const auto plane = [&](std::uint32_t block) {
        const std::uint32_t columns = (width + block - 1) / block, rows = (height + block - 1) / block;
        return Plane{columns, rows, std::vector<std::uint8_t>(std::size_t{64} * columns * rows)};
    };
    return {width, height, plane(8), plane(16), plane(16)};
}

// The usual conversion of studio-range video: brightness runs from 16 to 235.
std::vector<std::uint8_t> Frame::to_rgba() const {
    std::vector<std::uint8_t> rgba;
    rgba.reserve(std::size_t{4} * width * height);
    const auto add = [&](int value) { rgba.push_back(static_cast<std::uint8_t>(std::clamp(value >> 8, 0, 255))); };
    for (std::uint32_t row = 0; row < height; ++row)
        for (std::uint32_t column = 0; column < width; ++column) {
            const std::size_t half = row / 2 * u.stride() + column / 2;
            // Fixed point with 8 fractional bits. 4640 is 16 * 298 less 128, the half that rounds
            // the later shift: 16 gives 128 and so 0, 235 gives 65390 and so 255. What falls
            // outside is clamped in add.
            const int brightness = 298 * y.pixels[row * y.stride() + column] - 4640;
            const int blue = u.pixels[half] - 128, red = v.pixels[half] - 128;
            add(brightness + 409 * red);
            add(brightness - 100 * blue - 208 * red);
            add(brightness + 516 * blue);
            rgba.push_back(255);
        }
    return rgba;
}

Decoder::Decoder(const Bink& video)
    : bundles_(video.width, video.height, video.revision),
      revision_(video.revision),
      current_(Frame::blank(video.width, video.height)) {}

std::expected<Decoder, FormatError> Decoder::create(const Bink& video) {
    constexpr std::uint32_t has_alpha = 0x00100000;
    constexpr std::uint64_t most_pixels = 4096 * 4096;
    if (video.revision != 'h' && video.revision != 'i')
        return std::unexpected(
            FormatError{fmt::format("bink: revision {} is not decoded", qv_base::from_latin1({&video.revision, 1}))});
    if (video.flags & has_alpha) return std::unexpected(FormatError{"bink: alpha plane is not decoded"});
    // Multiplied in 64 bits, since the product of two 32-bit sides could wrap round and pass. This
    // comes before the constructor, which allocates by these sizes.
    if (std::uint64_t{video.width} * video.height > most_pixels)
        return std::unexpected(
            FormatError{fmt::format("bink: {} x {} pixels are too many", video.width, video.height)});
    return Decoder(video);
}

// ---- Planes

namespace {

class PlaneDecoder {
public:
    // The two planes must have the same size, as one stride serves both, and must not share
    // pixels: motion may read from places already drawn.
    PlaneDecoder(Bits& in, Bundles& bundles, const Plane& reference, Plane& plane)
        : in_(in), blocks_(in, bundles), bundles_(bundles), reference_(reference), plane_(plane) {}

    void decode(bool is_chroma) {
        bundles_.start_plane(in_, is_chroma);
        for (std::uint32_t row = 0; row < plane_.rows && in_.ok(); ++row) {
            bundles_.fill(in_);
            // A scaled block moves on by two columns, which steps past an odd last column; the
            // comparison with < ends the row there as well.
            for (std::uint32_t column = 0; column < plane_.columns && in_.ok();) column += decode_block(column, row);
            if (in_.overruns()) in_.fail("bink: packet overrun");
        }
        in_.align();
    }

private:
    // Gives how many blocks on the next one is.
    std::uint32_t decode_block(std::uint32_t column, std::uint32_t row) {
        const auto type = static_cast<BlockType>(bundles_.take(in_, Stream::block_types));
        if (type == BlockType::scaled) {
            const bool is_lower_half = row % 2 == 1;  // of what was drawn with the row above
            // The type is taken again in the lower row, but no pixels are read for it: the upper
            // row has drawn all four quarters.
            if (!is_lower_half) put_scaled(column, row, blocks_.scaled());
            return 2;
        }
        Block block{};
        switch (type) {
            case BlockType::skip:
                // The plane being drawn still holds an older picture than the reference, so even
                // an unchanged block has to be copied.
                block = copy(start_of(column, row));
                break;
            case BlockType::motion:
                block = moved(column, row);
                break;
            case BlockType::residue:
                block = moved(column, row);
                blocks_.add_residue(block);
                break;
            case BlockType::inter:
                block = moved(column, row);
                blocks_.add_difference(block);
                break;
            default:
                block = blocks_.plain(type);
        }
        put(column, row, block);
        return 1;
    }

    // A row of blocks is 8 pixel rows, a column 8 bytes. With 3 columns the stride is 24, and
    // column 1, row 2 starts at 8 * (2 * 24 + 1) = 392.
    std::size_t start_of(std::uint32_t column, std::uint32_t row) const { return 8 * (row * plane_.stride() + column); }

    Block copy(std::size_t start) const {
        Block block;
        for (std::size_t y = 0; y < 8; ++y)
            std::memcpy(&block[8 * y], &reference_.pixels[start + y * plane_.stride()], 8);
        return block;
    }

    Block moved(std::uint32_t column, std::uint32_t row) {
        const std::int64_t x = bundles_.take(in_, Stream::x_offsets);
        const std::int64_t y = bundles_.take(in_, Stream::y_offsets);
        const auto stride = static_cast<std::int64_t>(plane_.stride());
        const std::int64_t start = static_cast<std::int64_t>(start_of(column, row)) + x + y * stride;
        const auto last = static_cast<std::int64_t>(start_of(plane_.columns - 1, plane_.rows - 1));
        // Signed, so that a vector pointing before the plane shows as negative. From a start no
        // later than the last block's, eight rows of eight bytes end inside the buffer.
        if (start < 0 || start > last) {
            in_.fail("bink: motion vector outside the picture");
            return {};
        }
        return copy(static_cast<std::size_t>(start));
    }

    void put(std::uint32_t column, std::uint32_t row, const Block& block) {
        std::uint8_t* const to = &plane_.pixels[start_of(column, row)];
        for (std::size_t y = 0; y < 8; ++y) std::memcpy(to + y * plane_.stride(), &block[8 * y], 8);
    }

    // Twice as wide and high. At the right and lower edge, what fits.
    void put_scaled(std::uint32_t column, std::uint32_t row, const Block& block) {
        for (std::uint32_t part = 0; part < 4; ++part) {
            const std::uint32_t right = part % 2, lower = part / 2;
            if (column + right >= plane_.columns || row + lower >= plane_.rows) continue;
            Block quarter;
            // Each source pixel fills 2 x 2. For the right upper quarter, i = 10 is row 1, column
            // 2, and comes from block[5]: row 0, column 4 + 1.
            for (std::size_t i = 0; i < 64; ++i) quarter[i] = block[(4 * lower + i / 16) * 8 + 4 * right + i % 8 / 2];
            put(column + right, row + lower, quarter);
        }
    }

    Bits& in_;
    BlockReader blocks_;
    Bundles& bundles_;
    const Plane& reference_;
    Plane& plane_;
};

}  // namespace

std::expected<const Frame*, FormatError> Decoder::decode(std::span<const std::uint8_t> packet) {
    const std::uint64_t header = revision_ == 'i' ? 32 : 0;
    Bits in(packet, header);
    if (!spare_) spare_ = Frame::blank(current_.width, current_.height);
    // A short packet leaves out the last planes; they keep the older picture's content.
    for (Plane Frame::*const plane : {&Frame::y, &Frame::v, &Frame::u}) {
        PlaneDecoder(in, bundles_, current_.*plane, *spare_.*plane).decode(plane != &Frame::y);
        if (in.overruns()) in.fail("bink: packet overrun");
        if (!in.ok()) return std::unexpected(*in.error());
        if (in.is_used_up()) break;
    }
    // Exchanges the pixel buffers without copying them. The returned address stays the same from
    // call to call while the picture behind it changes.
    std::swap(current_, *spare_);
    return &current_;
}

}  // namespace qv_gfx_formats::bink_video
