/*
 * Keeps blocks of sound and their mixing times in memory reserved beforehand.
 */
#include "qv-race-sound/capture.hpp"

namespace qv_race_sound {

Capture::Capture(std::uint32_t sample_rate) {
    constexpr std::size_t seconds = 90, blocks = 36000;
    samples.reserve(2 * seconds * sample_rate);
    mix_times.reserve(blocks);
}

void Capture::add(std::span<const float> stereo, std::uint32_t microseconds) {
    // Checked first, so that neither vector has to allocate while adding. A block that does not
    // fit is dropped whole.
    if (stereo.size() > samples.capacity() - samples.size() || mix_times.size() == mix_times.capacity()) {
        full = true;
        return;
    }
    samples.insert(samples.end(), stereo.begin(), stereo.end());
    mix_times.push_back(microseconds);
}

}  // namespace qv_race_sound
