#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace qv_base {

// A PNG file of 8-bit RGBA pixels, rows from top to bottom without padding. Nothing is compressed: the file is as large
// as its pixels. Only whole rows of `rgba` are written; `height` goes into the header as it is. `width` may not be 0.
std::vector<std::uint8_t> encode_png(std::uint32_t width, std::uint32_t height, std::span<const std::uint8_t> rgba);

// Appends one chunk of a PNG file: `type` is its four letters.
void append_png_chunk(std::vector<std::uint8_t>& file, std::string_view type, std::span<const std::uint8_t> data);

}  // namespace qv_base
