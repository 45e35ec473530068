#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "qv-assets/texture.hpp"

// Pictures as plain pixels, for GPUs that cannot sample compressed ones and for all that the processor draws: red,
// green, blue and alpha in 8 bits each, rows from top to bottom.
namespace qv_assets::bcdecode {

using Pixels = std::vector<std::uint8_t>;

// Nothing when the data is too short, or not compressed at all.
std::optional<Pixels> decode(texture::Format format, std::uint32_t width, std::uint32_t height,
                             std::span<const std::uint8_t> data);

// An image of any format, in its full size: the first face of a cube, the first slice of a compressed volume.
std::optional<Pixels> decode(const texture::Dds& image);

// Two channels, such as the x and y of a normal, in red and green.
std::optional<Pixels> decode_bc5(std::uint32_t width, std::uint32_t height, std::span<const std::uint8_t> data);

}  // namespace qv_assets::bcdecode
