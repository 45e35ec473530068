// Texels on their way into textures, out of them, and from one to the other.

#include <algorithm>
#include <cstring>
#include <string>

#include "qv-gpu/device.hpp"
#include "qv-gpu/webgpu_calls.hpp"

namespace qv_gpu {
namespace {

// A region with its sizes filled in, as the library wants it: compressed formats are copied in whole blocks, also where
// a small mip level is narrower than one.
struct Area {
    abi::TexelCopyTextureInfo place;
    abi::Extent size;
    std::uint32_t row_bytes = 0;
    std::uint32_t rows = 0;  // of blocks, in each layer

    // Widened before the first multiplication, since the bytes of a large texture array do not fit
    // in 32 bits.
    std::uint64_t bytes() const { return std::uint64_t{row_bytes} * rows * size.depth_or_layers; }
};

std::uint32_t mip_size(std::uint32_t size, std::uint32_t mip) {
    // Each mip halves the size, rounding down but never below 1: 5, 2, 1, 1. Shifting a 32-bit
    // value by 32 or more is undefined, hence the test.
    return std::max(1u, mip < 32 ? size >> mip : 0u);
}

// Turns a region into exact sizes, where 0 means "from the start to the end of this mip". A size
// that was given is taken as it is, even past the edge, which leaves the refusal to the library.
Area area_of(const Texture& texture, const TextureRegion& region) {
    const auto extent = [](std::uint32_t wanted, std::uint32_t start, std::uint32_t end) {
        // The minimum keeps a start beyond the end from wrapping round to a huge size; the result
        // is 0 instead.
        return wanted != 0 ? wanted : end - std::min(start, end);
    };
    const bool is_volume = texture.shape() == TextureShape::Volume;
    // A volume loses slices from mip to mip, while an array or cube has all its layers in every
    // one.
    const std::uint32_t layers = is_volume ? mip_size(texture.depth(), region.mip) : texture.depth();
    const TexelBlock block = texel_block(texture.format());
    // Rounds up without adding first, so that sizes near the 32-bit limit cannot overflow: 6
    // texels of a 4-wide block make 1 + 1 blocks.
    const auto blocks = [&](std::uint32_t texels) { return texels / block.side + (texels % block.side != 0); };
    const std::uint32_t columns = blocks(extent(region.width, region.x, mip_size(texture.width(), region.mip)));
    const std::uint32_t rows = blocks(extent(region.height, region.y, mip_size(texture.height(), region.mip)));
    return {.place = {.texture = texture.get(),
                      .mip_level = region.mip,
                      .origin = {.x = region.x, .y = region.y, .z = region.layer}},
            .size = {.width = columns * block.side,
                     .height = rows * block.side,
                     .depth_or_layers = extent(region.layers, region.layer, layers)},
            .row_bytes = columns * block.bytes,
            .rows = rows};
}

std::uint32_t padded(std::uint32_t row_bytes) {
    // WebGPU demands that rows in a buffer start at multiples of 256 bytes when textures are
    // copied to it. A row of 12 bytes becomes 256, one of 257 becomes 512, and 0 stays 0.
    constexpr std::uint32_t row_alignment = 256;
    return (row_bytes + row_alignment - 1) / row_alignment * row_alignment;
}

}  // namespace

// ---- In

void Device::write_texture(const Texture& texture, std::span<const std::byte> tight_rows,
                           const TextureRegion& region) const {
    const Area area = area_of(texture, region);
    // Writes through the queue are exempt from the 256-byte row rule, so the caller's rows can
    // follow each other without gaps.
    const abi::TexelCopyBufferLayout layout{.bytes_per_row = area.row_bytes, .rows_per_image = area.rows};
    abi::wgpuQueueWriteTexture(queue_.get(), &area.place, tight_rows.data(), tight_rows.size(), &layout, &area.size);
}

std::expected<Texture, Error> Device::create_texture(const TextureDescription& description,
                                                     std::span<const std::byte> texels) const {
    const auto failure = [&](std::string_view reason) {
        return std::unexpected(Error{"texture \"" + std::string(description.label) + "\": " + std::string(reason)});
    };

    // Opened before the texture is made, so that a refusal by the library comes back as this
    // call's result with the label in front.
    ErrorScope scope = open_error_scope();
    Texture texture = create_texture(description);
    if (const auto error = scope.close()) return failure(error->text);

    std::vector<TextureRegion> levels;
    const std::uint32_t layers = texture.shape() == TextureShape::Volume ? 1 : texture.depth();
    // The nesting of these loops is the byte order that callers must follow: all mips of layer 0,
    // then all of layer 1. A volume goes through once, with all its slices in each mip.
    for (std::uint32_t layer = 0; layer < layers; ++layer) {
        for (std::uint32_t mip = 0; mip < texture.mip_levels(); ++mip) {
            const std::uint32_t count = texture.shape() == TextureShape::Volume ? 0 : 1;  // all slices, or one layer
            levels.push_back({.mip = mip, .layer = layer, .layers = count});
        }
    }

    std::uint64_t needed = 0;
    for (const TextureRegion& level : levels) needed += area_of(texture, level).bytes();
    // Demands the exact size, so surplus bytes are refused too. The loop below depends on it:
    // taking more bytes than the span has left would be undefined.
    if (needed != texels.size()) {
        return failure("needs " + std::to_string(needed) + " bytes of texels, got " + std::to_string(texels.size()));
    }

    ErrorScope write_scope = open_error_scope();
    for (const TextureRegion& level : levels) {
        const std::uint64_t bytes = area_of(texture, level).bytes();
        write_texture(texture, texels.first(bytes), level);
        // What remains starts at the next level's first byte.
        texels = texels.subspan(bytes);
    }
    if (const auto error = write_scope.close()) return failure(error->text);
    return texture;
}

// ---- Out

std::uint32_t padded_row_bytes(TextureFormat format, std::uint32_t width) {
    // The width is rounded up to whole blocks before padding. For Bc1RgbaUnorm, 6 texels are 2
    // blocks or 16 bytes, padded to 256.
    const TexelBlock block = texel_block(format);
    return padded((width + block.side - 1) / block.side * block.bytes);
}

// Records the copy, which takes place once the encoder is submitted. Rows arrive padded to 256
// bytes, so the buffer needs room for the padded size of the rows after the offset, not the tight
// one.
void CommandEncoder::copy_to_buffer(const Texture& from, const TextureRegion& region, const Buffer& to,
                                    std::uint64_t offset) {
    const Area area = area_of(from, region);
    const abi::TexelCopyBufferInfo target{
        .layout = {.offset = offset, .bytes_per_row = padded(area.row_bytes), .rows_per_image = area.rows},
        .buffer = to.get()};
    abi::wgpuCommandEncoderCopyTextureToBuffer(get(), &area.place, &target, &area.size);
}

std::expected<std::vector<std::byte>, Error> Device::read_texture(const Texture& texture,
                                                                  const TextureRegion& region) const {
    const Area area = area_of(texture, region);
    // Zero comes from formats whose block has no known size, such as Depth24Plus, and from regions
    // that start at or beyond an edge.
    if (area.bytes() == 0) {
        return std::unexpected(Error{"a texture of format " + std::string(name(texture.format())) +
                                     " cannot be read back, or the region is empty"});
    }

    const std::uint32_t row_step = padded(area.row_bytes);
    const std::uint64_t rows = std::uint64_t{area.rows} * area.size.depth_or_layers;
    // One scope spans the buffer, the recording and the submission, so a fault in any of them is
    // returned before the buffer is read.
    ErrorScope scope = open_error_scope();
    const Buffer buffer = create_buffer({.label = "texture read-back",
                                         .usage = BufferUsage::ReadBack | BufferUsage::CopyTarget,
                                         .size = row_step * rows});
    CommandEncoder encoder = create_encoder("texture read-back");
    encoder.copy_to_buffer(texture, region, buffer);
    submit(std::move(encoder));
    if (const auto error = scope.close()) return std::unexpected(*error);

    auto bytes = read_buffer(buffer);
    if (!bytes) return bytes;
    // Closes the gaps between rows in place. Going from front to back works because a row never
    // moves to a higher address, so rows still to be moved stay intact. Source and target can
    // overlap, which rules out memcpy: with 200 bytes in steps of 256, row 1 moves from 256 to
    // 200.
    for (std::uint64_t row = 0; row < rows; ++row) {
        std::memmove(bytes->data() + row * area.row_bytes, bytes->data() + row * row_step, area.row_bytes);
    }
    bytes->resize(area.bytes());
    return bytes;
}

std::expected<std::vector<std::uint8_t>, Error> Device::read_rgba8(const Texture& texture) const {
    // Both twins pass the test, and the bytes are returned as stored, so texels of an sRGB format
    // stay encoded.
    const TextureFormat order = without_srgb(texture.format());
    if (order != TextureFormat::Rgba8Unorm && order != TextureFormat::Bgra8Unorm) {
        return std::unexpected(Error{"a texture of format " + std::string(name(texture.format())) +
                                     " does not have four channels of 8 bits"});
    }
    // The largest mip of the first layer or slice; the rest of the texture is left out.
    const auto bytes = read_texture(texture, {.layers = 1});
    if (!bytes) return std::unexpected(bytes.error());
    std::vector<std::uint8_t> texels(bytes->size());
    std::memcpy(texels.data(), bytes->data(), bytes->size());
    if (order == TextureFormat::Bgra8Unorm) {
        // Swaps blue and red, so that callers get red first whichever of the two orders the
        // texture has.
        for (std::size_t texel = 0; texel < texels.size(); texel += 4) std::swap(texels[texel], texels[texel + 2]);
    }
    return texels;
}

// ---- Across

void CommandEncoder::copy_texture(const Texture& from, const Texture& to) {
    // Sizes left at 0 take in the whole of each mip with all its layers. The target therefore
    // needs at least as many mips as the source.
    for (std::uint32_t mip = 0; mip < from.mip_levels(); ++mip) copy_texture(from, {.mip = mip}, to, {.mip = mip});
}

void CommandEncoder::copy_texture(const Texture& from, const TextureRegion& region, const Texture& to,
                                  const TextureRegion& place) {
    const Area source = area_of(from, region);
    const Area target = area_of(to, place);
    // The amount copied is the source's alone. From the place in the target the position and mip
    // are used, while any sizes given there have no effect.
    abi::wgpuCommandEncoderCopyTextureToTexture(get(), &source.place, &target.place, &source.size);
}

}  // namespace qv_gpu
