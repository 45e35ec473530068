#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "qv-assets/texture.hpp"

// Block-compressed pictures as plain pixels, for GPUs that cannot sample them: red, green, blue and alpha in 8 bits
// each, rows from top to bottom.
namespace qv_assets::bcdecode {

using Pixels = std::vector<std::uint8_t>;

// Nothing when the data is too short, or not compressed at all.
std::optional<Pixels> decode(texture::Format format, std::uint32_t width, std::uint32_t height,
                             std::span<const std::uint8_t> data);

// Two channels, such as the x and y of a normal, in red and green.
std::optional<Pixels> decode_bc5(std::uint32_t width, std::uint32_t height, std::span<const std::uint8_t> data);

}  // namespace qv_assets::bcdecode
