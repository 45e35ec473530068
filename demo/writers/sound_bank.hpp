#pragma once

#include <vector>

#include "writers/mpeg_audio.hpp"

namespace demo::sound_bank {

// A bank of sounds (".fsb"). Others name them by their place in the bank. A name has at most 30 letters.
Bytes write(const std::vector<Sound>& sounds);

}  // namespace demo::sound_bank
