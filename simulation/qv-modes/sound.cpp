/*
 * Picks the sound for a full second that the time left has just reached, by whether the racer is
 * in the zone.
 */
#include "qv-modes/sound.hpp"

#include "qv-base/numbers.hpp"

namespace qv_modes {

sound::Cue sound::cue(float previous, float left, bool in_zone) {
    const auto second = qv_base::to_int<std::int32_t>(previous);
    // A timer that jumps from below 1 to above 10 has restarted, which counts as reaching 0.
    const bool interval_began = previous < 1 && left > 10;
    // From 5.01 to 5 sounds 5; from 5 to 4.99 does not repeat it.
    const bool passed = left <= static_cast<float>(second) && previous > static_cast<float>(second);
    if (!interval_began && !passed) return Cue::None;

    const std::int32_t crossed = interval_began ? 0 : second;
    if (in_zone) {
        if (crossed == 10) return Cue::Danger;
        if (crossed >= 6 && crossed <= 9) return Cue::Beep1;
        if (crossed >= 3 && crossed <= 5) return Cue::Beep2;
        if (crossed >= 1 && crossed <= 2) return Cue::Beep3;
    } else {
        if (crossed >= 1 && crossed <= 5) return Cue::Counter;
        if (crossed == 0) return Cue::Eliminated;
    }
    return Cue::None;
}

}  // namespace qv_modes
