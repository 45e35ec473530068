/*
 * Holds the rules by which the car cameras follow a car: course, yaw, height, roll, lens and
 * shake. Some functions only work out a target, and others move a value towards one by a share
 * that depends on the tick. What must last between ticks belongs to the caller and is passed in by
 * reference, so each camera needs its own state. Settings are in degrees and miles per hour and
 * are converted here to and from radians and metres per second.
 */
#include "qv-camera/cam_common.hpp"

#include "qv-camera/noise.hpp"

namespace qv_camera {

using math::limited;
using math::towards;
using math::unit;
using math::wrapped;
using math::wrapped_once;
using qv_math::cosine;
using qv_math::cross;
using qv_math::dot;
using qv_math::sine;

void NemesisOffsets::follow(const NemesisProximity& settings) {
    // Goes from 0 at min_distance to 1 at max_distance: with 10 and 50, a distance of 20 gives
    // 0.25.
    const float near =
        unit((nemesis_distance - settings.min_distance) / (settings.max_distance - settings.min_distance));
    // Each call closes the damping's fraction of the gap, whatever the length of the tick: 0.1 of
    // a gap of 2 moves it by 0.2.
    height += (settings.camera_height_offset * near - height) * settings.camera_height_damping;
    distance += (settings.camera_distance_offset * near - distance) * settings.camera_distance_damping;
    focal_height += (settings.focal_point_height_offset * near - focal_height) * settings.focal_point_height_damping;
}

namespace cam_common {

namespace {

constexpr float no_direction = 1e-6f;  // m

// The length of a level vector is that of (x, 0, z).
V3 level(const V3& v) {
    return {v.x, 0, v.z};
}

// Needs a level unit vector. The arc cosine covers just half a circle, so the sign of x picks the
// half: z is 0, negative x is a quarter turn and positive x three quarters.
float heading_of(const V3& direction) {
    const float angle = math::acos_x(direction.z);
    return direction.x <= 0 ? angle : two_pi - angle;
}

// The inverse of heading_of, so the signs of the two must change together.
V3 direction_of(float heading) {
    return {-sine(heading), 0, cosine(heading)};
}

bool flies_long(const ChaseTarget& car, const InAirCourseFollow& settings) {
    // A cosine falls as the angle grows, so for 30 degrees an up.y below 0.866 means that the car
    // is tilted further than that.
    return car.air_time > 0 && car.time_to_landing > settings.minimum_time_to_landing &&
           car.up.y < cosine(settings.minimum_off_up_angle * radians_per_degree);
}

}  // namespace

std::optional<Course> course_follow(InAirCourse& state, float dt, const ChaseTarget& car,
                                    const CourseSettings& settings) {
    const float share = settings.course.velocity_share;
    // Adding the forward axis keeps a direction when the car stands still; at speed the velocity
    // far outweighs it.
    const V3 ahead = math::normalised(car.forward + car.velocity);
    const V3 direction = math::normalised(level(car.forward) * (1 - share) + level(ahead) * share);
    // Happens when hardly anything level is left, as with a car on its nose. The in-air state is
    // not touched then.
    if (length(direction) <= no_direction) return std::nullopt;
    const float heading = heading_of(direction);

    const float change = settings.in_air.interpolation_rate * dt;
    // The blend climbs during a long flight and falls back after it, so the course does not jump
    // at take-off or landing.
    if (flies_long(car, settings.in_air)) {
        state.blend += change;
    } else if (state.blend > 0) {
        state.blend -= change;
    }
    state.blend = unit(state.blend);
    if (state.blend == 0) {
        state.offset = 0;
        return Course{direction, heading};
    }

    const V3 travel = level(car.velocity);
    // A car that falls straight down travels in no level direction, so it keeps its own heading.
    const float travel_heading = length(travel) > no_direction ? heading_of(math::normalised(travel)) : heading;
    // The difference is wrapped so that the blend takes the short way round: from 350 to 10
    // degrees at a half it gives 0, not 180.
    const float blended = wrapped(heading + state.blend * wrapped_once(travel_heading - heading));
    state.offset = settings.free_look_follows_in_air ? 0 : heading - blended;
    return Course{direction_of(blended), blended};
}

float yaw_follow(float& yaw, float dt, float heading, const ChaseTarget& car, const YawChangeRate& settings) {
    const float turn = wrapped_once(heading - yaw);
    const Curve& fraction =
        car.drifting ? settings.yaw_change_fraction_rate_vs_angle_drifting : settings.yaw_change_fraction_rate_vs_angle;
    const float speed = settings.use_forward_speed ? car.local_velocity.z : car.speed();
    const float fastest = settings.rate_maximum_vs_speed.eval(speed * mph_per_mps) * radians_per_degree;
    // The share is held to 1 so that a long tick can't overshoot. A turn of 20 degrees at a rate
    // of 3 gives 1 degree in 1/60 s, and a maximum of 30 degrees per second then cuts it to 0.5.
    const float step = turn * std::min(1.0f, fraction.eval(std::abs(turn) * degrees_per_radian) * dt);
    return yaw = wrapped(yaw + limited(step, fastest * dt));
}

float vertical_rate(const VerticalRates& settings, const ChaseTarget& car) {
    // A shorter hop still counts as being on the ground, so small bumps don't switch the rates.
    constexpr float in_air = 0.2f;  // s
    const bool flies = car.air_time > in_air;
    const float up = flies ? settings.upwards_in_air : settings.upwards_on_ground;
    const float down = flies ? settings.downwards_in_air : settings.downwards_on_ground;
    if (car.velocity.y > 0) return up;
    if (car.velocity.y < 0) return down;
    // With no vertical speed neither direction applies, so the mean is used: 4 and 8 give 6.
    return (up + down) / 2;
}

void follow_height(float& height, float target, float& rate, float dt, const VerticalRates& settings,
                   const ChaseTarget& car) {
    // The rate is itself eased, so that a switch between ground and air does not jerk the height.
    rate = towards(rate, vertical_rate(settings, car), settings.interpolation_rate * dt);
    // A tick of 0 counts as 1/30 s here, so the height still moves.
    height += (target - height) * std::min(1.0f, rate * (dt == 0 ? 1.0f / 30 : dt));
}

float focal_rise(const FocalPointRise& settings, const ChaseTarget& car) {
    const float mph = car.mph();
    // Rises evenly with speed: a change of 0.5 at 100 mph gives 0.25 at 50. A maximum speed of 0
    // goes straight to the full change and divides by nothing.
    if (mph < settings.maximum_speed) return settings.maximum_change / settings.maximum_speed * mph;
    return settings.maximum_change;
}

V3 look_into_slide(const V3& view, float& yaw, float dt, const ChaseTarget& car, const LookYaw& settings, bool slides) {
    // Stays 0 when slides is false, so a yaw left from before is led back to straight ahead.
    float target = 0;
    if (slides) {
        const float side = car.local_velocity.x * mph_per_mps, ahead = car.local_velocity.z * mph_per_mps;
        target = settings.look_yaw_vs_side_speed.eval(std::abs(side)) * radians_per_degree *
                 settings.look_yaw_scale_vs_forward_speed.eval(ahead);
        if (side > 0) target = -target;
    }
    const float turn = wrapped_once(target - yaw) * std::max(1.0f, settings.look_yaw_change_fraction_rate * dt);
    yaw = wrapped(yaw + limited(turn, settings.look_yaw_change_rate_maximum * dt * radians_per_degree));

    const float c = cosine(yaw), s = sine(yaw);
    // Turns the view about the vertical, which keeps its height and length: a yaw of a quarter
    // turn takes (0, 0, 1) to (1, 0, 0).
    return {view.x * c + view.z * s, view.y, view.z * c - view.x * s};
}

float roll_target(const Roll& settings, const ChaseTarget& car) {
    const float side = car.local_velocity.x * mph_per_mps, ahead = car.local_velocity.z * mph_per_mps;
    const float roll = settings.roll_vs_side_speed.eval(std::abs(side)) *
                       settings.roll_scale_vs_forward_speed.eval(ahead) * radians_per_degree;
    // The comparison works as an exclusive or: a slide to negative x gives a negative roll, and
    // flip_direction swaps the signs for both sides.
    return (side < 0) != settings.flip_direction ? -roll : roll;
}

float speed_fov(const VerticalFov& settings, const ChaseTarget& car) {
    constexpr float widest = 90;  // degrees
    return std::min(settings.speed_to_fov_curve.eval(car.mph()), widest) * radians_per_degree;
}

void follow_fov(Camera& camera, float fov, float share) {
    // A share of 1 jumps to the target and 0 changes nothing; from 0.6 to 1.0 radians, 0.25 gives
    // 0.7. The 4:3 angle eases towards its own target, three quarters of the other.
    camera.fov_16_to_9 += share * (fov - camera.fov_16_to_9);
    camera.fov_4_to_3 += share * (0.75f * fov - camera.fov_4_to_3);
}

void speed_shake(ShakePhase& state, float dt, const ChaseTarget& car, const SpeedShake& settings, float scale,
                 Camera& camera) {
    // Even at zero revs, 0.3 of the curve's value remains, and it is reached in full at revs of 1.
    float amplitude = car.high_speed * settings.high_speed_amplitude +
                      (0.7f * car.revs + 0.3f) * settings.speed_to_rotational_amplitude_curve.eval(car.mph());
    if (car.air_time > 0) amplitude += std::min(car.air_time, 1.0f) * settings.in_air_amplitude;
    // The limit is in degrees and is applied after the scale, so a large scale can't exceed it.
    amplitude = std::min(scale * amplitude, settings.max_total_amplitude) * radians_per_degree;

    noise::advance(state.phase, state.direction, dt, settings.frequency);
    // Squaring keeps the noise near its low-rev form for longer: revs of 0.5 go just a quarter of
    // the way.
    const float persistence = settings.low_rev_persistence +
                              (settings.high_rev_persistence - settings.low_rev_persistence) * car.revs * car.revs;
    const V3 angles = noise::fbm3_plain(state.phase, persistence, settings.number_of_octaves) * amplitude;

    // In the camera's own frame: about its side, then up, then forward axis.
    Basis turn = math::turned(Basis{}, {1, 0, 0}, angles.x);
    turn = math::turned(turn, {0, 1, 0}, angles.y);
    turn = math::turned(turn, {0, 0, 1}, angles.z);
    const Basis shaken = camera.basis.to_world(turn);
    // Shifts the eye so that the point shake_origin_distance ahead stays still while the view
    // turns about it. It needs the unshaken forward axis, so it must come before the basis is
    // replaced.
    camera.position += (camera.basis.forward - shaken.forward) * settings.shake_origin_distance;
    camera.basis = shaken;
}

}  // namespace cam_common
}  // namespace qv_camera
