#pragma once

#include <string>
#include <vector>

#include "writers/bytes.hpp"

namespace demo {

// A sound as it is made, 44100 frames a second.
struct Sound {
    std::string name;
    std::vector<float> samples;  // -1 to 1; the two channels of a frame lie side by side
    int channels = 1;
    bool loops = false;  // it must then last a whole number of mpeg_audio::frame

    std::size_t frames() const { return samples.size() / static_cast<std::size_t>(channels); }
};

// MPEG audio Layer II, in the simplest form that sounds good: 192 kbit/s for each channel, spread over the frequencies
// in the same way all the time.
namespace mpeg_audio {

inline constexpr std::size_t frame = 1152;  // sample frames

// What is decoded comes `delay` frames late. A single sound gets so much silence at its end; in a loop the end comes
// round to the beginning.
inline constexpr std::size_t delay = 481;

Bytes write(const Sound& sound);

}  // namespace mpeg_audio
}  // namespace demo
