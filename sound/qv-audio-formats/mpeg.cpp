/*
 * Cuts a Layer II stream into frames. `frames` parses the header at the front of what is left,
 * takes as many bytes as the header implies, and goes on behind them until a header fails or a
 * frame is incomplete.
 */
#include "qv-audio-formats/mpeg.hpp"

namespace qv_audio_formats {

Result<FrameHeader> FrameHeader::parse(std::span<const std::uint8_t> bytes) {
    constexpr std::uint32_t bitrates[2][15] = {
        {0, 32, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384},  // MPEG-1
        {0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160}};
    constexpr std::uint32_t sample_rates[] = {44100, 48000, 32000};  // halved and quartered by the later versions
    const auto fail = [](const char* message) { return std::unexpected(FormatError{message}); };

    if (bytes.size() < 4) return fail("short MPEG header");
    // The sync is 11 set bits: the first byte and the top three of the second.
    if (bytes[0] != 0xFF || bytes[1] < 0xE0) return fail("no MPEG sync");
    FrameHeader header;
    switch (bytes[1] >> 3 & 3) {
        case 0:
            header.version = MpegVersion::Mpeg25;
            break;
        case 1:
            return fail("reserved MPEG version");
        case 2:
            header.version = MpegVersion::Mpeg2;
            break;
        default:
            header.version = MpegVersion::Mpeg1;
    }
    if ((bytes[1] >> 1 & 3) != 2) return fail("not Layer II");
    header.crc = (bytes[1] & 1) == 0;

    header.bitrate_index = bytes[2] >> 4;
    header.rate_index = bytes[2] >> 2 & 3;
    // This keeps both table lookups in range. Bitrate index 0 would also allow a frame length of
    // 0, on which `frames` would never advance.
    if (header.bitrate_index == 0 || header.bitrate_index == 15 || header.rate_index == 3)
        return fail("free-format or reserved bitrate/sample rate");
    header.bitrate = bitrates[header.version != MpegVersion::Mpeg1][header.bitrate_index];
    // Relies on the order of MpegVersion: 44100 Hz becomes 22050 for Mpeg2 and 11025 for Mpeg25.
    header.sample_rate = sample_rates[header.rate_index] >> static_cast<int>(header.version);
    header.padding = bytes[2] >> 1 & 1;

    header.mode = static_cast<ChannelMode>(bytes[3] >> 6);
    // Gives 4, 8, 12 or 16.
    if (header.mode == ChannelMode::JointStereo) header.bound = 4 * ((bytes[3] >> 4 & 3) + 1);
    header.channels = header.mode == ChannelMode::Mono ? 1 : 2;
    return header;
}

std::vector<MpegFrame> mpeg::frames(std::span<const std::uint8_t> stream) {
    std::vector<MpegFrame> frames;
    while (const auto header = FrameHeader::parse(stream)) {
        if (header->frame_len() > stream.size()) break;
        // The frame refers to the stream's bytes without copying them, so they must outlive it.
        frames.push_back({*header, stream.first(header->frame_len())});
        stream = stream.subspan(header->frame_len());
    }
    return frames;
}

}  // namespace qv_audio_formats
