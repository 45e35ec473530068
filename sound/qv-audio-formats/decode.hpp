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

// Frames by which a sound comes out of MPEG audio later than it went in.
inline constexpr std::size_t mpeg_delay = 481;

// An MPEG audio Layer II stream. What follows a damaged frame header is not played.
//
// The last `mpeg_delay` frames of the sound are not out yet when the stream ends. `to_its_end` decodes them as well, as
// if the stream went on with its beginning: whoever then leaves out the first ones has a loop without a seam.
Result<Decoded> decode_mpeg(std::span<const std::uint8_t> stream, bool to_its_end = false);

Decoded decode_pcm8(std::span<const std::uint8_t> bytes, std::uint8_t channels, std::uint32_t sample_rate);
Decoded decode_pcm16(std::span<const std::uint8_t> bytes, std::uint8_t channels, std::uint32_t sample_rate);

// Blocks of 36 bytes for each channel, which give 65 frames.
Result<Decoded> decode_ima_adpcm_xbox(std::span<const std::uint8_t> bytes, std::uint8_t channels,
                                      std::uint32_t sample_rate);

}  // namespace decode
}  // namespace qv_audio_formats
