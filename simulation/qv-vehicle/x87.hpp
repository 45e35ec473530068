#pragma once

// Sine, arctangent and their like, built from IEEE double arithmetic alone: the same bits on every machine, where the
// platform's own functions differ from one to the next. The vehicle model uses no others.
namespace qv_vehicle::x87 {

// A number with a 64-bit significand, held as the sum of two doubles of which `hi` is the nearest to the whole.
struct X80 {
    double hi = 0, lo = 0;

    // Rounded to float; the low part is 0.
    static X80 add(const X80& a, const X80& b);
    static X80 sub(const X80& a, const X80& b);
    static X80 mul(const X80& a, const X80& b);
    static X80 div(const X80& a, const X80& b);

    static bool gt(const X80& a, const X80& b) { return a.hi > b.hi || (a.hi == b.hi && a.lo > b.lo); }
    static bool lt(const X80& a, const X80& b) { return gt(b, a); }

    // Radians.
    static X80 sin(const X80& x);
    static X80 cos(const X80& x);
    static X80 tan(const X80& x);
    static X80 atan2(const X80& y, const X80& x);  // -pi to pi

    static X80 f2xm1(const X80& x);  // 2^x - 1, for x from -1 to 1
    static X80 log2e() { return {1.4426950408889634, 2.0383000842727483e-17}; }

    float to_f32() const;  // the nearest
};

struct SinCos {
    X80 sine, cosine;  // to about 100 bits
};
SinCos sincos(double angle);

// Angles in radians. What is infinite or not a number gives not-a-number, and its comparisons are false.
float sin(float x);
float cos(float x);
float sin_mul(float a, float b);  // sin(a) * b, rounded once
bool cos_gt(float a, float b);    // cos(a) > b, before any rounding to float
bool cos_lt(float a, float b);
double acos(float x);
double asin(float x);

// Degrees.
float acos_deg(float x);
float atan2_deg(float y, float x);

float exp(float x);

}  // namespace qv_vehicle::x87
