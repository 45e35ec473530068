#pragma once

#include "qv-math/math.hpp"
#include "qv-math/matrix.hpp"

namespace qv_powerplay {

using qv_math::M4;
using qv_math::Quat;
using qv_math::V3;

// Where a bone is, seen from its parent, as animations store it: scaled, then turned, then moved.
struct BoneTransform {
    Quat rotation;  // used as stored, so it may also stretch a little
    V3 translation;
    V3 scale = {1, 1, 1};
};

// A transform that may also scale: twelve floats, of which an animated level combines thousands in every tick.
struct Affine {
    V3 x = {1, 0, 0}, y = {0, 1, 0}, z = {0, 0, 1};  // where the axes go
    V3 t;                                            // where the origin goes

    bool operator==(const Affine&) const = default;

    static Affine from_transform(const BoneTransform& local);
    static Affine from(const M4& matrix);
    M4 matrix() const { return M4::from_axes(x, y, z, t); }

    V3 apply_dir(const V3& v) const { return x * v.x + y * v.y + z * v.z; }
    V3 apply(const V3& p) const { return apply_dir(p) + t; }
    Affine after(const Affine& b) const {
        return {apply_dir(b.x), apply_dir(b.y), apply_dir(b.z), apply(b.t)};
    }  // b first

    Affine inverse() const;  // all zero for a transform that flattens space
};

}  // namespace qv_powerplay
