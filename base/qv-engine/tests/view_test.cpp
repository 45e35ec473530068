/*
 * Checks that a wide screen keeps the usual width of view and loses height, that angle recovers
 * the field of view, and that a 0 by 0 size counts as square.
 */
#include "qv-engine/view.hpp"

#include <gtest/gtest.h>

namespace qv_engine::view {
namespace {

TEST(View, WideScreensSeeAsFarToTheSidesAndLessUpAndDown) {
    const float fov = 1.2f;
    const auto usual = extents(fov, aspect(1920, 1080), Keep::Vertical);
    const auto wide = extents(fov, 2, Keep::Horizontal);
    EXPECT_FLOAT_EQ(wide.width, usual.width);
    EXPECT_FLOAT_EQ(wide.height, wide.width / 2);
    EXPECT_FLOAT_EQ(angle(usual.height), fov);
    EXPECT_EQ(aspect(0, 0), 1);
}

}  // namespace
}  // namespace qv_engine::view
