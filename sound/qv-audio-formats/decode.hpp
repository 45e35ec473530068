#pragma once

#include <cstddef>
#include <vector>

#include "qv-audio-formats/bytes.hpp"

namespace qv_audio_formats {

struct Decoded {
    std::vector<float> samples;     // from -1 to 1, the channels of a frame side by side; loud sounds may reach beyond
    std::uint32_t sample_rate = 0;  // Hz
    std::uint8_t channels = 0;

    std::size_t frames() const { return channels == 0 ? 0 : samples.size() / channels; }
};

// FNV-1a over the samples as 16-bit numbers: whether two decoded sounds are the same.
std::uint64_t pcm_hash(std::span<const float> samples);

namespace decode {

// An MPEG audio Layer II stream. What follows a damaged frame header is not played.
//
// A decoder that starts from rest needs 11 ms to reach the sound. Played round and round that is a click, so a sample
// that `loops` is decoded as if its end had just been heard.
Result<Decoded> decode_mpeg(std::span<const std::uint8_t> stream, bool loops = false);

Decoded decode_pcm8(std::span<const std::uint8_t> bytes, std::uint8_t channels, std::uint32_t sample_rate);
Decoded decode_pcm16(std::span<const std::uint8_t> bytes, std::uint8_t channels, std::uint32_t sample_rate);

// Blocks of 36 bytes for each channel, which give 65 frames.
Result<Decoded> decode_ima_adpcm_xbox(std::span<const std::uint8_t> bytes, std::uint8_t channels,
                                      std::uint32_t sample_rate);

}  // namespace decode
}  // namespace qv_audio_formats
