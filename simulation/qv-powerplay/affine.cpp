/*
 * Builds the twelve-float transform from bone poses and 4x4 matrices, and inverts it.
 */
#include "qv-powerplay/affine.hpp"

#include <cmath>

namespace qv_powerplay {

Affine Affine::from_transform(const BoneTransform& local) {
    const qv_math::M3 turn = local.rotation.matrix();
    return {turn.col(0) * local.scale.x, turn.col(1) * local.scale.y, turn.col(2) * local.scale.z, local.translation};
}

Affine Affine::from(const M4& matrix) {
    const auto row = [&](int i) { return V3{matrix.rows[i].x, matrix.rows[i].y, matrix.rows[i].z}; };
    return {row(0), row(1), row(2), row(3)};
}

Affine Affine::inverse() const {
    constexpr float flat = 1e-12f;
    const V3 yz = cross(y, z), zx = cross(z, x), xy = cross(x, y);
    const float determinant = dot(x, yz);
    // A uniform scale of 0.00001 has a determinant of 1e-15, so it counts as flat too.
    if (std::abs(determinant) < flat) return {{}, {}, {}, {}};
    const float f = 1 / determinant;
    // The cross products are the rows of the inverse, so each column collects one component of all
    // three.
    Affine inverse = {V3{yz.x, zx.x, xy.x} * f, V3{yz.y, zx.y, xy.y} * f, V3{yz.z, zx.z, xy.z} * f, {}};
    inverse.t = -inverse.apply_dir(t);
    return inverse;
}

}  // namespace qv_powerplay
