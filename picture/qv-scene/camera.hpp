#pragma once

#include <array>

#include "qv-math/matrix.hpp"

// What a scene is seen from.
namespace qv_scene {

// Six planes (a, b, c, d) round what a camera sees: left, right, bottom, top, near, far. A point is inside where
// a·x + b·y + c·z + d is not negative. They are not normalised.
using Planes = std::array<qv_math::V4, 6>;

// The view that a scene is drawn from; shadow cascades and reflections have cameras of their own. Matrices are applied
// to row vectors. In the view's own space x points to the right of the picture, y up and z ahead. The world is turned
// the other way round: who looks along its z has its x on the left. The projection's depth runs from 0 to 1.
struct Camera {
    qv_math::M4 view;
    qv_math::M4 proj;
    qv_math::V3 position;  // of the eye, in the world

    // Stands at `eye`, level, and looks at `target`. The angle is that between the picture's upper and lower edge.
    static Camera looking_at(const qv_math::V3& eye, const qv_math::V3& target, float view_angle, float aspect,
                             float near, float far);

    qv_math::M4 view_proj() const { return view * proj; }
    Planes planes() const;
    bool sees(const qv_math::V3& centre, float radius) const;

    // The axes of the eye in the world.
    qv_math::V3 right() const;
    qv_math::V3 up() const;
    qv_math::V3 forward() const;

    // A depth as it is stored, d, lies at the distance 1 / (d * x + y) along the viewing axis.
    struct DepthTerms {
        float x = 0, y = 0;
    };
    DepthTerms depth_terms() const;
};

namespace scene {

// Whether a box, or a sphere, may be seen. Neither is ever missed; some that lie just outside are taken too.
bool sees_box(const Planes& planes, const qv_math::V3& box_min, const qv_math::V3& box_max);
bool sees(const Planes& planes, const qv_math::V3& centre, float radius);

}  // namespace scene

}  // namespace qv_scene
