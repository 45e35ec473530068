/*
 * Checks the curve functions on the CPU against numbers worked out by hand.
 */
#include "qv-render/curves.hpp"

#include <gmock/gmock.h>

using namespace qv_render;

TEST(Curves, HaveTheirKnownValues) {
    EXPECT_EQ(curves::gaussian_weights(0, -6, 6), std::vector<float>(13, 1));
    // Offsets -1 to 6 with both ends counted give 8 weights, not scaled to a sum of 1: exp(-1/2) =
    // 0.6065 first, 1 at offset 0, exp(-36/2) = 1.5e-8 last.
    const auto weights = curves::gaussian_weights(1, -1, 6);
    ASSERT_EQ(weights.size(), 8);
    EXPECT_NEAR(weights[0], 0.6065f, 1e-4);
    EXPECT_EQ(weights[1], 1);
    EXPECT_NEAR(weights[7], 1.5e-8f, 1e-9);

    EXPECT_FLOAT_EQ(curves::tone_curve(0.5f, 2, 0.5f, 2, 0.25f), 1);      // 2 * 0.25 / (0.25 + 0.25)
    EXPECT_FLOAT_EQ(curves::tone_curve(0.25f, 2, 0.5f, 2, 0.25f), 0.5f);  // half as bright as the pixel: half of it

    EXPECT_EQ(curves::encode_srgb(-0.5f), 0);
    EXPECT_NEAR(curves::encode_srgb(0.0031308f), 0.0404499f, 1e-6);
    EXPECT_NEAR(curves::encode_srgb(0.5f), 0.7353569f, 1e-6);
    EXPECT_FLOAT_EQ(curves::encode_srgb(1.5f), 1);
}
