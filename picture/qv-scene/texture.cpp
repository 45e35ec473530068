/*
 * Turns a parsed DDS image into a GPU texture. upload() first refuses sizes that cannot work, then
 * either passes the file's blocks on as they are or has decode_all() unpack them, and creates the
 * texture from the result. The size check has to come first, as the later steps rely on its level
 * count and payload length. sRGB only changes the format's label; the texels stay the same.
 */
#include "qv-scene/texture.hpp"

#include <algorithm>
#include <bit>
#include <utility>

#include "qv-assets/bcdecode.hpp"

namespace qv_scene::texture {
namespace {

using qv_assets::texture::Dds;
using qv_assets::texture::Format;
using qv_assets::texture::Shape;
using qv_gpu::TextureFormat;

// Bgra8 is not compressed and so never unpacked, which is why both of its formats are the same.
struct Formats {
    TextureFormat stored;    // as the file has the texels
    TextureFormat unpacked;  // as decode_all makes them
};

Formats formats_of(Format format) {
    switch (format) {
        case Format::Bc1:
            return {TextureFormat::Bc1RgbaUnorm, TextureFormat::Rgba8Unorm};
        case Format::Bc2:
            return {TextureFormat::Bc2RgbaUnorm, TextureFormat::Rgba8Unorm};
        case Format::Bc3:
            return {TextureFormat::Bc3RgbaUnorm, TextureFormat::Rgba8Unorm};
        case Format::Bgra8:
            return {TextureFormat::Bgra8Unorm, TextureFormat::Bgra8Unorm};
    }
    // Getting here is undefined behaviour, so a format added to the enum needs a case above.
    std::unreachable();
}

qv_gpu::TextureShape shape_of(Shape shape) {
    switch (shape) {
        case Shape::Flat:
            return qv_gpu::TextureShape::Flat;
        case Shape::Cube:
            return qv_gpu::TextureShape::Cube;
        case Shape::Volume:
            return qv_gpu::TextureShape::Volume;
    }
    std::unreachable();
}

// The image and its levels as a GPU can take them. After this the number of levels can be trusted.
bool has_sound_size(const Dds& image) {
    if (image.width == 0 || image.height == 0 || image.depth == 0) return false;
    const bool is_compressed = image.format != Format::Bgra8;
    // Blocks cover 4 by 4 texels. Only the largest level is tested, since the smaller ones go
    // below 4 in any case.
    if (is_compressed && (image.width % 4 != 0 || image.height % 4 != 0 || image.shape == Shape::Volume)) return false;
    const std::uint32_t largest = std::max({image.width, image.height, image.depth});
    // A full chain halves the longest side down to 1: bit_width(256) is 9, for 256, 128 and so on
    // to 1. payload_len() is asked only once the level count has passed.
    return image.mip_count <= static_cast<std::uint32_t>(std::bit_width(largest)) &&
           image.payload.size() >= image.payload_len();
}

}  // namespace

std::optional<GpuTexture> upload(const qv_gpu::Device& device, const Dds& image, bool srgb) {
    if (!has_sound_size(image)) return std::nullopt;

    const bool must_unpack =
        image.format != Format::Bgra8 && !has(device.features(), qv_gpu::Features::TextureCompressionBc);
    std::optional<std::vector<std::uint8_t>> unpacked;
    // The assignment within the condition runs only when unpacking is needed; otherwise `unpacked`
    // stays empty and the payload is used.
    if (must_unpack && !(unpacked = decode_all(image))) return std::nullopt;

    const Formats formats = formats_of(image.format);
    const TextureFormat format = must_unpack ? formats.unpacked : formats.stored;
    // first() cuts off whatever follows the last level in the payload.
    auto texture = device.create_texture(
        {.label = "dds",
         .format = srgb ? with_srgb(format) : format,
         .width = image.width,
         .height = image.height,
         .depth = image.depth,
         .shape = shape_of(image.shape),
         .mip_levels = image.mip_count},
        std::as_bytes(unpacked ? std::span<const std::uint8_t>(*unpacked) : image.payload.first(image.payload_len())));
    if (!texture) return std::nullopt;
    return GpuTexture{std::move(*texture), image.shape};
}

std::optional<std::vector<std::uint8_t>> decode_all(const Dds& image) {
    std::vector<std::uint8_t> texels;
    for (std::uint32_t face = 0; face < image.face_count(); ++face) {
        std::uint32_t number = 0;
        for (const auto& level : image.mips()) {
            // `number` starts again with each face, so the texels come out as all levels of one
            // face, then those of the next.
            const auto blocks = image.subresource(face, number++);
            if (!blocks) return std::nullopt;
            const auto decoded = qv_assets::bcdecode::decode(image.format, level.width, level.height, *blocks);
            if (!decoded) return std::nullopt;
            texels.insert(texels.end(), decoded->begin(), decoded->end());
        }
    }
    return texels;
}

}  // namespace qv_scene::texture
