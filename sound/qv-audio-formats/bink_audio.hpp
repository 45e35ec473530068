#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace qv_audio_formats {

// Decodes the sound track of a Bink video, packet by packet in their order. To begin again, take a new decoder.
//
// The sound is stored as blocks of frequencies. Each block runs a little into the next one, which fades it out.
class BinkAudio {
public:
    // Bits of a track's flags.
    static constexpr std::uint32_t stereo = 0x2000;
    static constexpr std::uint32_t cosine_transform = 0x1000;

    // Nothing for tracks of the other kind, which are not coded by cosines.
    static std::optional<BinkAudio> create(std::uint32_t sample_rate, std::uint32_t flags);

    std::uint32_t sample_rate() const { return sample_rate_; }
    unsigned channels() const { return channels_; }
    std::size_t frame_len() const { return frame_len_; }           // frequencies of a block
    std::span<const std::size_t> bands() const { return bands_; }  // their first frequencies, and the end

    // The packet's sound from -1 to 1, the channels of a frame side by side. What a damaged packet lacks reads as 0.
    std::vector<float> decode_packet(std::span<const std::uint8_t> packet);

private:
    class Bits;

    BinkAudio() = default;
    void decode_channel(Bits& in, std::vector<double>& block) const;
    void fade_from_previous(unsigned channel, std::vector<double>& block);

    std::uint32_t sample_rate_ = 0;
    unsigned channels_ = 1;
    std::size_t frame_len_ = 0;
    std::size_t overlap_len_ = 0;  // samples that two blocks share
    double root_ = 0;              // the smallest loudness
    std::array<double, 96> quant_{};
    std::vector<std::size_t> bands_;
    std::array<std::vector<double>, 2> previous_;  // the last samples of each channel's block; empty before the first
};

}  // namespace qv_audio_formats
