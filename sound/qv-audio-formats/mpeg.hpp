#pragma once

#include <cstddef>
#include <vector>

#include "qv-audio-formats/bytes.hpp"

// The frames of an MPEG audio Layer II stream. Each begins with a header that says how the rest of it is to be read.
namespace qv_audio_formats {

enum class ChannelMode : std::uint8_t { Stereo, JointStereo, DualChannel, Mono };
enum class MpegVersion : std::uint8_t { Mpeg1, Mpeg2, Mpeg25 };

struct FrameHeader {
    ChannelMode mode = ChannelMode::Mono;
    std::uint32_t bound = 0;          // of JointStereo: the first subband that both channels share
    std::uint32_t bitrate_index = 0;  // 1 to 14
    std::uint32_t rate_index = 0;     // 0 to 2
    std::uint32_t bitrate = 0;        // kbit/s
    std::uint32_t sample_rate = 0;    // Hz
    bool crc = false;                 // a check word of 16 bits follows the header
    std::uint32_t padding = 0;        // bytes
    MpegVersion version = MpegVersion::Mpeg1;
    std::uint8_t channels = 1;

    // From the first 4 bytes of a frame.
    static Result<FrameHeader> parse(std::span<const std::uint8_t> bytes);

    std::uint32_t frame_len() const { return bitrate * 144000 / sample_rate + padding; }  // bytes, with the header
};

struct MpegFrame {
    FrameHeader header;
    std::span<const std::uint8_t> bytes;  // of the stream, with the header
};

namespace mpeg {

// A stream's frames, up to the first place where none begins or one is cut short.
std::vector<MpegFrame> frames(std::span<const std::uint8_t> stream);

}  // namespace mpeg
}  // namespace qv_audio_formats
