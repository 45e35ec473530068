#pragma once

#include <cstdint>

#include "qv-audio/feed.hpp"

namespace qv_audio::test_drive {

// A race that nobody drives, to hear and to test the sound with: three seconds of countdown, then a car that gains
// 25 mph a second up to 130 mph. It slides from 4 s to 5 s, hits something at 6 s and lands at 7 s.
Feed at(std::uint64_t tick);

}  // namespace qv_audio::test_drive
