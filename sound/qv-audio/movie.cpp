/*
 * Decodes a video's sound packet by packet, only as far as the output needs, and resamples it by
 * blending neighbouring frames. `decoded_` holds the frames not yet played with their channels
 * interleaved, and `position_` is a fractional place among them.
 */
#include "qv-audio/movie.hpp"

#include <algorithm>
#include <cmath>

namespace qv_audio {

using qv_audio_formats::BinkAudio;

std::expected<MovieSound, std::string> MovieSound::open(Track track, std::uint32_t output_rate) {
    auto decoder = BinkAudio::create(track.sample_rate, track.flags);
    if (!decoder) return std::unexpected("not a DCT track");
    return MovieSound(std::move(track), *std::move(decoder), output_rate);
}

std::size_t MovieSound::render(std::span<float> stereo) {
    // With one channel, `right` is 0 and both sides get the same sound.
    const std::size_t channels = decoder_.channels(), right = channels - 1;
    for (std::size_t frame = 0; frame < stereo.size() / 2; ++frame) {
        // Blending needs the frame after this one too. It loops because one packet may not bring
        // enough frames.
        while (position_ + 1 >= static_cast<double>(decoded_.size() / channels)) {
            if (next_packet_ == track_.packets.size()) return frame;
            // The position may have stepped past the end of the buffer. With 5 frames and position
            // 5.5, 5 are dropped and 0.5 is carried over into the next packet.
            const auto played = std::min(static_cast<std::size_t>(position_), decoded_.size() / channels);
            decoded_.erase(decoded_.begin(), decoded_.begin() + static_cast<std::ptrdiff_t>(played * channels));
            position_ -= static_cast<double>(played);
            const std::vector<float> more = decoder_.decode_packet(track_.packets[next_packet_++]);
            decoded_.insert(decoded_.end(), more.begin(), more.end());
        }
        const auto i = static_cast<std::size_t>(position_);
        const auto between = static_cast<float>(position_ - static_cast<double>(i));
        const auto value = [&](std::size_t channel) {
            return std::lerp(decoded_[i * channels + channel], decoded_[(i + 1) * channels + channel], between);
        };
        stereo[2 * frame] = value(0);
        stereo[2 * frame + 1] = value(right);
        position_ += step_;
    }
    return stereo.size() / 2;
}

void MovieSound::rewind() {
    // A new decoder keeps nothing of the packets before. `open` succeeded with these same
    // settings, so the result is not checked again.
    decoder_ = *BinkAudio::create(track_.sample_rate, track_.flags);
    next_packet_ = 0;
    decoded_.clear();
    position_ = 0;
}

}  // namespace qv_audio
