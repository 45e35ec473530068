#pragma once

#include "qv-camera/math.hpp"

namespace qv_camera {

// A view of the world. Every camera makes one per tick; what is drawn lies between the last two.
struct Camera {
    float focus_distance = 0;  // m along the view, to the ground on which the shot's car stands
    V3 position;
    Basis basis;
    float fov_16_to_9 = 0;  // radians from the lower to the upper edge of a picture of that shape
    float fov_4_to_3 = 0;
    float range = 0;            // of the shot, from its data; nothing here reads it
    float time_step = 0;        // s of the game's time, which a shot asks for in this tick
    float near_clip = 0;        // m; 0 leaves the choice to the renderer
    float far_clip = 0;         // m; the same
    float spline_progress = 0;  // 0 to 1
    float spline_duration = 0;  // s
    bool time_step_set = false;
    bool clip_set = false;  // the shot chose the clip distances

    Quat orientation() const { return math::from_basis(basis); }
    void set_orientation(const Quat& q) { basis = math::basis_of(math::normalised(q)); }
    void rotate_about(const V3& axis, float angle) { basis = math::turned(basis, axis, angle); }  // unit axis

    // The view a share t of the way from a to b, which is the later one. t may lie outside 0 to 1.
    static Camera lerp(const Camera& a, const Camera& b, float t);
};

// The eye that looks at a thing from aside: `yaw` degrees round from where the thing faces, `distance` off and `height`
// up, both in m. The view itself stays level.
Pose from_aside(const Pose& thing, float yaw, float distance, float height);

// Transitions from one shot to the next. They keep neither clip distances nor a request for time.
namespace blender {

float eased(float t);  // slow at both ends

Camera linear(const Camera& a, const Camera& b, float t);
Camera non_linear(const Camera& a, const Camera& b, float t);

// Swings the eye round `centre`, while the view turns from a's to b's.
Camera orbital(const Camera& a, const Camera& b, const V3& centre, float t, bool ease);

}  // namespace blender
}  // namespace qv_camera
