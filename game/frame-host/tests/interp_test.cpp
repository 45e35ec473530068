#include "frame-host/interp.hpp"

#include <gtest/gtest.h>

#include <cmath>

namespace qv_game {
namespace {

Quat about_y(float angle) {
    return {0, std::sin(angle / 2), 0, std::cos(angle / 2)};
}

void expect_near(const Quat& a, const Quat& b) {
    EXPECT_NEAR(a.x, b.x, 1e-6f);
    EXPECT_NEAR(a.y, b.y, 1e-6f);
    EXPECT_NEAR(a.z, b.z, 1e-6f);
    EXPECT_NEAR(a.w, b.w, 1e-6f);
}

TEST(Interpolation, TurnsEvenlyAlongTheShorterArc) {
    expect_near(about_y(0.2f).lerp(about_y(1.0f), 0.25f), about_y(0.4f));
    const Quat same_turn{0, -std::sin(0.5f), 0, -std::cos(0.5f)};
    expect_near(about_y(0.2f).lerp(same_turn, 0.25f), about_y(0.4f));
    expect_near(about_y(0.2f).lerp(about_y(0.2f), 0.7f), about_y(0.2f));
}

TEST(StatePair, SamplesBetweenTheLastTwoStatesButNeverAcrossAJump) {
    const auto at = [](float x) { return Transform{.position = {x, 0, 0}}; };
    StatePair<Transform> pair(at(1));
    pair.push(at(3));
    EXPECT_EQ(pair.sample_span(1, 0.5f).position[0], 2);
    EXPECT_EQ(pair.sample_span(0, 1.5f).position[0], 3);
    EXPECT_EQ(pair.sample_span(2, 0.5f).position[0], 1.5f);
    pair.teleport(at(100));
    EXPECT_EQ(pair.sample_span(1, 0.0f).position[0], 100);
}

}  // namespace
}  // namespace qv_game
