/*
 * Checks that packed_feed turns flat arrays of floats back into records. Every kind of record has
 * a fixed number of floats, and the tests pin the place of single fields, the handling of an
 * incomplete tail and of unknown kinds.
 */
#include "qv-audio/packed_feed.hpp"

#include <gmock/gmock.h>

namespace qv_audio {
namespace {

TEST(PackedFeed, RebuildsRecordsFromNumbers) {
    // Five numbers a record: 12 give two records and a rest of two, which is dropped.
    const float impacts[] = {2, 10, 3, -0.5f, 99, 5, 1, 0, 0, 99, 1, 2};
    const auto hits = packed_feed::impacts(impacts, 5);
    ASSERT_EQ(hits.size(), 2u) << "the third breaks off";
    EXPECT_EQ(hits[0].kind, ImpactKind::CarHit);
    EXPECT_EQ(hits[0].strength, 10);
    EXPECT_EQ(hits[0].side, -0.5f);
    EXPECT_EQ(hits[1].kind, ImpactKind::Hit) << "there is no fifth kind";

    // A float holds whole numbers exactly only up to 2^24, so the 32-bit sound comes as two halves
    // of 16 bits, the upper one first.
    const float cue[] = {0xF982, 0x58CD, 1, 2, 3, 8, 40};
    const auto cues = packed_feed::cues(cue);
    ASSERT_EQ(cues.size(), 1u);
    EXPECT_EQ(cues[0].sound, 0xF98258CDu);
    EXPECT_EQ(cues[0].position.z, 3);

    // The first of six numbers is a set of bits: 1 for tilted, 2 for taken down, so 3 means both.
    const float cars[] = {3, 1, 2, 3, 20, 30, 1, 1, 2, 3, 20, 30};
    const auto ai_cars = packed_feed::ai_cars(cars);
    ASSERT_EQ(ai_cars.size(), 2u);
    EXPECT_TRUE(ai_cars[0].tilted && ai_cars[0].taken_down);
    EXPECT_TRUE(ai_cars[1].tilted && !ai_cars[1].taken_down);

    const float event[] = {0, 7, 0.5f, 0.8f, 1, 2, 3, 8, 40};
    const auto events = packed_feed::event_cues(event);
    ASSERT_EQ(events.size(), 1u);
    EXPECT_EQ(events[0].volume, 0.8f);
    EXPECT_EQ(events[0].position.x, 1);
}

}  // namespace
}  // namespace qv_audio
