/*
 * Sums up a run of frame records in one line of text, with rates taken from the first and last
 * record kept and the extremes from neighbouring pairs.
 */
#include "qv-native/frame_record.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <limits>

namespace qv_native {

std::string frame_statistics(std::span<const FrameRecord> frames) {
    // At least two records must remain to form an interval: 12 frames leave 2, while 11 are all
    // kept.
    constexpr std::size_t warm_up = 10;
    const auto kept = frames.subspan(frames.size() >= warm_up + 2 ? warm_up : 0);

    double span = 0, frame_rate = 0, tick_rate = 0, shortest = 0, longest = 0;
    // Without a positive span the figures stay 0, which avoids a division by zero.
    if (kept.size() >= 2 && kept.back().time > kept.front().time) {
        span = kept.back().time - kept.front().time;
        // Frames are counted as intervals: 61 records over 1 s make 60 fps.
        frame_rate = static_cast<double>(kept.size() - 1) / span;
        tick_rate = static_cast<double>(kept.back().ticks - kept.front().ticks) / span;
        shortest = std::numeric_limits<double>::max();
        for (std::size_t i = 1; i < kept.size(); ++i) {
            const double interval = kept[i].time - kept[i - 1].time;
            shortest = std::min(shortest, interval);
            longest = std::max(longest, interval);
        }
    }
    return fmt::format("{} frames; {:.2f} fps, {:.2f} ticks/s over {:.2f} s (intervals {:.2f}..{:.2f} ms)",
                       frames.size(), frame_rate, tick_rate, span, shortest * 1000, longest * 1000);
}

}  // namespace qv_native
