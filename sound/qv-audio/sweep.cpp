/*
 * Picks, block by block, which cycles of an engine recording sound and how loud they are. The
 * constructor gives each grain a mean length, by which the wanted revs find their grain.
 * Scheduling then steps through the recording, mixes in random neighbours and two slower runs of
 * grains while the wanted grain stays the same, and leaves the rest of the loudness to the main
 * grain. Each call starts from what the last one kept, so blocks must be scheduled in order.
 */
#include "qv-audio/sweep.hpp"

#include <algorithm>
#include <cmath>
#include <limits>

#include "qv-base/fatal.hpp"
#include "qv-base/numbers.hpp"

namespace qv_audio {

namespace {

// A whole number below `count`, from the high bits of a draw.
int below(int count, std::uint32_t bits) {
    // For draws below 2^30 the first shift leaves 15 bits, so the result stays below the count: a
    // draw of 2^29 and a count of 3 give 16384 * 3 >> 15 = 1.
    return static_cast<int>((bits >> 15) * static_cast<std::uint32_t>(count) >> 15);
}

}  // namespace

int grain::clamp_idx(int index, int count) {
    return std::min(std::max(index, 0), count - 1);
}

std::vector<Samples> grain::dequantise(std::span<const qv_audio_formats::MurelItem> items) {
    std::vector<Samples> sounds;
    for (const auto& item : items) {
        Samples& samples = sounds.emplace_back();
        samples.reserve(item.samples);
        for (const std::int16_t value : item.decode()) samples.push_back(static_cast<float>(value) / 32768);
    }
    return sounds;
}

Sweep::Sweep(std::uint32_t id, std::vector<Grain> grains) : id_(id), grains_(std::move(grains)) {
    constexpr int neighbours = 30;  // on each side
    if (grains_.empty()) qv_base::fatal("a sweep without grains");
    const auto count = static_cast<int>(grains_.size());
    for (int i = 0; i < count; ++i) {
        float sum = 0;
        // Past an end the outermost grain counts again: for the first grain, its own length makes
        // up 31 of the 61.
        for (int j = i - neighbours; j <= i + neighbours; ++j)
            sum += static_cast<float>(grains_[grain::clamp_idx(j, count)].length);
        grains_[i].mean_length = sum / (2 * neighbours + 1);
    }
}

std::pair<int, int> Sweep::extent() const {
    return std::minmax({grains_.front().length, grains_.back().length});
}

int Sweep::schedule(std::size_t index, const Wish& wish, qv_math::Random& random, std::vector<GrainEvent>& events) {
    const auto count = static_cast<int>(grains_.size());
    const auto emit = [&](int wanted, float start, float end) {
        constexpr std::size_t most_events = 32;
        // The limit includes what `events` held before the call. It is tested once for each grain,
        // so it does not part a grain's channels.
        if ((start == 0 && end == 0) || events.size() >= most_events) return;
        const auto which = static_cast<std::size_t>(grain::clamp_idx(wanted, count));
        for (std::size_t channel = 0; channel < grains_[which].channels.size(); ++channel) {
            const float before = previous_channel_gains_[std::min<std::size_t>(channel, 1)];
            const float now = channel < 2 ? wish.channel_gains[channel] : 0;
            if (before > 0 || now > 0) events.push_back({index, which, channel, start * before, end * now});
        }
    };

    const int wanted = nearest(wish.length);
    hold_ = wanted == last_nearest_ ? hold_ + 1 : 0;
    last_nearest_ = wanted;
    if (current_ == -1) current_ = wanted;
    // About ten blocks with the same wanted grain bring the neighbours in fully, and as many with
    // changing ones take them out again.
    jitter_ = hold_ > 0 ? std::min(jitter_ + 0.1f, 1.0f) : std::max(jitter_ - 0.1f, 0.0f);

    // The recording goes on from the grain that has just ended to the one after it. That one fades into what is wanted.
    const int following = wish.quiet ? wanted : grain::clamp_idx(current_ + 1, count);
    const int played = wish.quiet ? wanted : next_to_play(wanted, wish);

    constexpr float loudness = 1.5f;  // of what sounds beside the main grain, as it blurs
    float random_share = 0;
    if (jitter_ > 0) {
        const std::uint32_t direction = random.next_bits(), distance = random.next_bits(), share = random.next_bits();
        const int steps = 1 + below(3, distance);
        const int neighbour = grain::clamp_idx(direction >> 29 & 1 ? played + steps : played - steps, count);
        random_share = 0.1f + 0.1f * jitter_ * static_cast<float>(share) * 0x1p-30f;
        emit(neighbour, 0, loudness * random_share * wish.gain);
        emit(neighbour + 1, loudness * random_share * wish.previous_gain, 0);
    }
    const float start = wish.previous_gain * (1 - random_share), end = wish.gain * (1 - random_share);

    float shares = random_share;
    const int shortest_period = qv_base::to_int<int>(4 * wish.rpm) + 2;
    for (Smear& smear : smears_) {
        smear.level += std::clamp(jitter_ - smear.level, -0.1f, 0.1f);
        if (smear.period > 0 && smear.level > 0) {
            const float share = smear.level / 2;
            const float step = loudness * share / static_cast<float>(smear.period);
            const auto passed = static_cast<float>(smear.counter), left = static_cast<float>(smear.period) - passed;
            // One grain falls by a step while the one a period before it rises by a step. With a
            // period of 4 and a counter of 1 they go from 3 to 2 steps and from 1 to 2, so for
            // equal gains the sum stays at 4.
            emit(smear.offset + smear.counter, left * step * start, (left - 1) * step * end);
            emit(smear.offset + smear.counter - smear.period, passed * step * start, (passed + 1) * step * end);
            shares += share;
        }
        // A period of 0 marks a run that is not drawn yet, so the first call only sets it up.
        // Periods are 2 or 3 blocks at the lowest revs and 6 to 11 at the highest.
        if (++smear.counter >= smear.period) {
            smear.counter = 0;
            smear.period = shortest_period + below(shortest_period, random.next_bits());
            // Leaves room for a period on both sides of the offset. Where the recording is too
            // short for that, `emit` clamps the index.
            smear.offset = std::min(count - smear.period, std::max(played, smear.period));
        }
    }

    // With both runs at full level the shares pass 1, and the main grain falls silent.
    const float rest = 1 - std::clamp(shares, 0.0f, 1.0f);
    if (following != played) {
        emit(following, start * rest, 0);
        emit(played, 0, end * rest);
    } else {
        emit(played, start * rest, end * rest);
    }
    current_ = played;
    previous_channel_gains_ = wish.channel_gains;
    // The length is weighted by the mean of the two gains: 800 samples with 0.2 and 0.4 count as
    // 240.
    return qv_base::to_int<int>(static_cast<float>(grains_[played].length) * (wish.previous_gain + wish.gain) / 2);
}

int Sweep::nearest(float length) const {
    int found = 0;
    float least = std::numeric_limits<float>::infinity();
    for (std::size_t i = 0; i < grains_.size(); ++i) {
        const float distance = std::abs(grains_[i].mean_length - length);
        if (distance < least) {
            least = distance;
            found = static_cast<int>(i);
        }
    }
    return found;
}

// Playing stands still, goes on by one grain, or jumps when the wanted one is too far away.
int Sweep::next_to_play(int nearest, const Wish& wish) const {
    const auto count = static_cast<int>(grains_.size());
    const int following = grain::clamp_idx(current_ + 1, count);
    const int window = std::clamp(wish.window, -count, count);
    const int lowest = grain::clamp_idx(following - window, count);
    const int highest = grain::clamp_idx(following + window, count);
    // With grain 10 playing and a window of 5, grains 6 to 16 are near enough: 20 is jumped to, 10
    // stands still, and both 13 and 8 lead on to 11. A negative window makes it jump at once.
    if (nearest < lowest || nearest > highest) return nearest;
    return nearest == current_ ? current_ : following;
}

}  // namespace qv_audio
