#pragma once

#include <array>

#include "qv-audio-formats/mpeg.hpp"

// The tables of ISO/IEC 11172-3 and 13818-3 for Layer II.
namespace qv_audio_formats {

// How finely the samples of each subband may be coded.
struct AllocationTable {
    struct Range {
        unsigned end = 0;  // behind its last subband
        std::span<const std::uint16_t> levels;
    };

    unsigned subbands;  // those above it are silent
    std::array<Range, 4> ranges;

    // By the value in the stream. The size of the list, a power of two, tells how many bits the value has.
    std::span<const std::uint16_t> levels(unsigned subband) const;
};

namespace mp2_tables {

const AllocationTable& allocation(const FrameHeader& header);
std::array<float, 512> window();  // of the synthesis

}  // namespace mp2_tables
}  // namespace qv_audio_formats
