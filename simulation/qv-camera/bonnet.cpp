/*
 * Carries the camera ahead of the car along its course and aims it at a focal point. Each update
 * goes from course to eye, then to the point looked at, the axes, roll, pitch, lens and shake,
 * with later steps building on the axes set before. Smoothed values live in the state, whereas the
 * shake touches just the camera. A reset first places a plain view and then runs many updates to
 * let the smoothing settle.
 */
#include "qv-camera/bonnet.hpp"

namespace qv_camera {

using qv_math::cross;
using qv_math::dot;

// Below this a vector is too short to give a direction, and within this of 1 two unit vectors
// count as parallel.
static constexpr float nothing = 1e-6f;

void BonnetCamera::update(float dt, const ChaseTarget& car, Camera& camera) {
    const auto course = cam_common::course_follow(
        state_.in_air, dt, car,
        {params_.course_follow, params_.in_air_course_follow, params_.free_look.follow_course_in_air});
    // Without a course the whole camera keeps its last view, which is why a reset has to place one
    // first.
    if (!course) return;
    cam_common::yaw_follow(state_.follow_yaw, dt, course->heading, car, params_.yaw_change_rate);
    state_.course_heading = course->heading;
    // Must come before the height, distance and focal height are read below.
    state_.nemesis.follow(params_.nemesis);

    const float height = params_.basic_position.height + state_.nemesis.height;
    const V3 eye = car.position + course->direction * (params_.basic_position.distance + state_.nemesis.distance);
    // Only the height is eased; along the ground the eye stays locked to the car and its course.
    cam_common::follow_height(state_.eye.y, car.position.y + height, state_.vertical_rate, dt, params_.vertical_rates,
                              car);
    camera.position = state_.eye = {eye.x, state_.eye.y, eye.z};

    // Looking back moves the focal point behind the car, while the eye stays where it is.
    const float ahead = state_.looking_back ? -params_.focal_point.distance : params_.focal_point.distance;
    const float focal_height = state_.nemesis.focal_height + cam_common::focal_rise(params_.focal_point_rise, car) +
                               params_.focal_point.height;
    const V3 focus = car.position + course->direction * ahead + world_up * focal_height;
    const V3 view = cam_common::look_into_slide(focus - state_.eye, state_.look_yaw, dt, car, params_.look_yaw, true);
    if (length(view) <= nothing) return;
    const V3 forward = math::normalised(view);
    const float upright = dot(forward, car.up);
    // A view along the car's up axis leaves nothing to build a side axis from, so the old axes
    // stay.
    if (std::abs(upright) >= 1 - nothing) return;

    // Taking away the part along the view leaves an up axis at right angles to it that still leans
    // with the car.
    const V3 up = math::normalised(car.up - forward * upright);
    follow_roll(dt, car);
    camera.basis = math::turned(Basis{cross(up, forward), up, forward}, forward, state_.roll);
    if (const float share = params_.pitch.copied_share; share != 0)
        camera.rotate_about(camera.basis.side, -share * math::atan2_x(car.forward.y, car.up.y));

    cam_common::follow_fov(camera, cam_common::speed_fov(params_.vertical_fov, car),
                           std::min(1.0f, params_.vertical_fov.vertical_fov_change_fraction_rate * dt));
    cam_common::speed_shake(state_.speed_shake, dt, car, params_.speed_shake, 1, camera);
}

void BonnetCamera::follow_roll(float dt, const ChaseTarget& car) {
    const float step = (cam_common::roll_target(params_.roll, car) - state_.roll) *
                       std::max(1.0f, params_.roll.change_fraction_rate * dt);
    // The limit is in degrees per second: with 30 and a tick of 1/60 the roll changes by at most
    // half a degree.
    state_.roll += math::limited(step, params_.roll.change_rate_maximum * dt * radians_per_degree);
}

void BonnetCamera::reset(const ChaseTarget& car, Camera& camera) {
    // Comes before the state is cleared, so it still sees whether the camera was looking back. It
    // also gives the updates a view to start from, and one to keep if the car has no course.
    place(car, camera);
    state_.init_state();

    // Ten seconds of the camera's time settle what is smoothed.
    constexpr float long_step = 1.0f / 3;
    for (int step = 0; step < 30; ++step) update(long_step, car, camera);
    camera.time_step_set = false;
    camera.time_step = long_step;
}

// A view for a car that has no course, such as one that stands on its nose.
void BonnetCamera::place(const ChaseTarget& car, Camera& camera) {
    const V3 level = {car.forward.x, 0, car.forward.z};
    // A car that points straight up or down has no level direction, so the world's z axis stands
    // in.
    const V3 ahead = length(level) > nothing ? math::normalised(level) : V3{0, 0, 1};
    const float angle = math::acos_x(ahead.z);
    state_.follow_yaw = state_.course_heading = math::wrapped(ahead.x >= 0 ? angle : two_pi - angle);
    state_.vertical_rate = cam_common::vertical_rate(params_.vertical_rates, car);
    state_.look_yaw = state_.roll = 0;

    const BonnetPosition& position = params_.basic_position;
    const float distance = state_.looking_back ? position.distance_when_looking_back : position.distance;
    camera.position = state_.eye = car.position + ahead * distance + world_up * position.height;

    const float focal_height = cam_common::focal_rise(params_.focal_point_rise, car) + params_.focal_point.height;
    const V3 focus = car.position + ahead * params_.focal_point.distance + world_up * focal_height;
    V3 forward = math::normalised(focus - state_.eye);
    // A view straight up or down can't be crossed with the world's up axis, so it is replaced by a
    // level one.
    if (std::abs(forward.y) >= 1 - nothing) forward = {0, 0, 1};
    const V3 up = math::normalised(world_up - forward * forward.y);
    camera.basis = {cross(up, forward), up, forward};
}

std::vector<state_words::Word> BonnetCamera::state_words() const {
    // Lists the state from course_heading to its end, so the order of the fields in InCarState
    // decides what is included.
    return state_words::list(state_, offsetof(InCarState, course_heading), sizeof(InCarState));
}

}  // namespace qv_camera
