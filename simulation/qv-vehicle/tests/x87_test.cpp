/*
 * Checks that the x87 functions reproduce the results of that floating point unit, down to the
 * last bit where it matters. Fixed bit patterns pin known results, the platform's double functions
 * confirm the general precision, and the X80 values, pairs of a high and a low double, serve as
 * reference for the shorter float calculations. The rest covers infinities, signed zeros and ties
 * in rounding.
 */
#include "qv-vehicle/x87.hpp"

#include <gmock/gmock.h>

#include <bit>
#include <cmath>
#include <cstdint>
#include <limits>
#include <random>

namespace qv_vehicle {
namespace {

constexpr float infinity = std::numeric_limits<float>::infinity();

std::uint32_t bits(float value) {
    return std::bit_cast<std::uint32_t>(value);
}

// Values where a plain double computation, rounded to float, gives another bit pattern.
TEST(X87, GivesTheUnitsBitsWhereTheyAreNotTheNearestOnes) {
    // The degrees factor used further down, 57.2957763671875, is slightly below 180 / pi. Times pi
    // it gives 179.99999, which rounds to the float under 180.
    EXPECT_EQ(bits(x87::acos_deg(-1)), 0x4333ffffu);     // 179.99998
    EXPECT_EQ(bits(x87::atan2_deg(1, 1)), 0x4233ffffu);  // 44.999996
    EXPECT_EQ(bits(x87::exp(10)), 0x46ac14efu);
    EXPECT_EQ(bits(x87::exp(-7.3f)), 0x3a31169fu);
    EXPECT_EQ(bits(x87::sin(3.1415927f)), 0xb3bbbd2eu);
}

// The platform's double functions are good to far more digits than a float has.
TEST(X87, AgreesWithThePlatformToAFloatsPrecision) {
    for (float x = -20; x <= 20; x += 0.37f) {
        EXPECT_FLOAT_EQ(x87::sin(x), static_cast<float>(std::sin(static_cast<double>(x)))) << x;
        EXPECT_FLOAT_EQ(x87::cos(x), static_cast<float>(std::cos(static_cast<double>(x)))) << x;
        EXPECT_FLOAT_EQ(x87::sin_mul(x, 3), static_cast<float>(3 * std::sin(static_cast<double>(x)))) << x;
        // Compared as a ratio, because the values run from about e^-20 to e^20 and one absolute
        // tolerance could not fit both ends.
        EXPECT_NEAR(x87::exp(x) / std::exp(static_cast<double>(x)), 1, 2e-6) << x;
        for (const float y : {-3.0f, -0.01f, 0.5f, 40.0f}) {
            const auto angle = x87::X80::atan2({y}, {x});
            EXPECT_DOUBLE_EQ(angle.hi + angle.lo, std::atan2(static_cast<double>(y), static_cast<double>(x))) << x;
        }
        const float share = x / 20;
        EXPECT_NEAR(x87::acos(share), std::acos(static_cast<double>(share)), 1e-15) << share;
        EXPECT_NEAR(x87::asin(share), std::asin(static_cast<double>(share)), 1e-15) << share;
    }
}

// Most floats come from a shorter calculation than the extended values.
TEST(X87, GivesTheExtendedValueRounded) {
    using x87::X80;
    const X80 degrees = {57.2957763671875};
    // Seeded by default, so a failure comes back on the next run.
    std::minstd_rand random;
    for (int i = 0; i < 5000; ++i) {
        const float x = std::uniform_real_distribution(-50.0f, 50.0f)(random);
        const float y = std::uniform_real_distribution(-1.0f, 1.0f)(random);
        EXPECT_EQ(x87::sin(x), X80::sin({x}).to_f32()) << x;
        EXPECT_EQ(x87::cos(x), X80::cos({x}).to_f32()) << x;
        EXPECT_EQ(x87::sin_mul(x, y), X80::mul(X80::sin({x}), {y}).hi) << x << " " << y;
        EXPECT_EQ(x87::atan2_deg(y, x), X80::mul(X80::atan2({y}, {x}), degrees).hi) << y << " " << x;
        EXPECT_EQ(x87::acos_deg(y), X80::mul({x87::acos(y)}, degrees).hi) << y;
    }
}

TEST(X87, HasAnAnswerAtTheEdges) {
    constexpr double pi = 3.141592653589793;
    EXPECT_EQ(x87::X80::atan2({0.0}, {-1}).hi, pi);
    // The sign of a zero y picks the side of the cut: pi or -pi.
    EXPECT_EQ(x87::X80::atan2({-0.0}, {-1}).hi, -pi);
    EXPECT_EQ(x87::X80::atan2({0.0}, {1}).hi, 0);
    EXPECT_EQ(x87::X80::atan2({1}, {0}).hi, pi / 2);
    // -0.0 == 0 holds, so only the sign bit can tell them apart.
    EXPECT_TRUE(std::signbit(x87::sin(-0.0f)));
    EXPECT_EQ(x87::acos_deg(1), 0);
    EXPECT_EQ(x87::exp(0), 1);
    EXPECT_EQ(x87::exp(1000), infinity);
    EXPECT_EQ(x87::exp(-1000), 0);

    EXPECT_TRUE(std::isnan(x87::acos_deg(1.01f)));
    // Differs from std::atan2, which answers pi / 4 here.
    EXPECT_TRUE(std::isnan(x87::X80::atan2({infinity}, {infinity}).hi));
    EXPECT_TRUE(std::isnan(x87::sin(infinity)));
    EXPECT_TRUE(std::isnan(x87::cos(-infinity)));
    // The cosine of infinity is NaN, so both comparisons fail, even against bounds that a real
    // cosine would meet.
    EXPECT_FALSE(x87::cos_gt(infinity, -2) || x87::cos_lt(infinity, 2));
    EXPECT_TRUE(x87::cos_gt(1, 0.54f) && x87::cos_lt(1, 0.55f));
}

// 1 + 2^-24 lies halfway between two floats.
TEST(X87, TheLowPartDecidesBetweenTwoFloats) {
    const double halfway = 1 + 0x1p-24;
    const float next = 1 + 0x1p-23f;
    // A bare tie goes to the even neighbour, 1. A low part of 1e-20 is too small to show in the
    // high double, yet it tips the result upwards.
    EXPECT_EQ((x87::X80{halfway, 0}.to_f32()), 1);
    EXPECT_EQ((x87::X80{halfway, 1e-20}.to_f32()), next);
    // Halfway between the next two floats, where the even one is the upper; the negative low part
    // pulls the result down.
    EXPECT_EQ((x87::X80{halfway + 0x1p-23, -1e-20}.to_f32()), next);
}

}  // namespace
}  // namespace qv_vehicle
