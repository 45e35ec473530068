#pragma once

#include <cstddef>
#include <span>

#include "qv-audio/feed.hpp"

// The lists of a feed as plain numbers, for recordings of a race. Each record takes `stride` of them, of which it may
// not need all; a record that breaks off at the end is left out.
namespace qv_audio::packed_feed {

std::vector<Impact> impacts(std::span<const float> numbers, std::size_t stride = 4);
std::vector<Cue> cues(std::span<const float> numbers, std::size_t stride = 7);
std::vector<AiCarState> ai_cars(std::span<const float> numbers, std::size_t stride = 6);
std::vector<EventCue> event_cues(std::span<const float> numbers, std::size_t stride = 9);

}  // namespace qv_audio::packed_feed
