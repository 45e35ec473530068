/*
 * Turns packets of packed bits into interleaved samples. For each block, the frequencies of every
 * channel are read and scaled by the step of their band, then summed as cosines into samples,
 * whose start is blended with the end of that channel's previous block. That end is kept from one
 * packet to the next, so packets must come in order and each stream needs its own decoder.
 */
#include "qv-audio-formats/bink_audio.hpp"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace qv_audio_formats {

// Takes the lowest bit of a byte first. Behind the end there are zeros.
class BinkAudio::Bits {
public:
    Bits(std::span<const std::uint8_t> bytes, std::size_t position) : bytes_(bytes), position_(position) {}

    // The position moves on even behind the end, so a cut-off packet still finishes its block with
    // zeros and next_block then stops.
    std::uint32_t get(unsigned count) {
        std::uint32_t value = 0;
        for (unsigned bit = 0; bit < count; ++bit, ++position_) {
            if (position_ / 8 < bytes_.size()) value |= (bytes_[position_ / 8] >> position_ % 8 & 1u) << bit;
        }
        return value;
    }

    // The value is the 23-bit part times 2^(exponent - 23), with the sign read last. Exponent 1
    // with 2^22 gives 1.
    double number() {
        const int exponent = static_cast<int>(get(5));
        const double size = std::ldexp(get(23), exponent - 23);
        return get(1) ? -size : size;
    }

    // Blocks begin at words of 32 bits.
    bool next_block() {
        // Rounds up to a multiple of 32: bit 70 becomes 96, while 96 stays.
        position_ = (position_ + 31) / 32 * 32;
        const bool more = position_ / 8 < bytes_.size();
        skip_block_head();
        return more;
    }
    void skip_block_head() { position_ += 2; }

private:
    std::span<const std::uint8_t> bytes_;
    std::size_t position_;
};

// Turns x[i] into the sums over i of x[i] cos((2k + 1)iπ/2n), for each k. The even i and the odd ones are such a sum of
// half the size each.
static void sum_cosines(std::span<double> x, std::span<double> scratch) {
    const std::size_t half = x.size() / 2;
    if (half == 0) return;
    const auto even = scratch.first(half), odd = scratch.subspan(half, half);
    for (std::size_t i = 0; i < half; ++i) {
        even[i] = x[2 * i];
        // Multiplying the odd terms by 2 cos(angle) turns each into its two even neighbours, so
        // they become a half-size sum of the same form. The division below takes that factor out
        // again.
        odd[i] = x[2 * i + 1] + (i > 0 ? x[2 * i - 1] : 0);
    }
    // x has been copied out by now, so its first half can serve as scratch for both calls.
    sum_cosines(even, x.first(half));
    sum_cosines(odd, x.first(half));
    for (std::size_t k = 0; k < half; ++k) {
        const double angle = static_cast<double>(2 * k + 1) * std::numbers::pi / static_cast<double>(2 * x.size());
        const double from_odd = odd[k] / (2 * std::cos(angle));
        x[k] = even[k] + from_odd;
        // The mirrored angle is π minus this one: even terms keep their value there and odd ones
        // change sign. This also keeps the angle below π/2, so the cosine is never 0.
        x[x.size() - 1 - k] = even[k] - from_odd;
    }
}

std::optional<BinkAudio> BinkAudio::create(std::uint32_t sample_rate, std::uint32_t flags) {
    if (!(flags & cosine_transform) || sample_rate == 0) return std::nullopt;
    BinkAudio audio;
    audio.sample_rate_ = sample_rate;
    audio.channels_ = flags & stereo ? 2 : 1;
    audio.frame_len_ = sample_rate < 22050 ? 512 : sample_rate < 44100 ? 1024 : 2048;
    audio.overlap_len_ = audio.frame_len_ / 16;
    audio.root_ = std::sqrt(static_cast<double>(audio.frame_len_)) / 32768;
    // Each step is about 1.165 times the one before.
    for (std::size_t i = 0; i < audio.quant_.size(); ++i)
        audio.quant_[i] = std::exp(0.15289164787221954 * static_cast<double>(i)) * audio.root_;

    // The bands in which the ear hears, up to half the sample rate.
    constexpr std::uint32_t ends[] = {100,  200,  300,  400,  510,  630,  770,  920,  1080, 1270, 1480,  1720,
                                      2000, 2320, 2700, 3150, 3700, 4400, 5300, 6400, 7700, 9500, 12000, 15500};  // Hz
    const std::uint64_t half_rate = sample_rate - sample_rate / 2;
    audio.bands_ = {2};
    for (const std::uint64_t end : ends) {
        if (end >= half_rate) break;
        // Hertz to a frequency index, rounded down to an even one. At 44100 Hz, 100 Hz gives
        // 204800 / 22050 = 9, hence 8.
        audio.bands_.push_back(end * audio.frame_len_ / half_rate / 2 * 2);
    }
    audio.bands_.push_back(audio.frame_len_);
    return audio;
}

std::vector<float> BinkAudio::decode_packet(std::span<const std::uint8_t> packet) {
    constexpr std::size_t head_size = 4;
    std::vector<float> sound;
    if (packet.size() <= head_size) return sound;
    Bits in(packet, 8 * head_size);
    in.skip_block_head();
    do {
        std::array<std::vector<double>, 2> blocks;
        for (unsigned channel = 0; channel < channels_; ++channel) decode_channel(in, blocks[channel]);
        for (unsigned channel = 0; channel < channels_; ++channel) fade_from_previous(channel, blocks[channel]);
        // The last overlap_len_ samples are held back, since the next block has yet to fade them.
        // At 44100 Hz a block of 2048 yields 1920 per channel.
        for (std::size_t i = 0; i < frame_len_ - overlap_len_; ++i)
            for (unsigned channel = 0; channel < channels_; ++channel)
                sound.push_back(static_cast<float>(blocks[channel][i]));
    } while (in.next_block());
    return sound;
}

void BinkAudio::decode_channel(Bits& in, std::vector<double>& block) const {
    constexpr std::uint8_t run_lengths[] = {2, 3, 4, 5, 6, 8, 9, 10, 11, 12, 13, 14, 15, 16, 32, 64};  // times 8
    block.assign(frame_len_, 0);
    block[0] = in.number() * root_;
    block[1] = in.number() * root_;
    // At most 24 inner limits plus the first and the last make 25 bands.
    std::array<double, 25> steps{};
    for (std::size_t band = 0; band + 1 < bands_.size(); ++band)
        steps[band] = quant_[std::min<std::size_t>(in.get(8), quant_.size() - 1)];

    // Runs of frequencies that are coded with equally many bits each, or are silent.
    double step = steps[0];
    std::size_t band = 0;
    for (std::size_t i = 2; i < frame_len_;) {
        const std::size_t run = in.get(1) ? 8u * run_lengths[in.get(4)] : 8;
        const std::size_t end = std::min(i + run, frame_len_);
        const unsigned width = in.get(4);
        if (width == 0) {
            // A silent run may pass several bands, so the step has to catch up. With bands at 2, 8
            // and 18, a run ending at 10 leaves the step of the band from 8. A band that begins
            // exactly at the end is left for the next run.
            for (i = end; bands_[band] < i; ++band) step = steps[band];
            continue;
        }
        for (; i < end; ++i) {
            if (bands_[band] == i) step = steps[band++];
            const std::uint32_t size = in.get(width);
            // A size of 0 has no sign bit; reading one would shift everything after it.
            if (size != 0) block[i] = in.get(1) ? -step * size : step * size;
        }
    }

    std::vector<double> scratch(frame_len_);
    sum_cosines(block, scratch);
    for (double& sample : block) sample *= 2 / static_cast<double>(frame_len_);
}

void BinkAudio::fade_from_previous(unsigned channel, std::vector<double>& block) {
    std::vector<double>& previous = previous_[channel];
    const double steps = static_cast<double>(overlap_len_ * channels_);
    for (std::size_t i = 0; i < previous.size(); ++i) {
        // The share rises across the channels as well: in stereo with 128 shared samples, the left
        // starts at 0/256 and the right at 1/256. Before the first block, previous is empty and
        // nothing is faded.
        const double share = static_cast<double>(channel + i * channels_) / steps;
        block[i] = share * block[i] + (1 - share) * previous[i];
    }
    previous.assign(block.end() - static_cast<std::ptrdiff_t>(overlap_len_), block.end());
}

}  // namespace qv_audio_formats
