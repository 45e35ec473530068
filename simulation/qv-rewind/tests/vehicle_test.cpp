/*
 * Checks the history of a vehicle and the ring beneath it at their edges: full, cut back, switched
 * off and empty. Each frame carries its tick as the x of the first body, so reading x tells which
 * tick a slot holds.
 */
#include "qv-rewind/vehicle.hpp"

#include <gtest/gtest.h>

namespace qv_rewind {
namespace {

// The frame of a tick at which the vehicle stands at x = tick.
VehicleFrame frame_of(int tick) {
    VehicleFrame frame;
    frame.positions[0].x = static_cast<float>(tick);
    return frame;
}

VehicleRewind after_ticks(int ticks) {
    VehicleRewind history;
    // Ticks start at 1, so no recorded frame can be mistaken for the -1 that x_of gives for a
    // missing one.
    for (int tick = 1; tick <= ticks; ++tick) history.record(frame_of(tick));
    return history;
}

float x_of(const VehicleFrame* frame) {
    return frame ? frame->positions[0].x : -1;
}

TEST(VehicleRewind, HoldsTheNewest360Frames) {
    const VehicleRewind history = after_ticks(400);
    EXPECT_EQ(history.frame_count(), 360u);
    // 400 ticks into 360 slots push out the first 40.
    EXPECT_EQ(x_of(history.frame(0)), 41);
    EXPECT_EQ(x_of(history.frame(359)), 400);
    EXPECT_EQ(history.frame(360), nullptr);
}

TEST(VehicleRewind, TellsTheVelocityFromTheNextFrame) {
    const VehicleRewind history = after_ticks(5);
    ASSERT_TRUE(history.velocity(3));
    // One metre in a tick of 1/60 s makes 60 m/s.
    EXPECT_EQ(history.velocity(3)->front(), (qv_math::V3{60, 0, 0}));
    EXPECT_FALSE(history.velocity(4));
    // The number after this one wraps around to 0, a frame that exists, so the frame itself has to
    // be looked up first.
    EXPECT_FALSE(history.velocity(0xFFFFFFFF));
}

TEST(VehicleRewind, GoesOnFromWhereItWasWoundBackTo) {
    VehicleRewind history = after_ticks(400);
    history.set_recording(false);
    history.record(frame_of(1000));
    EXPECT_EQ(x_of(history.frame(359)), 400);

    history.forget_newest(100);
    history.set_recording(true);
    history.record(frame_of(301));
    // 360 - 100 leaves ticks 41 to 300, and tick 301 follows as number 260.
    EXPECT_EQ(history.frame_count(), 261u);
    EXPECT_EQ(x_of(history.frame(0)), 41);
    EXPECT_EQ(x_of(history.frame(260)), 301);

    history.forget_newest(1000);
    EXPECT_EQ(history.frame_count(), 0u);
}

TEST(VehicleRewind, KeepsTheNewest800PartEvents) {
    VehicleRewind history;
    std::vector<PartEvent> events(801);
    // One event too many pushes out events[0], which makes this the oldest.
    events[1][0] = 7;
    history.record({}, events);
    EXPECT_EQ(history.part_events().size(), 800u);
    EXPECT_EQ(history.part_events().get(0)->front(), 7);
    history.clear();
    EXPECT_EQ(history.part_events().size(), 0u);
}

TEST(Ring, NeedsRoom) {
    const qv_base::FatalThrows fatal_throws;
    EXPECT_THROW(Ring<int>(0), qv_base::FatalError);
}

}  // namespace
}  // namespace qv_rewind
