/*
 * Runs rewind_frames over a table of anchors and times, all with a limit of 180 frames.
 */
#include "qv-rewind/rule.hpp"

#include <gtest/gtest.h>

#include <limits>

namespace qv_rewind::rule {
namespace {

TEST(RewindRule, CountsTheFramesBackToTheAnchor) {
    struct Case {
        const char* name;
        std::int32_t now;
        float seconds;
        Anchor anchor;
        Rewind expected;
    };
    constexpr float infinity = std::numeric_limits<float>::infinity();
    const Case cases[] = {
        {"too short", 1000, 0, FrameAnchor{995}, {false, 5}},
        {"just long enough", 1000, 0, FrameAnchor{989}, {true, 11}},
        {"cut to the limit", 1000, 0, FrameAnchor{800}, {true, 180}},
        {"into the future", 1000, 0, FrameAnchor{1001}, {false, 180}},
        {"3 s are 187 frames", 1000, -3, TimeAnchor{1000}, {true, 180}},
        {"2 s", 1000, -2, TimeAnchor{1000}, {true, 124}},
        {"for ever", 1000, -infinity, TimeAnchor{1000}, {true, 180}},
        {"no anchor", 1000, -3, {}, {false, 0}},
    };
    // The frames are compared for refused rewinds too: 5 when too short, the limit for an anchor
    // ahead of now, 0 without one. At -3 s the limit hides the 187 frames, so only the 2 s case
    // checks the rounding.
    for (const Case& c : cases) EXPECT_EQ(rewind_frames(c.now, c.seconds, c.anchor, 180), c.expected) << c.name;
}

}  // namespace
}  // namespace qv_rewind::rule
