#pragma once

#include <array>
#include <cstddef>
#include <span>

#include "qv-math/math.hpp"

// Matrices of four rows, as the picture needs them.
namespace qv_math {

struct V4 {
    float x = 0, y = 0, z = 0, w = 0;

    bool operator==(const V4&) const = default;
};

constexpr V4 operator+(const V4& a, const V4& b) {
    return {a.x + b.x, a.y + b.y, a.z + b.z, a.w + b.w};
}
constexpr V4 operator*(const V4& a, float s) {
    return {a.x * s, a.y * s, a.z * s, a.w * s};
}
constexpr float dot(const V4& a, const V4& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w;
}

// Applied to row vectors: p' = p * M, so the translation stands in the last row and a * b applies a first. In memory it
// is what a shader calls a mat4x4 and multiplies from the left: M * p.
struct M4 {
    V4 rows[4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};

    bool operator==(const M4&) const = default;
    V4 column(int index) const;  // 0 to 3
    M4 transposed() const;

    // The inverse, or the identity for a matrix that has none.
    M4 inverse() const;

    V3 point(const V3& p) const;      // moved and turned, not divided by w
    V3 direction(const V3& d) const;  // turned only
    V4 project(const V3& p) const;    // with w, for a projection

    static M4 from(const Tf& transform);
    static M4 from_axes(const V3& x, const V3& y, const V3& z, const V3& origin);
    static M4 turn_about_x(float angle);  // radians; y towards z
    static M4 turn_about_y(float angle);  // z towards x
    static M4 scale(const V3& factors);
    static M4 translation(const V3& offset);

    std::span<const std::byte> bytes() const { return std::as_bytes(std::span(rows)); }  // for a uniform buffer
};

constexpr V4 operator*(const V4& v, const M4& m) {
    return m.rows[0] * v.x + m.rows[1] * v.y + m.rows[2] * v.z + m.rows[3] * v.w;
}
M4 operator*(const M4& a, const M4& b);  // applies a first

}  // namespace qv_math
