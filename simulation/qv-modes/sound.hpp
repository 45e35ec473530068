#pragma once

#include <cstdint>

// What a racer hears of the time that is left until the next elimination.
namespace qv_modes::sound {

enum class Cue : std::uint8_t { Counter, Danger, Eliminated, Beep1, Beep2, Beep3, None };

// The cue of the tick in which the time left, in seconds, fell from `previous` to `left`. Each full second has one.
Cue cue(float previous, float left, bool in_zone);

}  // namespace qv_modes::sound
