/*
 * Checks that sampling stays between the last two states and that a teleport leaves nothing to
 * mix.
 */
#include "frame-host/interp.hpp"

#include <gtest/gtest.h>

namespace qv_game {
namespace {

TEST(StatePair, SamplesBetweenTheLastTwoStatesButNeverAcrossAJump) {
    const auto at = [](float x) { return Transform{.p = {x, 0, 0}}; };
    StatePair<Transform> pair(at(1));
    pair.push(at(3));
    EXPECT_EQ(pair.sample_span(1, 0.5f).p.x, 2);
    EXPECT_EQ(pair.sample_span(0, 1.5f).p.x, 3);
    // Half a tick of two is a quarter of the way from 1 to 3.
    EXPECT_EQ(pair.sample_span(2, 0.5f).p.x, 1.5f);
    pair.teleport(at(100));
    EXPECT_EQ(pair.sample_span(1, 0.0f).p.x, 100);
}

}  // namespace
}  // namespace qv_game
