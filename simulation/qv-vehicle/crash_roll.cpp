/*
 * Acts out the crashes that turn a car over, one call per tick. flip and roll pick the signs and a
 * launch axis and share tumble, while yaw_then_roll and corner_roll run phases of their own.
 * Phase, turns and kept spins live in the CrashState, so a call picks up where the last one
 * stopped. The old spin is scaled before a new one is given, since scaling afterwards would change
 * the new one too. rev_limits then holds the spin to the limits left in the state.
 */
#include "qv-vehicle/crash_roll.hpp"

#include <algorithm>
#include <cmath>

#include "qv-vehicle/crash_spin.hpp"
#include "qv-vehicle/tyre.hpp"
#include "qv-vehicle/units.hpp"
#include "qv-vehicle/x87.hpp"

namespace qv_vehicle::crash_roll {

namespace {

constexpr int pitch = 0, yaw = 1, roll_axis = 2;

float sign_of(float value) {
    return value < 0 ? -1.0f : 1.0f;
}

V3 flattened(const V3& v, const V3& up) {
    return direction_or(v - up * dot(v, up), V3{});
}

// Whether the angle between two unit vectors is at least `degrees`.
bool apart(const V3& a, const V3& b, float degrees) {
    return !x87::cos_lt(degrees * radians_per_degree, dot(a, b));
}

// Whether the car slides at least this far across its own length, forwards or backwards.
bool slides_across(const CarBody& body, float degrees) {
    // At rest there is no travel, the dot product is 0, and the car counts as sliding across for
    // an angle below 90.
    const V3 travel = direction_or(body.linear_velocity(), V3{});
    return !x87::cos_lt(degrees * radians_per_degree, std::abs(dot(travel, body.rotation_columns().z)));
}

void scale_spin(CarBody& body, float scale) {
    body.set_angular_velocity(body.angular_velocity() * scale);
}

struct Throw {
    float flip_sign, roll_sign;
    V3 launch_about;  // the axis over which the launch leans from straight up
};

// First the flip, then the roll and the launch; after that the spins are kept alive.
void tumble(const CrashStep& step, const crash::Tumble& tuning, const Throw& thrown) {
    auto& [state, config, input, body, first] = step;
    const Axes axes = tuning.about_ground_axes ? state.start_axes : body.rotation_columns();

    if (state.phase == 0 && state.time >= tuning.flip_delay) {
        scale_spin(body, tuning.angular_scale);
        crash_spin::give(state, pitch, body, axes.x, thrown.flip_sign, tuning.flip_revs);
        state.phase = 1;
    }
    // Not an else: with a roll delay no longer than the flip delay, the flip, the roll and the
    // launch fall in the same tick.
    if (state.phase == 1 && state.time >= tuning.roll_delay) {
        crash_spin::give(state, roll_axis, body, axes.z, thrown.roll_sign, tuning.roll_revs);
        // A launch angle of 70 leans the impulse 20 degrees from the car's own up, and 90 not at
        // all.
        const float lean = (90 - tuning.launch_angle) * radians_per_degree;
        const V3 direction = tyre::axis_angle_quat(thrown.launch_about, lean).rotate(body.rotation_columns().y);
        body.apply_impulse(direction * (tuning.launch_speed * mps_per_mph * body.mass()));
        state.phase = 2;
    }
    crash_spin::maintain(state, pitch, body, axes.x, tuning.flip_upkeep);
    crash_spin::maintain(state, roll_axis, body, axes.z, tuning.roll_upkeep);

    const float flipping = dot(body.angular_velocity(), axes.x);
    // Takes a share out of the flip alone, between the two times and while it is faster than the
    // off speed: at a scale of 0.1, 10 rad/s becomes 9.
    if (state.time >= tuning.flip_damping_delay && state.time < tuning.flip_damping_max_time &&
        std::abs(flipping) > tuning.flip_damping_off_revs * crash_spin::radians_per_rev) {
        body.set_angular_velocity(body.angular_velocity() - axes.x * (flipping * tuning.flip_damping_scale));
    }
    state.revs_limits = tuning.revs_limits.at(state.time);
}

}  // namespace

// Reads the hit from where the car is now: x is -1 for a hit ahead of the centre of mass, z is +1
// for one on the side the x axis points to, and y is the way the push turns the car about its up.
// The start point stays put, so the signs can change as the car moves on. Zero counts as +1.
V3 signs_of_hit(const CrashStep& step) {
    const Axes axes = step.body.rotation_columns();
    const V3 arm = step.state.start_point - step.body.center_of_mass();
    return {sign_of(-dot(arm, axes.z)), sign_of(dot(cross(arm, step.state.start_push), axes.y)),
            sign_of(dot(arm, axes.x))};
}

void yaw_then_roll(const CrashStep& step, const crash::YawThenRoll& tuning) {
    auto& [state, config, input, body, first] = step;
    enum { Yawing, Rolling, Over };
    const Axes axes = body.rotation_columns();
    const V3 up = tuning.yaw_about_ground_up ? state.start_axes.y : axes.y;
    const float yaw_speed = dot(body.angular_velocity(), up);  // rad/s
    const float speed = length(body.linear_velocity()) * mph_per_mps;

    if (first) {
        // A car that already yaws fast enough keeps its direction; otherwise the hit decides.
        const bool spins_already = std::abs(yaw_speed) > tuning.min_yaw_speed_for_sign * radians_per_degree;
        const float sign = spins_already ? sign_of(yaw_speed) : signs_of_hit(step).y;
        scale_spin(body, tuning.angular_scale);
        if (speed >= tuning.min_trigger_speed) {
            crash_spin::give(state, yaw, body, up, sign, tuning.yaw_revs);
        } else {
            // Over has no way back, and from then on the common rev limits that play has set hold.
            state.phase = Over;
        }
    } else if (speed < tuning.cancel_speed) {
        state.phase = Over;
    }

    if (state.phase == Yawing) {
        state.revs_limits = tuning.yawing_revs_limits;
        state.turned += std::abs(yaw_speed) * input.dt / crash_spin::radians_per_rev;
        // With three half rotations the roll waits until turned reaches 1, which is two half
        // turns; with one or none it waits just for the slide.
        const float half_turns_before_roll = static_cast<float>(tuning.yaw_half_rotations) - 1;
        if (2 * state.turned >= half_turns_before_roll && slides_across(body, tuning.min_sideslip_for_roll)) {
            // The wheels dig in, and the top goes on the way the car slides.
            scale_spin(body, tuning.angular_scale_at_transition);
            const float sign = -sign_of(dot(body.linear_velocity(), axes.x));
            crash_spin::give(state, roll_axis, body, axes.z, sign, tuning.roll_revs);
            state.phase = Rolling;
            // Lets the rolling limits start at the beginning of their ramps.
            state.phase_time = state.time;
        }
    }
    if (state.phase == Rolling) {
        const V3 look = tuning.roll_about_ground_look ? flattened(axes.z, state.start_axes.y) : axes.z;
        crash_spin::maintain(state, roll_axis, body, look, tuning.roll_upkeep);
        state.revs_limits = tuning.rolling_revs_limits.at(state.time - state.phase_time);
    }
}

void flip(const CrashStep& step, const crash::Tumble& tuning, bool forward) {
    tumble(step, tuning, {forward ? 1.0f : -1.0f, signs_of_hit(step).z, step.body.rotation_columns().x});
}

void roll(const CrashStep& step, const crash::Tumble& tuning) {
    const V3 signs = signs_of_hit(step);
    // Multiplying by signs.z mirrors the lean of the launch for a hit on the other side.
    tumble(step, tuning, {signs.x, signs.z, step.body.rotation_columns().z * signs.z});
}

void corner_roll(const CrashStep& step, const crash::CornerRoll& tuning) {
    auto& [state, config, input, body, first] = step;
    enum { Climbing, Rolling };
    const V3 ground_up = state.start_axes.y;
    const V3 course = flattened(state.start_velocity, ground_up);
    const Axes axes = body.rotation_columns();

    if (first) {
        const V3 signs = signs_of_hit(step);
        // Away from the side that was hit.
        const V3 past_obstacle = state.start_axes.x * -signs.z;
        body.set_linear_velocity(body.linear_velocity() * tuning.linear_scale +
                                 past_obstacle * (tuning.slide_speed * mps_per_mph));
        scale_spin(body, tuning.angular_scale);
        crash_spin::give(state, pitch, body, axes.x, tuning.forward_flip ? 1.0f : -1.0f, tuning.flip_revs);
        crash_spin::give(state, yaw, body, axes.y, signs.y, tuning.yaw_revs);
    }

    const V3 travel = direction_or(body.linear_velocity(), course);
    // Needs three things at once: travel still near the old course, the nose turned off it, and a
    // slide across the car's length.
    if (state.phase == Climbing && !apart(travel, course, tuning.roll_max_course_angle) &&
        apart(axes.z, course, tuning.roll_min_look_angle) && slides_across(body, tuning.roll_min_sideslip)) {
        const V3 spin = axes.to_local(body.angular_velocity());
        body.set_angular_velocity(axes.to_world(multiply(spin, tuning.roll_angular_scale)));
        crash_spin::give(state, roll_axis, body, axes.z, signs_of_hit(step).z, tuning.roll_revs);
        state.phase = Rolling;
    }

    crash_spin::maintain(state, pitch, body, axes.x, tuning.flip_upkeep);
    crash_spin::maintain(state, roll_axis, body, axes.z, tuning.roll_upkeep);
    // Once the nose is this far off the course, yaw is damped and no longer kept alive; doing both
    // would make them work against each other.
    if (apart(axes.z, course, tuning.yaw_damping_angle)) {
        const V3 yawing = axes.y * dot(body.angular_velocity(), axes.y);
        body.set_angular_velocity(body.angular_velocity() - yawing * tuning.yaw_damping);
    } else {
        crash_spin::maintain(state, yaw, body, axes.y, tuning.yaw_upkeep);
    }

    // The obstacle does not stop the car: it goes on along its course.
    const float missing = tuning.continuation_speed.at(state.time) * mps_per_mph - dot(body.linear_velocity(), course);
    // At 10 mph below the target, with 20 mph per second and a tick of 0.1 s, the car gains 2 mph.
    // A car above the target is not slowed.
    const float most = tuning.continuation_acceleration * mps_per_mph * input.dt;
    if (missing > 0) body.set_linear_velocity(body.linear_velocity() + course * std::min(missing, most));
    state.revs_limits = tuning.revs_limits.at(state.time);
}

void rev_limits(const CrashState& state, CarBody& body) {
    const Axes axes = body.rotation_columns();
    // The axes of the car are limited one by one: 2 revs per second allow 12.6 rad/s either way.
    const V3 limit = state.revs_limits * crash_spin::radians_per_rev;
    const V3 spin = axes.to_local(body.angular_velocity());
    body.set_angular_velocity(axes.to_world(max(-limit, min(limit, spin))));
}

}  // namespace qv_vehicle::crash_roll
