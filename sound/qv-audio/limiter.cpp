#include "qv-audio/limiter.hpp"

#include <algorithm>
#include <cmath>

#include "qv-base/numbers.hpp"

namespace qv_audio {

namespace {

// Both windows are looked through anew for every frame: a sum that is carried on would drift. So the loops below work
// on whole registers, and the windows are filled up with values that change nothing.
constexpr std::size_t lanes = 8;

constexpr std::size_t padded(std::size_t count) {
    return (count + lanes - 1) / lanes * lanes;
}

float smallest(const std::vector<float>& values) {
    std::array<float, lanes> least;
    std::copy_n(values.begin(), lanes, least.begin());
    for (std::size_t i = lanes; i < values.size(); i += lanes)
        for (std::size_t lane = 0; lane < lanes; ++lane)
            least[lane] = values[i + lane] < least[lane] ? values[i + lane] : least[lane];
    return *std::ranges::min_element(least);
}

float sum(const std::vector<float>& values) {
    std::array<float, lanes> sums{};
    for (std::size_t i = 0; i < values.size(); i += lanes)
        for (std::size_t lane = 0; lane < lanes; ++lane) sums[lane] += values[i + lane];
    return ((sums[0] + sums[1]) + (sums[2] + sums[3])) + ((sums[4] + sums[5]) + (sums[6] + sums[7]));
}

}  // namespace

Limiter::Limiter(std::uint32_t sample_rate, bool dc_filter) : dc_filter_(dc_filter) {
    constexpr float dc_corner = 31.415928f;  // radians/s: 5 Hz
    const auto rate = static_cast<float>(sample_rate);
    window_ = std::max<std::size_t>(2, qv_base::to_int<std::uint32_t>(std::round(look_ahead * rate)));
    delay_.resize(window_ - 1);
    gains_.assign(padded(window_), 1);
    minima_.assign(padded(window_), 0);
    std::fill_n(minima_.begin(), window_, 1.0f);
    release_rate_ = 1 - static_cast<float>(std::exp(-1 / (double{release} * rate)));
    dc_keep_ = static_cast<float>(std::exp(-double{dc_corner} / rate));
}

Limiter::Frame Limiter::without_dc(const Frame& in) {
    for (std::size_t side = 0; side < in.size(); ++side)
        dc_out_[side] = dc_keep_ * dc_out_[side] + in[side] - dc_in_[side];
    dc_in_ = in;
    return dc_out_;
}

// The mean of the last minima slides down in a straight line over one window, and has arrived when the loud frame
// leaves the delay.
float Limiter::gain_for(float peak) {
    gains_[window_position_] = peak > ceiling ? ceiling / peak : 1;
    minima_[window_position_] = smallest(gains_);
    window_position_ = (window_position_ + 1) % window_;
    const float wanted = 1 - sum(minima_) / static_cast<float>(window_);
    reduction_ = std::max(wanted, reduction_ * (1 - release_rate_));
    if (reduction_ < 0.00001f) reduction_ = 0;
    return 1 - reduction_;
}

void Limiter::process(std::span<float> stereo) {
    for (std::size_t i = 0; i + 1 < stereo.size(); i += 2) {
        Frame frame{stereo[i], stereo[i + 1]};
        if (dc_filter_) frame = without_dc(frame);
        const float gain = gain_for(std::max(std::abs(frame[0]), std::abs(frame[1])));
        std::swap(frame, delay_[delay_position_]);
        delay_position_ = (delay_position_ + 1) % delay_.size();
        stereo[i] = frame[0] * gain;
        stereo[i + 1] = frame[1] * gain;

        ++stats.frames;
        if (gain < 1) {
            const auto reduction = static_cast<float>(-20 * std::log10(double{gain}));
            ++stats.reduced_frames;
            stats.largest_reduction = std::max(stats.largest_reduction, reduction);
            stats.reduction_sum += reduction;
        }
    }
}

}  // namespace qv_audio
