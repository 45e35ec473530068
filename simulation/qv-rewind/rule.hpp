#pragma once

#include <cstdint>
#include <variant>

namespace qv_rewind::rule {

// The frame up to which a rewind goes back.
struct FrameAnchor {
    std::int32_t frame = 0;
};
struct TimeAnchor {  // the same, moved by the seconds of the request
    std::int32_t frame = 0;
};
using Anchor = std::variant<std::monostate, FrameAnchor, TimeAnchor>;

struct Rewind {
    bool is_allowed = false;
    std::uint32_t frames = 0;

    bool operator==(const Rewind&) const = default;
};

// How far a rewind goes back from the frame `now`: `limit` frames at most, and not at all for the blink of an eye.
// `seconds` count for a time anchor only; those that lie in the past are negative.
Rewind rewind_frames(std::int32_t now, float seconds, const Anchor& anchor, std::uint32_t limit);

}  // namespace qv_rewind::rule
