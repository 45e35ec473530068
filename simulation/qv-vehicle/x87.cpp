#include "qv-vehicle/x87.hpp"

#include <cmath>
#include <cstdint>
#include <limits>
#include <optional>

#include "qv-base/numbers.hpp"
#include "qv-math/units.hpp"

namespace qv_vehicle::x87 {

namespace {

// Arithmetic on sums of two doubles. `fast_sum` needs |a| >= |b|; `sum` and `product` of two doubles are exact.

X80 fast_sum(double a, double b) {
    const double s = a + b;
    return {s, b - (s - a)};
}

X80 sum(double a, double b) {
    const double s = a + b;
    const double v = s - a;
    return {s, (a - (s - v)) + (b - v)};
}

// The upper half of a double's digits, so that products of halves are exact.
double upper_half(double a) {
    const double scaled = a * 134217729.0;  // 2^27 + 1
    return scaled - (scaled - a);
}

// By halves and not with std::fma, which some run-time libraries get wrong.
X80 product(double a, double b) {
    const double p = a * b;
    const double a1 = upper_half(a), a2 = a - a1;
    const double b1 = upper_half(b), b2 = b - b1;
    return {p, ((a1 * b1 - p) + a1 * b2 + a2 * b1) + a2 * b2};
}

X80 operator-(const X80& a) {
    return {-a.hi, -a.lo};
}

X80 operator+(const X80& a, const X80& b) {
    const X80 high = sum(a.hi, b.hi);
    const X80 low = sum(a.lo, b.lo);
    const X80 folded = fast_sum(high.hi, high.lo + low.hi);
    return fast_sum(folded.hi, folded.lo + low.lo);
}

X80 operator-(const X80& a, const X80& b) {
    return a + -b;
}

X80 operator*(const X80& a, const X80& b) {
    const X80 p = product(a.hi, b.hi);
    return fast_sum(p.hi, p.lo + a.hi * b.lo + a.lo * b.hi);
}

X80 operator/(const X80& a, const X80& b) {
    const double q1 = a.hi / b.hi;
    X80 rest = a - b * X80{q1};
    const double q2 = (rest.hi + rest.lo) / b.hi;
    rest = rest - b * X80{q2};
    const double q3 = (rest.hi + rest.lo) / b.hi;
    return sum(q1, q2) + X80{q3};
}

// To 64 significant bits, ties to even.
X80 rounded(const X80& x) {
    if (x.hi == 0 || !std::isfinite(x.hi)) return x;
    const auto [s, t] = fast_sum(x.hi, x.lo);
    int exponent = std::ilogb(s);
    const bool below_power_of_two =
        t != 0 && std::signbit(t) != std::signbit(s) && std::scalbn(1.0, exponent) == std::abs(s);
    if (below_power_of_two) --exponent;
    const int last_place = exponent - 63;
    return fast_sum(s, std::scalbn(std::rint(std::scalbn(t, -last_place)), last_place));
}

X80 not_a_number() {
    return {std::numeric_limits<double>::quiet_NaN()};
}

X80 rounded_cosine(double x) {
    return std::isfinite(x) ? rounded(sincos(x).cosine) : not_a_number();
}

// sqrt(1 - x^2): the other side of the triangle with the hypotenuse 1.
X80 other_side(double x) {
    const X80 squared = product(x + 1, 1 - x);
    const double root = std::sqrt(squared.hi);
    if (!(squared.hi > 0)) return {root};
    const X80 root_squared = product(root, root);
    const double rest = ((squared.hi - root_squared.hi) - root_squared.lo) + squared.lo;
    return fast_sum(root, rest / (2 * root));
}

// Good to about 50 bits; neither is 0.
double approximate_atan2(double y, double x) {
    double tangent = std::fmin(std::abs(y), std::abs(x)) / std::fmax(std::abs(y), std::abs(x));
    for (int halving = 0; halving < 2; ++halving) tangent /= std::sqrt(tangent * tangent + 1) + 1;

    const double z = -(tangent * tangent);
    double series = 0;
    for (int n = 23; n >= 1; n -= 2) series = series * z + 1.0 / n;

    double angle = 4 * tangent * series;
    if (std::abs(x) < std::abs(y)) angle = 1.5707963267948966 - angle;
    if (x < 0) angle = 3.141592653589793 - angle;
    return std::copysign(angle, y);
}

// Most results need no more than the platform's own functions: they are good to far more than 40 bits, and if all
// numbers that close round to the same float, it is the right one. Nothing when they do not, or for 0.
std::optional<float> certain(double estimate) {
    const double doubt = std::abs(estimate) * 0x1p-40;
    const float lowest = static_cast<float>(estimate - doubt);
    return estimate != 0 && lowest == static_cast<float>(estimate + doubt) ? std::optional(lowest) : std::nullopt;
}

// Near the zeros of sine and cosine, and after many turns, the x87 unit's own pi shows.
std::optional<float> certain_wave(double angle, double wave, double factor = 1) {
    return std::abs(angle) < 1024 && std::abs(wave) > 0x1p-10 ? certain(wave * factor) : std::nullopt;
}

constexpr X80 pi = {3.141592653589793, 1.2246467991473532e-16};
constexpr X80 half_pi = {1.5707963267948966, 6.123233995736766e-17};
constexpr double degrees_per_radian = qv_math::game_units::degrees_per_radian;

}  // namespace

float X80::to_f32() const {
    const float nearest = static_cast<float>(hi);
    const double rest = hi - nearest;
    if (lo == 0 || rest == 0 || !std::isfinite(nearest)) return nearest;

    // `hi` may lie halfway between two floats; then the low part decides.
    const float infinity = std::numeric_limits<float>::infinity();
    const float next = std::nextafter(nearest, rest > 0 ? infinity : -infinity);
    const bool halfway = std::abs(rest) == std::abs(static_cast<double>(next) - nearest) / 2;
    return halfway && (lo > 0) == (rest > 0) ? next : nearest;
}

X80 X80::add(const X80& a, const X80& b) {
    return {(a + b).to_f32()};
}
X80 X80::sub(const X80& a, const X80& b) {
    return {(a - b).to_f32()};
}
X80 X80::mul(const X80& a, const X80& b) {
    return {(a * b).to_f32()};
}
X80 X80::div(const X80& a, const X80& b) {
    return {(a / b).to_f32()};
}

SinCos sincos(double angle) {
    if (std::abs(angle) >= 1048576) return {{std::sin(angle)}, {std::cos(angle)}};

    // Take away quarter turns, with the 66 bits of pi that the x87 unit has.
    constexpr double quarter_high = 1686629713 * 0x1p-30;
    constexpr double quarter_low = 2242054355 * 0x1p-65;
    const double quarters = std::round(angle * 0.6366197723675814);
    const X80 r = X80{angle} - product(quarters, quarter_high) - product(quarters, quarter_low);

    const X80 r_squared = r * r;
    X80 sine = r, sine_term = r;
    X80 cosine = {1}, cosine_term = {1};
    for (int i = 1; i <= 17; ++i) {
        cosine_term = cosine_term * r_squared / X80{-(2.0 * i - 1) * (2 * i)};
        sine_term = sine_term * r_squared / X80{-2.0 * i * (2 * i + 1)};
        cosine = cosine + cosine_term;
        sine = sine + sine_term;
    }

    switch (qv_base::to_int<std::int64_t>(quarters) & 3) {
        case 0:
            return {sine, cosine};
        case 1:
            return {cosine, -sine};
        case 2:
            return {-sine, -cosine};
        default:
            return {-cosine, sine};
    }
}

X80 X80::sin(const X80& x) {
    if (!std::isfinite(x.hi)) return not_a_number();
    return x.hi == 0 ? x : rounded(sincos(x.hi + x.lo).sine);
}

X80 X80::cos(const X80& x) {
    return rounded_cosine(x.hi + x.lo);
}

X80 X80::tan(const X80& x) {
    const auto [sine, cosine] = sincos(x.hi + x.lo);
    return rounded(sine / cosine);
}

X80 X80::atan2(const X80& y, const X80& x) {
    const double sign = std::copysign(1.0, y.hi);
    if (y.hi == 0) return std::signbit(x.hi) ? rounded({sign * pi.hi, sign * pi.lo}) : X80{y.hi};
    if (std::isnan(y.hi) || std::isnan(x.hi)) return not_a_number();
    if (x.hi == 0) return rounded({sign * half_pi.hi, sign * half_pi.lo});

    const double angle = approximate_atan2(y.hi, x.hi);
    if (!std::isfinite(y.hi) || !std::isfinite(x.hi)) return {angle};

    // What is left between the approximation and (x, y), as the tangent of a tiny angle.
    const auto [sine, cosine] = sincos(angle);
    const X80 correction = (y * cosine - x * sine) / (x * cosine + y * sine);
    return rounded(X80{angle} + correction);
}

X80 X80::f2xm1(const X80& x) {
    const X80 y = x * X80{0.6931471805599453, 2.3190468138462996e-17};  // ln 2
    X80 series, term = {1};
    for (int k = 1; k <= 34; ++k) {
        term = term * y / X80{static_cast<double>(k)};
        series = series + term;
    }
    return rounded(series);
}

float sin(float x) {
    const auto quick = certain_wave(x, std::sin(static_cast<double>(x)));
    return quick ? *quick : X80::sin({x}).to_f32();
}
float cos(float x) {
    const auto quick = certain_wave(x, std::cos(static_cast<double>(x)));
    return quick ? *quick : X80::cos({x}).to_f32();
}
float sin_mul(float a, float b) {
    const auto quick = certain_wave(a, std::sin(static_cast<double>(a)), b);
    return quick ? *quick : (X80::sin({a}) * X80{b}).to_f32();
}
bool cos_gt(float a, float b) {
    return X80::gt(rounded_cosine(a), {b});
}
bool cos_lt(float a, float b) {
    return X80::lt(rounded_cosine(a), {b});
}

double acos(float x) {
    const X80 angle = X80::atan2(other_side(x), {x});
    return angle.hi + angle.lo;
}

double asin(float x) {
    const X80 angle = X80::atan2({x}, other_side(x));
    return angle.hi + angle.lo;
}

float acos_deg(float x) {
    const auto quick = certain(std::acos(static_cast<double>(x)) * degrees_per_radian);
    return quick ? *quick : product(acos(x), degrees_per_radian).to_f32();
}

float atan2_deg(float y, float x) {
    const auto quick = certain(std::atan2(static_cast<double>(y), static_cast<double>(x)) * degrees_per_radian);
    return quick ? *quick : (X80::atan2({y}, {x}) * X80{degrees_per_radian}).to_f32();
}

float exp(float x) {
    const float exponent = (X80{x} * X80::log2e()).to_f32();
    const float whole = std::rint(exponent);
    const float fraction = exponent - whole;
    const X80 significand = X80::add(X80::f2xm1({fraction}), {1});
    return static_cast<float>(std::scalbn(significand.hi, qv_base::to_int<std::int32_t>(whole)));
}

}  // namespace qv_vehicle::x87
