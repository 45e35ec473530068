#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "qv-assets/bytes.hpp"

namespace qv_assets::deform {

using Point = std::array<std::uint32_t, 4>;  // the words as they are in the file

// The points at which a model's body gives way in a crash.
bytes::Result<std::vector<Point>> points(std::span<const std::uint8_t> file);

}  // namespace qv_assets::deform
