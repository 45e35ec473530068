/*
 * Runs the crash of one car, tick by tick. CrashMachine::step first treats a stranded car as
 * crashed, lets choose_mode start or replace the crash, has play act out the mode and settle apply
 * what the played modes share, and at last writes the centre of mass, gravity and air state. These
 * steps work on one CrashState: play sets the rev limits that settle enforces, and settle moves
 * the clock at its end, so the first tick reads the ramps at time zero.
 */
#include "qv-vehicle/crash_machine.hpp"

#include <algorithm>

#include "qv-vehicle/crash_roll.hpp"
#include "qv-vehicle/crash_spin.hpp"
#include "qv-vehicle/units.hpp"
#include "qv-vehicle/x87.hpp"

namespace qv_vehicle {

namespace {

// A car that lies on its roof or its side, or hangs somewhere, is a wreck as well. No jump takes that long.
bool is_stranded(CrashState& state, const CrashInput& input, const CarBody& body) {
    constexpr float longest_rest = 2, longest_jump = 10;  // s
    const bool lies = input.grounded_wheels == 0 && length(body.linear_velocity()) * mph_per_mps < 5;
    // One tick with a wheel on the ground, or at 5 mph or more, sets the clock back, so the two
    // seconds must be unbroken.
    state.lying_time = lies ? state.lying_time + input.dt : 0;
    return state.lying_time > longest_rest || input.air_time > longest_jump;
}

// True when the car begins to crash, or to crash in another way.
bool choose_mode(CrashState& state, const CrashConfig& config, const CrashInput& input, const CrashBody& body,
                 const CornerWorld* world, CrashRandom& random) {
    if (state.mode == crash_mode::none) {
        // Kept up to date while the car drives. It is the velocity from the end of the last step,
        // so a hit since then does not show in it.
        state.start_velocity = state.last_velocity;
        if (input.cause == CrashCause::None) return false;
        const bool ground_counts = input.air_time < config.common.max_ungrounded_time_for_ground;
        // The ground's axes serve when the car was on the ground lately and they form a proper
        // frame; otherwise the car's own axes of this tick stand in for the whole crash.
        state.start_axes =
            ground_counts && crash_spin::frame_ok(input.ground, 0.01f) ? input.ground : body.rotation_columns();
        state.start_point = input.point;
        state.start_push = input.push;
        state.balanced = input.balanced;
        state.mode = crash_classify::classify(state, config, input, body, world, random);
    } else if (input.cause == CrashCause::Crushed && state.mode != crash_mode::crushed) {
        // Crushing is the one cause that breaks into a running crash, and it does so once. The
        // start axes, point and push of the first hit stay as they are.
        state.mode = crash_mode::crushed;
    } else {
        return false;
    }
    state.cause = input.cause;
    // A new mode must not go on from the phase, turns or spins of the old one, and its ramps start
    // at zero.
    state.time = state.phase_time = state.turned = 0;
    state.phase = 0;
    state.spins = {};
    return true;
}

void head_on(const CrashStep& step, const crash::HeadOn& tuning) {
    if (step.first) {
        step.body.set_linear_velocity(step.body.linear_velocity() * tuning.linear_scale);
        step.body.set_angular_velocity(step.body.angular_velocity() * tuning.angular_scale);
    }
    step.state.revs_limits = tuning.revs_limits.at(step.state.time);
}

// The car turns away from what pushed it, and slides off it sideways.
void yaw_and_slide(const CrashStep& step, const crash::YawAndSlide& tuning) {
    auto& [state, config, input, body, first] = step;
    const V3 ground_up = state.start_axes.y;
    if (first) {
        const bool collided = state.cause == CrashCause::Collision;
        const float share = collided ? ratio(state.collision_speed, tuning.contact_speed_for_max_slide) : 1;
        const V3 away = direction_or(state.start_push - ground_up * dot(state.start_push, ground_up), V3{});
        body.apply_impulse(away * (std::min(share, 1.0f) * tuning.slide_speed * mps_per_mph * body.mass()));

        body.set_angular_velocity(body.angular_velocity() * tuning.angular_scale);
        crash_spin::give(state, 1, body, ground_up, crash_roll::signs_of_hit(step).y, tuning.yaw_revs);
    } else if (state.time < tuning.maintain_yaw_time &&
               x87::cos_lt(tuning.maintain_yaw_max_angle_to_ground * radians_per_degree,
                           dot(body.rotation_columns().y, ground_up))) {
        // Repeated in later ticks with the sign kept from the start, but only while the car's up
        // stays within the set angle of the ground's.
        crash_spin::impulse(body, ground_up, state.spins[1].sign, tuning.yaw_revs);
    }
    state.revs_limits = tuning.revs_limits.at(state.time);
}

// Another car pushes this one out of its way.
void drone_takedown(const CrashStep& step, const crash::DroneTakedown& tuning) {
    auto& [state, config, input, body, first] = step;
    const Axes axes = body.rotation_columns();
    if (first) {
        const V3 push = direction_or(body.center_of_mass() - state.start_point, axes.z);
        const float alignment = std::abs(dot(push, axes.z));
        // With 10 and 30 mph as the limits, an alignment of 0.6 gives 22 mph.
        const float speed = tuning.min_push_speed + (tuning.max_push_speed - tuning.min_push_speed) * alignment;
        const float side = dot(push, axes.x) < 0 ? -1.0f : 1.0f;
        body.apply_impulse(axes.x * (side * speed * mps_per_mph * body.mass()));

        // Pushed from behind, the tail goes to that side and the nose to the other.
        const float sign = dot(push, axes.z) < 0 ? side : -side;
        crash_spin::impulse(body, tuning.yaw_about_ground_up ? state.start_axes.y : axes.y, sign, tuning.yaw_revs);
    }

    const V3 velocity = body.linear_velocity();
    const float excess = length(velocity) * mph_per_mps - tuning.deceleration_cut_off;
    const bool looks_ahead =
        x87::cos_lt(tuning.deceleration_angle * radians_per_degree, dot(axes.z, state.start_axes.z));
    if (looks_ahead && excess > 0) {
        // Stops at the cut-off speed: 2 mph above it, a deceleration of 30 mph per second over 0.1
        // s takes 2 mph and not 3.
        const float slower = std::min(excess, tuning.deceleration * input.dt) * mps_per_mph;
        body.set_linear_velocity(velocity - direction_or(velocity, V3{}) * slower);
    }
}

void crushed(const CrashStep& step, const crash::Crushed& tuning) {
    if (step.first) {
        step.body.set_linear_velocity({});
        step.body.set_angular_velocity({});
    }
    step.state.revs_limits = tuning.revs_limits.at(step.state.time);
}

void play(const CrashStep& step) {
    const CrashConfig& config = step.config;
    const int mode = step.state.mode;
    const auto variant = [mode](const auto& variants, int first) -> const auto& {
        return variants[mode - first];
    };

    // Set before the mode runs, for those that set no limits of their own: simple, the drone
    // takedown, and a yaw-then-roll that is over.
    step.state.revs_limits = config.common.revs_limits;
    if (mode == crash_mode::simple) {
        // Rolls to a halt on its own.
    } else if (mode == crash_mode::head_on) {
        head_on(step, config.head_on);
    } else if (mode < crash_mode::yaw_then_roll) {
        // The tests from here on go up through the mode numbers and rely on the lower ones being
        // taken already, so their order must follow crash_mode.
        yaw_and_slide(step, variant(config.yaw_and_slide, crash_mode::yaw_and_slide));
    } else if (mode < crash_mode::forward_flip) {
        crash_roll::yaw_then_roll(step, variant(config.yaw_then_roll, crash_mode::yaw_then_roll));
    } else if (mode < crash_mode::roll) {
        crash_roll::flip(step, variant(config.flips, crash_mode::forward_flip), mode == crash_mode::forward_flip);
    } else if (mode < crash_mode::corner_roll) {
        crash_roll::roll(step, variant(config.rolls, crash_mode::roll));
    } else if (mode < crash_mode::drone_takedown) {
        crash_roll::corner_roll(step, variant(config.corner_rolls, crash_mode::corner_roll));
    } else if (mode == crash_mode::drone_takedown) {
        drone_takedown(step, config.drone_takedown);
    } else {
        crushed(step, config.crushed);
    }
}

// From the car's origin, along its axes.
V3 middle_of_hull(const CrashBody& body) {
    return body.rotation_columns().to_local(body.shape_bounds().centre() - body.origin());
}

// A share of the velocity along each axis goes in every tick.
V3 damped(const V3& velocity, const V3& shares, const Axes& axes) {
    // A share of 0.02 leaves 0.98; above 1 it is cut to 1, which stops the car along that axis
    // instead of turning it back.
    const V3 left = V3{1, 1, 1} - min(shares, {1, 1, 1});
    return axes.to_world(multiply(axes.to_local(velocity), left));
}

// A car that starts to crash above the greatest speed is slowed down to it once.
V3 limited(CrashState& state, const V3& velocity, const crash::Mode& mode, bool first, float dt) {
    const float speed = length(velocity) * mph_per_mps;
    // Can come on only in the first tick of a mode, and once off it stays off, so a car that
    // speeds up later in that mode is not held.
    state.too_fast = speed > mode.max_speed && (first || state.too_fast);
    if (!state.too_fast) return velocity;
    // From 100 mph, with a maximum of 80 and 30 mph per second, a tick of 0.1 s scales by 97 /
    // 100.
    return velocity * (std::max(mode.max_speed, speed - mode.max_speed_deceleration * dt) / speed);
}

// What goes on in every crash, whichever way it takes.
void settle(const CrashStep& step) {
    auto& [state, config, input, body, first] = step;
    const crash::Mode& mode = config.modes[state.mode];
    const crash::Common& common = config.common;

    state.wheel_friction_scale = mode.wheel_friction_scale.at(state.time);
    state.friction = mode.friction.at(state.time);
    // With a change time of 0.5 s, a fifth of the way is done after 0.1 s. A change time of zero
    // goes there at once.
    const float moved =
        common.center_of_mass_change_time > 0 ? std::min(state.time / common.center_of_mass_change_time, 1.0f) : 1;
    const V3 goal = state.balanced ? middle_of_hull(body) : common.center_of_mass;
    state.center_of_mass = input.center_of_mass * (1 - moved) + goal * moved;

    const Axes axes = body.rotation_columns();
    V3 velocity = body.linear_velocity();
    const float pressed_down = state.time - mode.extra_down_delay;
    if (pressed_down >= 0) velocity.y -= mode.extra_down_acceleration.at(pressed_down) * input.dt;
    velocity = damped(velocity, mode.linear_damping.at(state.time), axes);
    velocity = limited(state, velocity, mode, first, input.dt);
    if (velocity.y > 0 && input.grounded_wheels == 0) velocity.y *= 1 - common.in_air_upwards_damping;
    body.set_linear_velocity(velocity);

    // The tuning is multiplied by 2 pi here, so 0.1 takes about 63 percent of the spin away in a
    // tick, and from about 0.16 on nothing is left.
    const V3 spin_damping = mode.angular_damping.at(state.time) * crash_spin::radians_per_rev;
    body.set_angular_velocity(damped(body.angular_velocity(), spin_damping, axes));
    // Comes last, so that neither a spin given in play nor what the damping leaves exceeds the
    // limits.
    crash_roll::rev_limits(state, body);
    state.time += input.dt;
}

}  // namespace

void CrashMachine::step(CrashInput input, Air& air, CrashBody& body, const CornerWorld* world, CrashRandom& random) {
    // is_stranded stands first in the condition because it also runs the lying clock, which has to
    // see every tick.
    if (is_stranded(state, input, body) && input.cause == CrashCause::None) input.cause = CrashCause::Simple;
    const bool first = choose_mode(state, *config, input, body, world, random);

    state.center_of_mass = input.center_of_mass;
    if (state.mode != crash_mode::none && state.mode != crash_mode::remote) {
        const CrashStep crash_step{state, *config, input, body, first};
        play(crash_step);
        settle(crash_step);
    }
    state.last_velocity = body.linear_velocity();

    if (body.center_of_mass_local() != state.center_of_mass) body.set_center_of_mass_local(state.center_of_mass);
    if (state.mode != crash_mode::none) {
        // Remote crashes come here too, though they are neither played nor settled.
        body.set_undo_gravity({});
        air.state = AirState::Crashing;
    }
}

}  // namespace qv_vehicle
