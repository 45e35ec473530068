#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace qv_native {

struct FrameRecord {
    double time = 0;          // s
    std::uint64_t ticks = 0;  // that the simulation has run by then
};

// How evenly and how fast the frames came, without the first ten of a long run.
std::string frame_statistics(std::span<const FrameRecord> frames);

}  // namespace qv_native
