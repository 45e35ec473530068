/*
 * Builds, combines and inverts the 4 x 4 matrices that carry points and directions as row vectors.
 * The named constructors all go through from_axes, which puts the images of the three axes into
 * the first rows and the origin into the last. Points and directions differ only in the w they
 * enter with, and that decides whether the last row counts.
 */
#include "qv-math/matrix.hpp"

#include "qv-base/fatal.hpp"

namespace qv_math {

V4 M4::column(int index) const {
    const auto pick = [&](const V4& row) {
        switch (index) {
            case 0: return row.x;
            case 1: return row.y;
            case 2: return row.z;
            case 3: return row.w;
            default: bad_axis(index);
        }
    };
    return {pick(rows[0]), pick(rows[1]), pick(rows[2]), pick(rows[3])};
}

M4 M4::transposed() const {
    return {{column(0), column(1), column(2), column(3)}};
}

// By cofactors of the 2 x 2 minors of the upper and the lower two rows.
M4 M4::inverse() const {
    // The s minors come from rows a and b, the c minors from rows c and d. Determinant and
    // cofactors share them, so a changed sign or index here spoils both.
    const V4 &a = rows[0], &b = rows[1], &c = rows[2], &d = rows[3];
    const float s0 = a.x * b.y - b.x * a.y, s1 = a.x * b.z - b.x * a.z, s2 = a.x * b.w - b.x * a.w;
    const float s3 = a.y * b.z - b.y * a.z, s4 = a.y * b.w - b.y * a.w, s5 = a.z * b.w - b.z * a.w;
    const float c0 = c.x * d.y - d.x * c.y, c1 = c.x * d.z - d.x * c.z, c2 = c.x * d.w - d.x * c.w;
    const float c3 = c.y * d.z - d.y * c.z, c4 = c.y * d.w - d.y * c.w, c5 = c.z * d.w - d.z * c.w;
    const float determinant = s0 * c5 - s1 * c4 + s2 * c3 + s3 * c2 - s4 * c1 + s5 * c0;
    // Overflow or NaN among the elements shows up in the determinant too, and gets the same answer
    // as a singular matrix: the default rows.
    if (determinant == 0 || !std::isfinite(determinant)) return {};
    const float f = 1 / determinant;
    return {{
        V4{b.y * c5 - b.z * c4 + b.w * c3, -a.y * c5 + a.z * c4 - a.w * c3, d.y * s5 - d.z * s4 + d.w * s3,
           -c.y * s5 + c.z * s4 - c.w * s3} * f,
        V4{-b.x * c5 + b.z * c2 - b.w * c1, a.x * c5 - a.z * c2 + a.w * c1, -d.x * s5 + d.z * s2 - d.w * s1,
           c.x * s5 - c.z * s2 + c.w * s1} * f,
        V4{b.x * c4 - b.y * c2 + b.w * c0, -a.x * c4 + a.y * c2 - a.w * c0, d.x * s4 - d.y * s2 + d.w * s0,
           -c.x * s4 + c.y * s2 - c.w * s0} * f,
        V4{-b.x * c3 + b.y * c1 - b.z * c0, a.x * c3 - a.y * c1 + a.z * c0, -d.x * s3 + d.y * s1 - d.z * s0,
           c.x * s3 - c.y * s1 + c.z * s0} * f,
    }};
}

V3 M4::point(const V3& p) const {
    const V4 moved = project(p);
    return {moved.x, moved.y, moved.z};
}

V3 M4::direction(const V3& d) const {
    // With w = 0 the last row drops out, so no translation is added.
    const V4 turned = V4{d.x, d.y, d.z, 0} * *this;
    return {turned.x, turned.y, turned.z};
}

V4 M4::project(const V3& p) const {
    return V4{p.x, p.y, p.z, 1} * *this;
}

M4 M4::from(const Tf& transform) {
    // Tf multiplies column vectors, so the columns of its rotation become the rows here.
    const M3 turn = transform.q.matrix();
    return from_axes(turn.col(0), turn.col(1), turn.col(2), transform.p);
}

M4 M4::from_axes(const V3& x, const V3& y, const V3& z, const V3& origin) {
    return {{{x.x, x.y, x.z, 0}, {y.x, y.y, y.z, 0}, {z.x, z.y, z.z, 0}, {origin.x, origin.y, origin.z, 1}}};
}

M4 M4::turn_about_x(float angle) {
    const float c = cosine(angle), s = sine(angle);
    // At a quarter turn c is 0 and s is 1, so the y axis lands on z and z on -y.
    return from_axes({1, 0, 0}, {0, c, s}, {0, -s, c}, {});
}

M4 M4::turn_about_y(float angle) {
    const float c = cosine(angle), s = sine(angle);
    // Here a quarter turn takes z to x and x to -z.
    return from_axes({c, 0, -s}, {0, 1, 0}, {s, 0, c}, {});
}

M4 M4::scale(const V3& factors) {
    return from_axes({factors.x, 0, 0}, {0, factors.y, 0}, {0, 0, factors.z}, {});
}

M4 M4::translation(const V3& offset) {
    return from_axes({1, 0, 0}, {0, 1, 0}, {0, 0, 1}, offset);
}

M4 operator*(const M4& a, const M4& b) {
    // Each row of a is itself a row vector sent through b, hence p * (a * b) equals (p * a) * b.
    return {{a.rows[0] * b, a.rows[1] * b, a.rows[2] * b, a.rows[3] * b}};
}

}  // namespace qv_math
