#pragma once

#include <cmath>
#include <optional>

// Vectors, rotations and boxes, in 32-bit floats: metres, seconds, radians, y up.
namespace qv_math {

[[noreturn]] void bad_axis(int axis);

struct V3 {
    float x = 0, y = 0, z = 0;

    float get(int axis) const {  // 0 to 2
        if (axis == 0) return x;
        if (axis == 1) return y;
        if (axis == 2) return z;
        bad_axis(axis);
    }

    bool operator==(const V3&) const = default;
    V3& operator+=(const V3& b) { return *this = {x + b.x, y + b.y, z + b.z}; }
    V3& operator-=(const V3& b) { return *this = {x - b.x, y - b.y, z - b.z}; }
};

constexpr V3 operator+(const V3& a, const V3& b) {
    return {a.x + b.x, a.y + b.y, a.z + b.z};
}
constexpr V3 operator-(const V3& a, const V3& b) {
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}
constexpr V3 operator-(const V3& a) {
    return {-a.x, -a.y, -a.z};
}
constexpr V3 operator*(const V3& a, float s) {
    return {a.x * s, a.y * s, a.z * s};
}
constexpr V3 operator*(float s, const V3& a) {
    return a * s;
}
constexpr V3 multiply(const V3& a, const V3& b) {
    return {a.x * b.x, a.y * b.y, a.z * b.z};
}  // component by component
constexpr float dot(const V3& a, const V3& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
constexpr V3 cross(const V3& a, const V3& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
constexpr float length_squared(const V3& a) {
    return dot(a, a);
}
inline float length(const V3& a) {
    return std::sqrt(length_squared(a));
}
constexpr V3 min(const V3& a, const V3& b) {
    return {a.x < b.x ? a.x : b.x, a.y < b.y ? a.y : b.y, a.z < b.z ? a.z : b.z};
}
constexpr V3 max(const V3& a, const V3& b) {
    return {a.x > b.x ? a.x : b.x, a.y > b.y ? a.y : b.y, a.z > b.z ? a.z : b.z};
}

// Sine and cosine of the same last digit on every machine: the libraries differ only far behind a float's digits.
inline float sine(float angle) {
    return static_cast<float>(std::sin(static_cast<double>(angle)));
}
inline float cosine(float angle) {
    return static_cast<float>(std::cos(static_cast<double>(angle)));
}

// The value at that share of the way from a to b; a share outside 0 to 1 lies beyond them.
template <typename T>
constexpr T mix(const T& a, const T& b, float share) {
    return a + (b - a) * share;
}

// The direction of v, or `fallback` where v is too short to have one.
inline V3 direction_or(const V3& v, const V3& fallback) {
    const float squared = length_squared(v);
    return squared > 1e-24f ? v * (1.0f / std::sqrt(squared)) : fallback;
}

// The unit normal of a triangle, on the side from which its corners run counter-clockwise.
inline V3 face_normal(const V3& a, const V3& b, const V3& c) {
    return direction_or(cross(b - a, c - a), {1, 0, 0});
}

// A unit vector at right angles to the unit vector n, the same for the same n.
V3 tangent_of(const V3& n);

struct M3 {
    V3 rows[3];

    V3 col(int index) const { return {rows[0].get(index), rows[1].get(index), rows[2].get(index)}; }  // 0 to 2
    M3 mul_m(const M3& b) const;
    V3 operator*(const V3& v) const { return {dot(rows[0], v), dot(rows[1], v), dot(rows[2], v)}; }
    M3 transposed() const { return {{col(0), col(1), col(2)}}; }
};

// An orientation: unit length wherever it is used to rotate.
struct Quat {
    float x = 0, y = 0, z = 0, w = 1;

    bool operator==(const Quat&) const = default;
    V3 rotate(const V3& v) const { return matrix() * v; }
    V3 rotate_inverse(const V3& v) const { return matrix().transposed() * v; }
    M3 matrix() const {
        return {{{1 - 2 * (y * y + z * z), 2 * (x * y - z * w), 2 * (x * z + y * w)},
                 {2 * (x * y + z * w), 1 - 2 * (x * x + z * z), 2 * (y * z - x * w)},
                 {2 * (x * z - y * w), 2 * (y * z + x * w), 1 - 2 * (x * x + y * y)}}};
    }
    Quat normalised() const;

    // The orientation after turning with the angular velocity `omega` (world space, rad/s) for `dt` seconds.
    Quat integrate(const V3& omega, float dt) const;
};

Quat operator*(const Quat& a, const Quat& b);  // turns by b first; not normalised

// The shorter way from a to b, turning evenly (spherical interpolation); t may lie outside 0 to 1.
Quat slerp(const Quat& a, const Quat& b, float t);

// A rigid transform from a local frame into the world: rotate, then move.
struct Tf {
    Quat q;
    V3 p;

    bool operator==(const Tf&) const = default;
    V3 apply(const V3& v) const { return q.rotate(v) + p; }
    V3 apply_inv(const V3& v) const { return q.rotate_inverse(v - p); }
    Tf mul(const Tf& b) const;  // applies b first
    Tf inverse() const;
};

Tf lerp(const Tf& a, const Tf& b, float t);  // evenly from place to place and from orientation to orientation

struct Aabb {
    V3 min, max;

    bool operator==(const Aabb&) const = default;
    V3 centre() const { return (min + max) * 0.5f; }
    V3 half_extents() const { return (max - min) * 0.5f; }
    Aabb widened(float margin) const {
        const V3 m{margin, margin, margin};
        return {min - m, max + m};
    }

    // Touching boxes overlap.
    bool overlaps(const Aabb& b) const {
        return min.x <= b.max.x && max.x >= b.min.x && min.y <= b.max.y && max.y >= b.min.y && min.z <= b.max.z &&
               max.z >= b.min.z;
    }

    Aabb united(const Aabb& b) const { return {qv_math::min(min, b.min), qv_math::max(max, b.max)}; }

    // The world box of this box carried by `tf`.
    Aabb transformed(const Tf& tf) const;

    // Where the ray origin + t * direction enters the box, for t in 0 .. t_max; 0 when it starts inside.
    std::optional<float> ray(const V3& origin, const V3& direction, float t_max) const;
};

}  // namespace qv_math
