/*
 * Turns rotation matrices and pairs of directions into unit quaternions. A forward and an up
 * direction first become three axes at right angles, which then go through the matrix conversion.
 */
#include "qv-driving/orientation.hpp"

#include <cmath>

namespace qv_driving {

using qv_math::M3;
using qv_math::Quat;
using qv_math::V3;

// Each way divides by one of the quaternion's parts; the largest one is taken.
Quat quat_from_m3(const M3& rotation) {
    const auto& [a, b, c] = rotation.rows;
    const float trace = a.x + b.y + c.z;
    // For a rotation, trace + 1 is four times the square of w, so s is 4w and more than 2 here:
    // nothing is divided by a small number.
    if (trace > 0) {
        const float s = 2 * std::sqrt(trace + 1);
        return Quat{(c.y - b.z) / s, (a.z - c.x) / s, (b.x - a.y) / s, s / 4}.normalised();
    }
    if (a.x > b.y && a.x > c.z) {
        const float s = 2 * std::sqrt(1 + a.x - b.y - c.z);
        return Quat{s / 4, (a.y + b.x) / s, (a.z + c.x) / s, (c.y - b.z) / s}.normalised();
    }
    if (b.y > c.z) {
        const float s = 2 * std::sqrt(1 + b.y - a.x - c.z);
        return Quat{(a.y + b.x) / s, s / 4, (b.z + c.y) / s, (a.z - c.x) / s}.normalised();
    }
    const float s = 2 * std::sqrt(1 + c.z - a.x - b.y);
    return Quat{(a.z + c.x) / s, (b.z + c.y) / s, s / 4, (b.x - a.y) / s}.normalised();
}

Quat frame_from_forward_up(const V3& forward, const V3& up) {
    const V3 z = direction_or(forward, {1, 0, 0});
    // Forward wins over up: forward (0, 0, 1) with up (0, 1, 1) gives x (1, 0, 0) and y (0, 1, 0).
    const V3 x = direction_or(cross(up, z), {1, 0, 0});
    const V3 y = cross(z, x);
    return quat_from_m3(M3{{x, y, z}}.transposed());
}

}  // namespace qv_driving
