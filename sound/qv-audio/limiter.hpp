#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

namespace qv_audio {

// Keeps the mix below the loudest that a sound card can play, without the crackle of cutting it off. It looks a moment
// ahead, so that it is already quiet when the loud part comes.
class Limiter {
public:
    static constexpr float ceiling = 0.9f;
    static constexpr float look_ahead = 0.002f;  // s
    static constexpr float release = 0.12f;      // s, to come back

    // `dc_filter` also takes out what is below hearing, and would only use up room.
    Limiter(std::uint32_t sample_rate, bool dc_filter);

    // Works in place on frames of two channels. They come out the look-ahead less one frame later.
    void process(std::span<float> stereo);

    struct Stats {
        std::uint64_t frames = 0, reduced_frames = 0;
        double reduction_sum = 0;     // dB, over the frames
        float largest_reduction = 0;  // dB
    };
    Stats stats;  // may be set back after reading

private:
    using Frame = std::array<float, 2>;

    Frame without_dc(const Frame& in);
    float gain_for(float peak);

    std::size_t window_;         // frames of look-ahead
    std::vector<Frame> delay_;   // one less than the window
    std::vector<float> gains_;   // that the frames of the window need
    std::vector<float> minima_;  // of `gains_`, as each frame came in
    std::size_t delay_position_ = 0;
    std::size_t window_position_ = 0;
    float reduction_ = 0;  // 0 to 1
    float release_rate_;   // share of the reduction that each frame takes back

    bool dc_filter_;
    float dc_keep_;
    Frame dc_in_{}, dc_out_{};
};

}  // namespace qv_audio
