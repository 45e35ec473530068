/*
 * Mixes two poses: positions along a straight line, rotations along the shorter arc at an even
 * speed.
 */
#include "frame-host/interp.hpp"

#include <cmath>

namespace qv_game {

Quat Quat::lerp(const Quat& to, float t) const {
    const float cosine = x * to.x + y * to.y + z * to.z + w * to.w;
    const float side = cosine < 0 ? -1.0f : 1.0f;  // `to` and its negation turn alike; the nearer one is taken
    // Rounding can push the cosine just above 1, where acos would give NaN.
    const float angle = std::acos(std::clamp(side * cosine, -1.0f, 1.0f));
    const float sine = std::sin(angle);
    // The angle is at most a quarter turn here, so a tiny sine means nearly equal rotations; plain
    // shares then avoid dividing by it.
    const bool nearly_equal = sine < 0.00001f;
    const float from_share = nearly_equal ? 1 - t : std::sin((1 - t) * angle) / sine;
    const float to_share = (nearly_equal ? t : std::sin(t * angle) / sine) * side;

    const Quat mixed{x * from_share + to.x * to_share, y * from_share + to.y * to_share,
                     z * from_share + to.z * to_share, w * from_share + to.w * to_share};
    const float squared = mixed.x * mixed.x + mixed.y * mixed.y + mixed.z * mixed.z + mixed.w * mixed.w;
    // Two all-zero quaternions end here, as they have no length to divide by.
    if (squared == 0) return {};
    const float length = std::sqrt(squared);
    return {mixed.x / length, mixed.y / length, mixed.z / length, mixed.w / length};
}

Transform Transform::lerp(const Transform& to, float t) const {
    Transform mixed{.rotation = rotation.lerp(to.rotation, t)};
    for (std::size_t axis = 0; axis < 3; ++axis) {
        mixed.position[axis] = (to.position[axis] - position[axis]) * t + position[axis];
    }
    return mixed;
}

}  // namespace qv_game
