/*
 * Blends two views of the world into one, with position, orientation and fields of view going
 * through blender::linear, on which lerp and the eased and orbiting transitions build, and places
 * an eye that looks at a thing from aside.
 */
#include "qv-camera/camera.hpp"

namespace qv_camera {

using qv_math::mix;

Camera Camera::lerp(const Camera& a, const Camera& b, float t) {
    Camera result = blender::linear(a, b, t);
    result.range = mix(a.range, b.range, t);
    result.near_clip = mix(a.near_clip, b.near_clip, t);
    result.far_clip = mix(a.far_clip, b.far_clip, t);
    result.spline_progress = mix(a.spline_progress, b.spline_progress, t);
    result.spline_duration = mix(a.spline_duration, b.spline_duration, t);
    // A request or a flag has no halfway value, so these come whole from b, whatever t is.
    result.time_step = b.time_step;
    result.time_step_set = b.time_step_set;
    result.clip_set = b.clip_set;
    return result;
}

Pose from_aside(const Pose& thing, float yaw, float distance, float height) {
    const float angle = yaw * radians_per_degree;
    // Yaw 0 puts the eye ahead of the thing and 180 puts it behind; the way back is where it
    // looks.
    const V3 way = thing.basis.to_world(V3{distance * qv_math::sine(angle), height, distance * qv_math::cosine(angle)});
    return {thing.position + way, math::looking(-way)};
}

namespace blender {

float eased(float t) {
    // Runs the sine from -90 to 90 degrees: t = 0.25 gives (1 - 0.707) / 2, about 0.15.
    const double angle = static_cast<double>(pi) * static_cast<double>(t - 0.5f);
    return (1 + static_cast<float>(std::sin(angle))) / 2;
}

Camera linear(const Camera& a, const Camera& b, float t) {
    Camera result;
    result.focus_distance = mix(a.focus_distance, b.focus_distance, t);
    result.position = mix(a.position, b.position, t);
    result.set_orientation(math::slerp(a.orientation(), b.orientation(), t));
    result.fov_16_to_9 = mix(a.fov_16_to_9, b.fov_16_to_9, t);
    result.fov_4_to_3 = mix(a.fov_4_to_3, b.fov_4_to_3, t);
    return result;
}

Camera non_linear(const Camera& a, const Camera& b, float t) {
    return linear(a, b, eased(t));
}

Camera orbital(const Camera& a, const Camera& b, const V3& centre, float t, bool ease) {
    if (ease) t = eased(t);
    const V3 to_centre_a = centre - a.position, to_centre_b = centre - b.position;
    const Quat look =
        math::slerp(math::from_basis(math::looking(to_centre_a)), math::from_basis(math::looking(to_centre_b)), t);
    const float distance = mix(length(to_centre_a), length(to_centre_b), t);

    Camera result = linear(a, b, t);
    result.focus_distance = 0;
    // Stepping back along the blended look keeps the eye at the blended distance from the centre,
    // where mixed positions would cut the corner.
    result.position = centre - math::basis_of(look).forward * distance;
    return result;
}

}  // namespace blender
}  // namespace qv_camera
