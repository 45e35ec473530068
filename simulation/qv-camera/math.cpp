/*
 * Holds the cameras' arithmetic on angles, vectors, bases and quaternions. A basis gives an
 * orientation as three axes, and from_basis and basis_of lead from that form to quaternions and
 * back. No state is kept, and a zero vector or quaternion is caught before its length would be
 * divided by.
 */
#include "qv-camera/math.hpp"

namespace qv_camera::math {

using qv_math::cosine;
using qv_math::cross;
using qv_math::dot;
using qv_math::sine;

float wrapped(float angle) {
    if (!std::isfinite(angle)) return 0;
    angle = std::fmod(angle, two_pi);
    if (angle < 0) angle += two_pi;
    // A tiny negative angle plus two_pi can round to exactly two_pi; this makes it 0, so that the
    // result stays below two_pi.
    return angle < two_pi ? angle : angle - two_pi;
}

// One correction is enough for a turn between -two_pi and two_pi: 6.0 - 0.2 = 5.8 becomes about
// -0.48.
float wrapped_once(float turn) {
    if (turn < -pi) return turn + two_pi;
    if (turn > pi) return turn - two_pi;
    return turn;
}

// Rodrigues' formula. The axis is not normalised here, so another length than 1 would distort the
// result.
V3 turned(const V3& v, const V3& axis, float angle) {
    const float c = cosine(angle), s = sine(angle);
    return v * c + cross(axis, v) * s + axis * (dot(axis, v) * (1 - c));
}

Basis turned(const Basis& basis, const V3& axis, float angle) {
    return {turned(basis.side, axis, angle), turned(basis.up, axis, angle), turned(basis.forward, axis, angle)};
}

V3 normalised(const V3& v) {
    const float squared = length_squared(v);
    return squared == 0 ? V3{} : v * (1 / std::sqrt(squared));
}

Basis looking(const V3& direction) {
    const V3 forward = normalised(direction);
    const V3 side = normalised(cross(world_up, forward));
    return {side, cross(forward, side), forward};
}

Quat normalised(const Quat& q) {
    const float squared = q.x * q.x + q.y * q.y + q.z * q.z + q.w * q.w;
    if (squared == 0) return {};
    const float scale = 1 / std::sqrt(squared);
    return {q.x * scale, q.y * scale, q.z * scale, q.w * scale};
}

// Divides by the quaternion's largest part. It answers for any nine numbers, such as the zeros of a view straight down.
Quat from_basis(const Basis& basis) {
    const auto& [side, up, forward] = basis;
    const float trace = side.x + up.y + forward.z;
    if (trace > 0) {
        const float r = std::sqrt(trace + 1), s = 2 * r;
        return normalised(Quat{(up.z - forward.y) / s, (forward.x - side.z) / s, (side.y - up.x) / s, r / 2});
    }
    // A straight-down view from looking() has trace 0 and lands here: s = 2 gives (0.5, 0, 0,
    // 0.5), normalised a quarter turn about x.
    if (side.x >= up.y && side.x >= forward.z) {
        const float s = 2 * std::sqrt(1 + side.x - up.y - forward.z);
        return normalised(Quat{s / 4, (side.y + up.x) / s, (side.z + forward.x) / s, (up.z - forward.y) / s});
    }
    if (up.y >= forward.z) {
        const float s = 2 * std::sqrt(1 + up.y - side.x - forward.z);
        return normalised(Quat{(side.y + up.x) / s, s / 4, (up.z + forward.y) / s, (forward.x - side.z) / s});
    }
    const float s = 2 * std::sqrt(1 + forward.z - side.x - up.y);
    return normalised(Quat{(side.z + forward.x) / s, (up.z + forward.y) / s, s / 4, (side.y - up.x) / s});
}

Basis basis_of(const Quat& q) {
    const qv_math::M3 turn = q.matrix();
    return {turn.col(0), turn.col(1), turn.col(2)};
}

}  // namespace qv_camera::math
