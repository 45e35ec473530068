/*
 * Does the longer calculations on rotations, rigid transforms and boxes. Turned, mixed and chained
 * orientations are brought back to unit length, because Quat::matrix gives a pure rotation only
 * for a unit quaternion. Boxes are carried through that matrix, and rays are clipped against a box
 * one axis at a time.
 */
#include "qv-math/math.hpp"

#include <algorithm>

#include "qv-base/fatal.hpp"

namespace qv_math {

void bad_axis(int axis) {
    qv_base::fatal_index("axis", static_cast<std::size_t>(axis), 3, std::source_location::current());
}

V3 tangent_of(const V3& n) {
    // Picks an axis that is not nearly parallel to n: where |n.x| is 0.57735 or more, |n.y| is at
    // most about 0.816, so the cross product keeps a usable length.
    const V3 across = std::abs(n.x) < 0.57735f ? V3{1, 0, 0} : V3{0, 1, 0};
    return direction_or(cross(n, across), {1, 0, 0});
}

M3 M3::mul_m(const M3& b) const {
    const M3 columns = b.transposed();
    // Row i of the product is row i of this matrix dotted with each column of b.
    return {{columns * rows[0], columns * rows[1], columns * rows[2]}};
}

Quat Quat::normalised() const {
    const float scale = 1.0f / std::sqrt(x * x + y * y + z * z + w * w);
    return {x * scale, y * scale, z * scale, w * scale};
}

Quat Quat::integrate(const V3& omega, float dt) const {
    const float half = dt * 0.5f;
    const Quat turned{
        x + half * (w * omega.x + z * omega.y - y * omega.z),
        y + half * (w * omega.y + x * omega.z - z * omega.x),
        z + half * (w * omega.z + y * omega.x - x * omega.y),
        w - half * (x * omega.x + y * omega.y + z * omega.z),
    };
    return turned.normalised();
}

Quat operator*(const Quat& a, const Quat& b) {
    return {
        a.w * b.x + a.x * b.w + a.y * b.z - a.z * b.y,
        a.w * b.y - a.x * b.z + a.y * b.w + a.z * b.x,
        a.w * b.z + a.x * b.y - a.y * b.x + a.z * b.w,
        a.w * b.w - a.x * b.x - a.y * b.y - a.z * b.z,
    };
}

Quat slerp(const Quat& a, const Quat& b, float t) {
    constexpr float nearly_parallel = 1e-5f;  // sine of the angle
    const float along = a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w;
    // Rounding can lift the product of two equal quaternions just above 1, where acos would give
    // NaN.
    const float angle = static_cast<float>(std::acos(std::min(std::abs(static_cast<double>(along)), 1.0)));
    const float span = sine(angle);

    float from = 1 - t, to = t;
    // Nearly equal orientations keep the linear weights; for equal ones the quotient would be 0 /
    // 0.
    if (!(span < nearly_parallel)) {
        from = sine((1 - t) * angle) / span;
        to = sine(t * angle) / span;
    }
    if (along < 0) to = -to;  // b and -b are the same orientation
    return Quat{a.x * from + b.x * to, a.y * from + b.y * to, a.z * from + b.z * to, a.w * from + b.w * to}
        .normalised();
}

Tf lerp(const Tf& a, const Tf& b, float t) {
    return {slerp(a.q, b.q, t), a.p + (b.p - a.p) * t};
}

Tf Tf::mul(const Tf& b) const {
    return {(q * b.q).normalised(), apply(b.p)};
}

Tf Tf::inverse() const {
    // The conjugate undoes the rotation only while q has unit length.
    return {{-q.x, -q.y, -q.z, q.w}, -q.rotate_inverse(p)};
}

Aabb Aabb::transformed(const Tf& tf) const {
    M3 spread = tf.q.matrix();
    // Half extents must add up whatever the direction of the turn; with signs kept, a quarter turn
    // could make one negative.
    for (V3& row : spread.rows) row = {std::abs(row.x), std::abs(row.y), std::abs(row.z)};
    const V3 middle = tf.apply(centre());
    const V3 half = spread * half_extents();
    return {middle - half, middle + half};
}

std::optional<float> Aabb::ray(const V3& origin, const V3& direction, float t_max) const {
    float enter = 0;
    float leave = t_max;
    for (int axis = 0; axis < 3; ++axis) {
        const float o = origin.get(axis);
        const float d = direction.get(axis);
        const float low = min.get(axis);
        const float high = max.get(axis);
        if (std::abs(d) < 1e-20f) {  // runs along this pair of sides
            if (o < low || o > high) return std::nullopt;
            continue;
        }
        const float inverse = 1.0f / d;
        const float to_high = (high - o) * inverse;
        const float to_low = (low - o) * inverse;
        // A ray from 0 along +x meets a box from 2 to 4 with enter = 2 and leave = 4; the next
        // axes can only narrow that span.
        enter = std::max(enter, std::min(to_high, to_low));
        leave = std::min(leave, std::max(to_high, to_low));
        if (enter > leave) return std::nullopt;
    }
    return enter;
}

}  // namespace qv_math
