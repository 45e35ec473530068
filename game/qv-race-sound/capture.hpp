#pragma once

#include <cstdint>
#include <mutex>
#include <span>
#include <vector>

namespace qv_race_sound {

// The first 90 seconds that the sound card plays, as developers want to see them. All memory is taken at the start: the
// sound card's thread adds to it.
struct Capture {
    explicit Capture(std::uint32_t sample_rate);

    // Left and right side by side, and how long it took to make them.
    void add(std::span<const float> stereo, std::uint32_t microseconds);

    std::mutex mutex;                      // of all that follows
    std::vector<float> samples;            // up to what was reserved
    std::vector<std::uint32_t> mix_times;  // of each block, in microseconds; likewise
    bool full = false;                     // something did not fit
};

}  // namespace qv_race_sound
