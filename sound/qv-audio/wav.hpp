#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace qv_audio::wav {

// A WAV file of 32-bit floats: left and right side by side.
std::vector<std::uint8_t> encode(std::span<const float> stereo, std::uint32_t sample_rate);

}  // namespace qv_audio::wav
