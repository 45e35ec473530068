#pragma once

#include <array>
#include <vector>

#include "qv-audio-formats/mpeg.hpp"

namespace qv_audio_formats {

// Decodes MPEG audio Layer II. A stream's frames go through one decoder in their order: each ends in the next.
//
// The sound comes as 32 subbands. For every 32 samples that are played, each subband gives one value; together they are
// spread over 64 places of a long line of such results, and a window over the line gives the samples.
class Mp2 {
public:
    // Appends 1152 samples for each of the frame's channels, side by side.
    Result<void> frame(const FrameHeader& header, std::span<const std::uint8_t> bytes, std::vector<float>& out);

private:
    using Subbands = std::array<float, 32>;

    // The last 16 results, the newest at `start`. They are kept twice, so that the window never has to wrap.
    struct Line {
        static constexpr unsigned size = 1024;
        alignas(32) std::array<float, 2 * size> values{};
        unsigned start = 0;
    };

    static void synthesize(Line& line, const Subbands& subbands, unsigned used, float* out, unsigned stride);

    std::array<Line, 2> lines_;  // of each channel
};

}  // namespace qv_audio_formats
