/*
 * Small vector arithmetic on points, a box that grows around them, and a way to append a point to
 * binary output.
 */
#pragma once

#include <algorithm>
#include <array>
#include <cmath>

#include "writers/bytes.hpp"

namespace demo {

using Point = std::array<float, 3>;  // x, y, z in metres; y is up

inline Point operator+(const Point& a, const Point& b) {
    return {a[0] + b[0], a[1] + b[1], a[2] + b[2]};
}
inline Point operator-(const Point& a, const Point& b) {
    return {a[0] - b[0], a[1] - b[1], a[2] - b[2]};
}
// The factor stands on the left only; there is no overload for a point times a number.
inline Point operator*(float factor, const Point& a) {
    return {factor * a[0], factor * a[1], factor * a[2]};
}
// The order matters: x cross y gives z, and y cross x gives -z.
inline Point cross(const Point& a, const Point& b) {
    return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
}
inline float length(const Point& a) {
    return std::hypot(a[0], a[1], a[2]);
}

// A box with its sides along the axes, by two opposite corners.
struct Box {
    Point low = {};
    Point high = {};

    // Only ever widens the box. From 0 to 2 on each axis, the point (3, 1, -1) moves high x to 3
    // and low z to -1.
    void include(const Point& point) {
        for (std::size_t axis = 0; axis < 3; ++axis) {
            low[axis] = std::min(low[axis], point[axis]);
            high[axis] = std::max(high[axis], point[axis]);
        }
    }
};

// Takes 12 bytes and does not align them.
inline ByteBuilder& append(ByteBuilder& out, const Point& point) {
    return out.f32(point[0]).f32(point[1]).f32(point[2]);
}

}  // namespace demo
