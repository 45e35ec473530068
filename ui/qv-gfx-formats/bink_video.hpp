#pragma once

#include <array>
#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <vector>

#include "qv-gfx-formats/bink.hpp"
#include "qv-gfx-formats/bink_bundles.hpp"

namespace qv_gfx_formats::bink_video {

// One channel of a picture, in blocks of 8 x 8 pixels.
struct Plane {
    std::uint32_t columns = 0, rows = 0;  // of blocks
    std::vector<std::uint8_t> pixels;     // row by row

    std::size_t stride() const { return std::size_t{8} * columns; }
};

// Brightness for every pixel, the two colour differences for every second one in both directions.
struct Frame {
    std::uint32_t width = 0, height = 0;  // pixels
    Plane y, u, v;

    static Frame blank(std::uint32_t width, std::uint32_t height);
    std::vector<std::uint8_t> to_rgba() const;  // opaque, rows from top to bottom
};

// Decodes the pictures of one file. Every one builds on those before it, so their packets have to come in order.
class Decoder {
public:
    static std::expected<Decoder, FormatError> create(const Bink& video);

    // The frame is the decoder's own, until the next one is decoded. After an error the next packet is decoded as if
    // the failed one had not come.
    std::expected<const Frame*, FormatError> decode(std::span<const std::uint8_t> packet);

private:
    explicit Decoder(const Bink& video);

    Bundles bundles_;
    char revision_;
    Frame current_;
    std::optional<Frame> spare_;  // the one before; the next picture is written over it
};

}  // namespace qv_gfx_formats::bink_video
