/*
 * Works out how many frames a rewind covers and whether it is long enough to be allowed.
 */
#include "qv-rewind/rule.hpp"

#include "qv-base/numbers.hpp"

namespace qv_rewind::rule {

Rewind rewind_frames(std::int32_t now, float seconds, const Anchor& anchor, std::uint32_t limit) {
    constexpr float frames_per_second = 62.4999962f;  // as the game counts them
    constexpr std::int64_t fewest_frames = 11;

    // 64 bits hold the difference of any two frames and the shift by seconds without overflow.
    std::int64_t frames = 0;
    if (const auto* fixed = std::get_if<FrameAnchor>(&anchor)) {
        frames = std::int64_t{now} - fixed->frame;
    } else if (const auto* timed = std::get_if<TimeAnchor>(&anchor)) {
        // With the anchor at now, -2 s give -124.99999, cut to -124, so 124 frames.
        frames = std::int64_t{now} - timed->frame - qv_base::to_int<std::int32_t>(seconds * frames_per_second);
    }
    if (frames < 0) return {false, limit};
    if (frames > limit) return {true, limit};
    return {frames >= fewest_frames, static_cast<std::uint32_t>(frames)};
}

}  // namespace qv_rewind::rule
