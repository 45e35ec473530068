#pragma once

#include <cstdint>
#include <expected>
#include <span>
#include <string>
#include <vector>

#include "qv-audio-formats/bink_audio.hpp"

namespace qv_audio {

// A sound track of a video, in stereo at the rate of the output.
class MovieSound {
public:
    // As the video's file tells them. The packets' bytes must outlive the sound.
    struct Track {
        std::uint32_t sample_rate = 0;  // Hz
        std::uint32_t flags = 0;
        std::vector<std::span<const std::uint8_t>> packets;
    };

    static std::expected<MovieSound, std::string> open(Track track, std::uint32_t output_rate);

    // Fills `stereo` with the next frames, and returns how many there were: less than asked for at the end.
    std::size_t render(std::span<float> stereo);

    void rewind();

private:
    MovieSound(Track track, qv_audio_formats::BinkAudio decoder, std::uint32_t output_rate)
        : track_(std::move(track)),
          decoder_(std::move(decoder)),
          step_(static_cast<double>(track_.sample_rate) / output_rate) {}

    Track track_;
    qv_audio_formats::BinkAudio decoder_;
    double step_;  // frames of the track for one of the output

    std::size_t next_packet_ = 0;
    std::vector<float> decoded_;  // that are being played
    double position_ = 0;         // among their frames
};

}  // namespace qv_audio
