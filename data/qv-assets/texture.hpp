#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "qv-assets/bytes.hpp"

// The game's pictures: DDS images, mostly packed into texture containers. Pixels are never copied: what is parsed here
// refers to the caller's bytes, which must outlive it.
namespace qv_assets::texture {

enum class Format : std::uint8_t { Bc1 = 0, Bc2 = 1, Bc3 = 2, Bgra8 = 3 };
enum class Shape : std::uint8_t { Flat = 0, Cube = 1, Volume = 2 };

// One level of one face: its size, and where its bytes lie in the face's chain of levels.
struct MipLevel {
    std::uint64_t pitch = 0;  // bytes in a row of blocks, or of pixels in an uncompressed image
    std::uint64_t rows = 0;   // rows of blocks, or of pixels
    std::uint64_t offset = 0;
    std::uint64_t size = 0;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::uint32_t depth = 0;
    std::uint32_t padded_width = 0;  // in whole blocks
    std::uint32_t padded_height = 0;
};

struct Dds {
    std::span<const std::uint8_t> payload;  // every face, each with all its levels, largest first
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::uint32_t depth = 1;
    std::uint32_t mip_count = 1;  // as the file says; it may list 1×1 levels beyond the smallest
    Format format = Format::Bc1;
    Shape shape = Shape::Flat;
    bool premultiplied = false;

    static bytes::Result<Dds> parse(std::span<const std::uint8_t> file);

    std::uint32_t face_count() const { return shape == Shape::Cube ? 6 : 1; }
    std::vector<MipLevel> mips() const;

    // Nothing when the image has no such face or level.
    std::optional<std::span<const std::uint8_t>> subresource(std::uint32_t face, std::uint32_t level) const;

    // Bytes that all faces and levels take; the highest number when 64 bits cannot hold it.
    std::uint64_t payload_len() const;
};

// What a container says of a texture besides its image. The meaning of `words` is not known.
struct SxetEntry {
    std::uint32_t identifier = 0;  // hash of the texture's name, by which materials ask for it
    std::array<std::uint32_t, 6> words = {};
};

// A texture container. One with streamed halves lists every texture twice: entry 2k has a small image here, entry
// 2k + 1 stands for the full-size image in the container's companion.
struct Sxet {
    std::vector<SxetEntry> entries;
    std::vector<bytes::Range> images;                          // DDS files
    std::vector<std::pair<std::uint32_t, std::string>> names;  // hash and text for each image, or none at all
    std::vector<std::optional<std::size_t>> entry_image;       // the image of each entry
    bool halves = false;

    static bytes::Result<Sxet> parse(std::span<const std::uint8_t> file);

    bytes::Result<Dds> dds(std::span<const std::uint8_t> file, std::size_t image) const;

    // Whether the first half of the entries names the same textures, in the same order, as the second.
    bool has_streamtex_halves() const;
    // Whether the entry stands for the full-size image of the entry before it.
    bool is_streamed_half(std::size_t entry) const;
};

// The full-size images in the ".streamtex." companion of a container, in the order of its textures.
bytes::Result<std::vector<bytes::Range>> streamtex_images(std::span<const std::uint8_t> file);

// A single image behind its own size.
bytes::Result<Dds> streamed_bin(std::span<const std::uint8_t> file);

}  // namespace qv_assets::texture
