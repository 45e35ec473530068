/*
 * Checks the mathematics against values worked out by hand: the order in which matrices apply, the
 * inverse, the fixed sequences of the generators, curves at and beyond their ends, and slerp.
 * Results of longer float calculations are compared within a tolerance, while the integer state of
 * a generator must match exactly.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <utility>

#include "qv-math/curve.hpp"
#include "qv-math/matrix.hpp"
#include "qv-math/random.hpp"

namespace {

using namespace qv_math;

TEST(Matrix, AppliesRowVectorsFromLeftToRight) {
    const Tf turn_and_move{{0, 0.70710678f, 0, 0.70710678f}, {10, 0, 0}};  // a quarter turn about y: z becomes x
    const M4 matrix = M4::from(turn_and_move) * M4::scale({2, 2, 2});
    // The turn gives (3, 1, 0), the move (13, 1, 0) and the scale (26, 2, 0). Scaling first would
    // end at x = 16.
    const V3 p = matrix.point({0, 1, 3});
    EXPECT_NEAR(p.x, 26, 1e-4f);
    EXPECT_NEAR(p.y, 2, 1e-4f);
    EXPECT_NEAR(p.z, 0, 1e-4f);
}

TEST(Matrix, InverseUndoesAnyMatrixThatHasOne) {
    const M4 matrix{{{2, 1, -1, 0.5f}, {1, 3, 1, 2}, {1, -2, 4, 1}, {5, -6, 7, 1}}};  // a 0 would hide a wrong sign
    const M4 product = matrix * matrix.inverse();
    for (int row = 0; row < 4; ++row) {
        for (int column = 0; column < 4; ++column) {
            const V4 c = product.column(column);
            const float values[] = {c.x, c.y, c.z, c.w};
            EXPECT_NEAR(values[row], row == column ? 1 : 0, 1e-5f) << row << " " << column;
        }
    }
    EXPECT_EQ((M4{{{}, {}, {}, {}}}.inverse()), M4{});
}

// (123456789 * 31415821 + 1) modulo 2^30 is 255991826.
TEST(Random, DrawsTheRacesKnownNumbers) {
    Random random;
    EXPECT_EQ(random.next_bits(), 255991826u);
    // This draws again, so it reads the second state; the first would give about 0.2384.
    EXPECT_NEAR(random.next(), 0.24708f, 1e-5f);
    ModeRandom mode{0};
    EXPECT_FLOAT_EQ(mode.next(), static_cast<float>(1013904223 >> 8) / 16777216);
}

TEST(Curve, RunsStraightBetweenItsSamplesAndHoldsAtBothEnds) {
    const Curve curve({1, 3, 2}, 10, 2);
    EXPECT_FLOAT_EQ(curve.eval(-1), 2);
    // The samples lie 5 apart, so 2.5 is halfway from 1 to 3; that gives 2, and the scale of 2
    // makes it 4.
    EXPECT_FLOAT_EQ(curve.eval(2.5f), 4);
    EXPECT_FLOAT_EQ(curve.eval(5), 6);
    EXPECT_FLOAT_EQ(curve.eval(11), 4);
    EXPECT_FLOAT_EQ(Curve().eval(3), 0);
}

TEST(Quaternion, SlerpTurnsEvenlyTheShorterWay) {
    const auto about_y = [](float angle) { return Quat{0, std::sin(angle / 2), 0, std::cos(angle / 2)}; };
    // The negated quaternion of about_y(1.0f): the same orientation, but slerp must flip its sign
    // to go the shorter way.
    const Quat same_turn{0, -std::sin(0.5f), 0, -std::cos(0.5f)};
    // A quarter of the way from 0.2 to 1.0 is 0.4. The last case mixes equal orientations, where
    // the angle is 0.
    const std::pair<Quat, Quat> cases[] = {{slerp(about_y(0.2f), about_y(1.0f), 0.25f), about_y(0.4f)},
                                           {slerp(about_y(0.2f), same_turn, 0.25f), about_y(0.4f)},
                                           {slerp(about_y(0.2f), about_y(0.2f), 0.7f), about_y(0.2f)}};
    for (const auto& [mixed, expected] : cases) {
        EXPECT_NEAR(mixed.y, expected.y, 1e-6f);
        EXPECT_NEAR(mixed.w, expected.w, 1e-6f);
    }
}

}  // namespace
