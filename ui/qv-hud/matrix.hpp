#pragma once

#include <cmath>

namespace qv_hud {

struct Point {
    float x = 0, y = 0;

    bool operator==(const Point&) const = default;
};

// Moves, turns, scales and skews flat pictures: x' = a x + c y + tx, y' = b x + d y + ty.
struct Matrix {
    float a = 1, b = 0, c = 0, d = 1, tx = 0, ty = 0;

    bool operator==(const Matrix&) const = default;

    Point operator()(const Point& p) const { return {a * p.x + c * p.y + tx, b * p.x + d * p.y + ty}; }

    float determinant() const { return a * d - b * c; }
    float scale() const { return std::sqrt(std::abs(determinant())); }  // by how much lengths grow, on average

    // The same for content whose unit is `unit` pixels long: 1/20 for outlines in twips.
    Matrix with_unit(float unit) const { return {a * unit, b * unit, c * unit, d * unit, tx, ty}; }

    // The way back. The determinant must not be 0.
    Matrix inverse() const {
        const float k = 1 / determinant();
        return {d * k, -b * k, -c * k, a * k, (c * ty - d * tx) * k, (b * tx - a * ty) * k};
    }
};

// Applies `inner` first.
inline Matrix operator*(const Matrix& outer, const Matrix& inner) {
    const Point moved = outer({inner.tx, inner.ty});
    return {outer.a * inner.a + outer.c * inner.b,
            outer.b * inner.a + outer.d * inner.b,
            outer.a * inner.c + outer.c * inner.d,
            outer.b * inner.c + outer.d * inner.d,
            moved.x,
            moved.y};
}

}  // namespace qv_hud
