/*
 * Works out what the stick and outside events do to the chase camera: free look, shakes, the bump
 * after a blow, the lean in contact with a car and the turn towards a point of interest.
 * `Inputs::apply` first copies the caller's values into ChaseState; the functions then read or
 * advance their part of it and move the eye or turn the axes they are given. Blow and power play
 * shakes come in two halves with shared angles, magnitude and phase. The half for the eye has to
 * run first, as it advances what the roll half reads.
 */
#include "qv-camera/chase_events.hpp"

#include "qv-camera/noise.hpp"

namespace qv_camera {

using math::turned;
using qv_math::cosine;
using qv_math::cross;
using qv_math::dot;
using qv_math::sine;

// Overwrites these fields on each call, so a change that the events make to them, such as the
// scaled stick, lasts for one tick. Nothing here counts `nemesis_collision_time` on; the caller
// has to.
void Inputs::apply(ChaseState& state) const {
    state.free_look_stick = free_look_stick;
    state.nemesis_collision_time = nemesis_collision_time;
    state.value_968 = value_968;
    state.position_offset = position_offset;
    state.rotation_offset = rotation_offset;
    state.interest_point = interest_point;
    state.interest_value = interest_value;
    state.interest_weight = interest_weight;
    state.powerplay_level = powerplay_level;
    state.nemesis.nemesis_distance = nemesis_distance;
    state.vector_932 = vector_932;
    state.vector_948 = vector_948;
    state.close_view = close_view;
    state.shake_boost = shake_boost;
    state.free_look_release = free_look_release;
    state.springs_off = springs_off;
}

namespace chase_events {

namespace {

// Where the stick points: the angle that the view turns away from the course. Nothing while it rests.
std::optional<float> stick_angle(ChaseState& state, const FreeLook& settings) {
    constexpr float threshold = 0.67f;
    // References into the state, so the writes below change the stored stick itself.
    float& x = state.free_look_stick[0];
    float& y = state.free_look_stick[1];
    // With `use_last_input` a released stick keeps its last direction, and the view stays turned.
    // Both axes have to be below the threshold for that.
    if (std::abs(x) < threshold && std::abs(y) < threshold && settings.use_last_input) {
        x = state.last_stick[0];
        y = state.last_stick[1];
    }
    // Stored before x is scaled, so the remembered deflection is the player's own.
    state.last_stick = {x, y};

    const float deflection = std::sqrt(x * x + y * y);
    // A push towards positive x with little y counts as none: with a limit of 0.2, (0.9, 0.1)
    // gives nothing. As it is remembered as the last input, it also ends a free look that
    // `use_last_input` would hold.
    const bool pushed =
        deflection > threshold && !(x > 0 && std::abs(y) < settings.disable_at_less_than_left_right_input);
    if (!pushed) return std::nullopt;
    // Scaled to a cosine, and clamped because rounding could leave the range of the arc cosine.
    // (0, 0.8) gives pi / 2, (-1, 0) gives pi, and (0, -0.8) gives 3 pi / 2 by the branch below.
    x = std::clamp(x / deflection, -1.0f, 1.0f);
    return y < 0 ? two_pi - math::acos_x(x) : math::acos_x(x);
}

// The shortest turn of the world's up onto `up`.
Quat tilt_to(const V3& up) {
    constexpr float parallel = 1e-6f;
    const V3 axis = cross(world_up, up);
    // Also catches an `up` that points straight down, where the sum below would be zero in all
    // four parts and could not be normalised.
    if (length(axis) <= parallel) return {};
    // The cross product with 1 + cosine, normalised, is the turn by the whole angle, without any
    // arc cosine. At 90 degrees the axis has length 1 and w is 1, which gives 0.707, the cosine of
    // the half angle.
    return math::normalised(Quat{axis.x, axis.y, axis.z, 1 + dot(world_up, up)});
}

// The view stands upright on the ground, and in the world during a jump.
void follow_ground(ChaseState& state, float dt, const FreeLook& settings, const ChaseTarget& car) {
    const bool in_air = car.air_time > settings.world_up_minimum_in_air_time;
    const Quat target = tilt_to(in_air ? world_up : car.ground_normal);
    // Once free look has faded out the up jumps to its target, so the next one starts from the
    // present ground and not from an old slope.
    if (state.free_look_time == 0) {
        state.free_look_up = target;
        return;
    }
    const float share = std::min(1.0f, settings.up_interpolation_rate * dt) *
                        (in_air ? settings.up_interpolation_rate_in_air_scale : 1);
    state.free_look_up = math::slerp(state.free_look_up, target, share);
}

// A blow's and a power play's shakes differ only in where their settings stand.
template <class Settings>
void shake_angle(float& angle, float magnitude, float phase, const Settings& settings) {
    const float noise = noise::fbm_plain(phase, settings.noise_persistence, settings.noise_number_of_octaves);
    // Mixes new noise with the last angle: a `smoothing` of 0.25 takes a quarter of the new and
    // keeps three quarters of the old, and 1 keeps nothing.
    angle = magnitude * radians_per_degree * noise * settings.smoothing + (1 - settings.smoothing) * angle;
}

template <class Settings>
void shake_eye(ShakeAngles& angles, float& magnitude, float phase, float dt, const Settings& settings,
               const Basis& basis, const V3& focus, V3& eye) {
    // Pitch, yaw and, in `shake_basis`, roll read the same noise 20 apart, so that they do not
    // move in step.
    shake_angle(angles.pitch, magnitude, phase, settings);
    eye = focus + turned(eye - focus, basis.side, angles.pitch * settings.pitch_scale);
    shake_angle(angles.yaw, magnitude, phase + 20, settings);
    // Starts from the eye that the pitch has moved. Turning about the focal point keeps the
    // distance to it.
    eye = focus + turned(eye - focus, basis.up, angles.yaw * settings.yaw_scale);
    // Fades after its use and stops at 0, so the roll half already sees the lowered value.
    magnitude = std::max(0.0f, magnitude - dt * settings.decay_rate);
}

template <class Settings>
void shake_basis(ShakeAngles& angles, float magnitude, float phase, const Settings& settings, Basis& basis) {
    if (!(magnitude > 0)) return;
    shake_angle(angles.roll, magnitude, phase + 40, settings);
    basis = turned(basis, basis.forward, angles.roll * settings.roll_scale);
}

// What is at the lower bound or below gives 0, at the upper one and above `most`.
float between(float value, float lower, float upper, float most) {
    // Equal bounds never reach the division, since a value above the lower one is then not below
    // the upper. Between 2 and 6 with a most of 10, a value of 3 gives 2.5.
    if (!(value > lower)) return 0;
    return value < upper ? most * (value - lower) / (upper - lower) : most;
}

}  // namespace

float free_look(ChaseState& state, float dt, const FreeLook& settings, const ChaseTarget& car, float heading) {
    // Kept because the tick that ends a look back has to jump as well as the one that begins it.
    const bool was_looking_back = state.looking_back;
    const auto angle = stick_angle(state, settings);
    state.free_look_active = angle.has_value();
    // Within pi / 8, or 22.5 degrees, of straight back.
    state.looking_back = angle && *angle > 7 * pi / 8 && *angle < 9 * pi / 8;

    float target = state.course_yaw;
    if (angle) {
        // Counts from the raw heading, not from the smoothed `course_yaw` that serves as target
        // while the stick rests.
        target = heading + *angle + state.in_air.offset;
        if (target > two_pi) target -= two_pi;
        // One clock runs up while the stick is pushed and down while it rests, so a look broken
        // off halfway goes back from where it was.
        state.free_look_time = std::min(state.free_look_time + dt, settings.interpolation_time);
    } else {
        state.free_look_time = std::max(0.0f, state.free_look_time - dt);
    }
    target += state.rotation_offset.y;

    if (state.looking_back || was_looking_back) {
        // A jump, because swinging through half a circle would sweep the view past the side of the
        // car.
        state.view_yaw = math::wrapped(target);
    } else {
        // Takes the shorter way round, and at most the whole of it, so that a long tick does not
        // overshoot.
        float turn =
            math::wrapped_once(target - state.view_yaw) * std::min(1.0f, settings.yaw_change_fraction_rate * dt);
        if (settings.use_maximum_rate)
            turn = math::limited(turn, settings.yaw_change_rate_maximum * dt * radians_per_degree);
        state.view_yaw = math::wrapped(state.view_yaw + turn);
    }
    follow_ground(state, dt, settings, car);

    // Looking back needs no fade. A time of 0 has to leave here too, before it becomes a divisor.
    if (state.looking_back || !(settings.interpolation_time > 0)) return 1;
    // Slow at both ends: a quarter of the time gives about 0.15, and half gives 0.5.
    return (1 - cosine(pi * state.free_look_time / settings.interpolation_time)) / 2;
}

void free_look_position(const ChaseState& state, const FreeLook& settings, const ChaseTarget& car, float amount,
                        V3& eye) {
    const float away = settings.position_distance;
    // The yaw's direction is (-sine, 0, cosine), so this lies `away` metres against it.
    // `free_look_up` then tilts the place with the ground.
    const V3 behind = {away * sine(state.view_yaw), settings.position_height, -away * cosine(state.view_yaw)};
    eye += (car.position + state.free_look_up.rotate(behind) - eye) * amount;
}

void shake_position(ChaseState& state, float dt, const ChaseTarget& car, CollisionKind kind,
                    const CollisionShake& settings, const Basis& basis, const V3& focus, V3& eye) {
    const auto i = static_cast<std::size_t>(kind);
    float& magnitude = state.shake_magnitudes[i];
    if (car.collided(kind)) {
        const float impulse = length(car.collision_velocity - car.velocity);
        // The larger one wins, so a light touch does not cut short the shake of a hard blow.
        magnitude = std::max(
            magnitude, between(impulse, settings.minimum_impulse, settings.maximum_impulse, settings.maximum_angle));
    }
    // Without a shake the phase stands still, and the next blow goes on from there.
    if (!(magnitude > 0)) return;
    noise::advance(state.shake_phases[i], state.shake_directions[i], dt, settings.noise_rate);
    shake_eye(state.shakes[i].angles, magnitude, state.shake_phases[i], dt, settings, basis, focus, eye);
}

void shake_roll(ChaseState& state, CollisionKind kind, const CollisionShake& settings, Basis& basis) {
    const auto i = static_cast<std::size_t>(kind);
    // Uses the phase and magnitude that `shake_position` left in this tick, so the two have to run
    // in that order.
    shake_basis(state.shakes[i].angles, state.shake_magnitudes[i], state.shake_phases[i], settings, basis);
}

void powerplay_shake(ChaseState& state, float& loud_time, float dt, const PowerplayShake& settings, const Basis& basis,
                     const V3& focus, V3& eye) {
    if (state.powerplay_level > settings.min_powerplay_audio_threshold) {
        float angle = between(state.powerplay_level, settings.min_powerplay_audio_threshold,
                              settings.max_powerplay_audio_threshold, settings.maximum_angle);
        // With a maximum angle of 2 and a threshold of 0.8, time counts as loud above 1.6. After
        // too long of it the angle drops to 0, and the shake dies down by its decay although the
        // level stays high.
        if (angle / settings.maximum_angle > settings.shake_decay_threshold) {
            loud_time += dt;
            if (loud_time > settings.shake_decay_time_max_threshold) angle = 0;
        } else {
            // Runs back as fast as it ran up, but only while the level is above the lower
            // threshold; below that it stands still.
            loud_time = std::max(0.0f, loud_time - dt);
        }
        state.powerplay_magnitude = std::max(state.powerplay_magnitude, angle);
    }
    if (!(state.powerplay_magnitude > 0)) return;
    auto& [phase, direction] = state.powerplay_phase;
    noise::advance(phase, direction, dt, settings.noise_rate);
    shake_eye(state.powerplay_angles, state.powerplay_magnitude, phase, dt, settings, basis, focus, eye);
}

void powerplay_roll(ChaseState& state, const PowerplayShake& settings, Basis& basis) {
    shake_basis(state.powerplay_angles, state.powerplay_magnitude, state.powerplay_phase.phase, settings, basis);
}

void nemesis_shake(ChaseState& state, float dt, const ChaseParams& params, float lateral_bump, Basis& basis) {
    const NemesisProximity& settings = params.nemesis;
    const float distance = state.nemesis.nemesis_distance;
    if (distance >= settings.shake_max_distance) {
        // Out of reach the noise goes back to its start, and the lateral bump adds no roll either.
        state.nemesis_shake_time = 0;
        return;
    }

    // Stronger for a while after it has hit the car.
    const NemesisCollisions& collisions = params.nemesis_collisions;
    const float since = state.nemesis_collision_time;
    const float grow = collisions.time_for_collision_shake_to_grow,
                decay = collisions.time_for_collision_shake_to_decay;
    float blow = 0;
    // Rises evenly and then falls: with 0.5 s to grow and 1.5 s to decay, both 0.25 s and 1.25 s
    // give 0.5. A magnitude of 3 then makes the factor 2.
    if (since < grow + decay) blow = since < grow ? since / grow : (grow + decay - since) / decay;
    const float factor = 1 + (collisions.collision_shake_magnitude - 1) * blow;

    // Grows as the distance shrinks: with a reach of 20 m, 9.9 m gives twice the strength. The 0.1
    // keeps it finite at distance 0.
    const float strength = radians_per_degree * settings.shake_max_distance / (distance + 0.1f) * factor;
    const auto angle = [&](float magnitude, float rate) {
        return magnitude * strength *
               noise::fbm_plain(rate * state.nemesis_shake_time, settings.shake_noise_persistence,
                                settings.shake_noise_number_of_octaves);
    };
    const float roll = angle(settings.shake_roll_max_magnitude, settings.shake_roll_rate) +
                       lateral_bump * params.nemesis_roll.roll_per_lateral_bump;
    basis = turned(basis, basis.forward, roll);
    basis = turned(basis, basis.up, angle(settings.shake_yaw_max_magnitude, settings.shake_yaw_rate));
    basis = turned(basis, basis.side, angle(settings.shake_pitch_max_magnitude, settings.shake_pitch_rate));
    state.nemesis_shake_time += dt;
}

namespace {

// A spring that swings `damping` times less than one that would just not swing, advanced exactly.
void swing(float& place, float& speed, float frequency, float damping, float dt) {
    // Solves the motion about 0 in closed form, so the result does not depend on how finely time
    // is cut and long ticks cannot make it blow up.
    const double x = place, v = speed, w = frequency, z = damping, t = dt;
    double new_place = 0, new_speed = 0;
    // Needs its own case, as both others divide by a root that is 0 at exactly this damping.
    if (damping == 1) {
        const double push = v + w * x, fade = std::exp(-w * t);
        new_place = (t * push + x) * fade;
        new_speed = ((1 - t * w) * push - w * x) * fade;
    } else if (damping > 1) {
        // Two fades without a swing, r1 the faster. `c` splits the start between them so that
        // place and speed fit at t = 0.
        const double root = std::sqrt(z * z - 1), r1 = -w * (z + root), r2 = w * (root - z);
        const double c = (x * r2 - v) / (r2 - r1);
        new_place = (x - c) * std::exp(r2 * t) + c * std::exp(r1 * t);
        new_speed = (x - c) * r2 * std::exp(r2 * t) + c * r1 * std::exp(r1 * t);
    } else {
        // `a` is the rate of the fade and `turn` that of the swing. The frequency has to be above
        // 0, because `turn` is a divisor.
        const double a = z * w, turn = std::sqrt(1 - z * z) * w, b = (v + x * a) / turn;
        const double fade = std::exp(-a * t), c = std::cos(turn * t), s = std::sin(turn * t);
        new_place = (x * c + b * s) * fade;
        new_speed = ((turn * b - x * a) * c - (b * a + x * turn) * s) * fade;
    }
    place = static_cast<float>(new_place);
    speed = static_cast<float>(new_speed);
}

const BumpSpring& bump_spring(const ChaseParams& params, CollisionKind kind) {
    // The kinds from 3 upwards share the last spring.
    return params.bump_springs[std::min<std::size_t>(static_cast<std::size_t>(kind), 3)];
}

// The blow's velocities along the car's axes: how they are judged, and what of them is kept.
void take_blow(ChaseState& state, const ChaseTarget& car, const BumpSpring& spring) {
    const V3 blow = car.collision_velocity - car.velocity;
    const V3 speeds = {dot(blow, car.right) * spring.velocity_multiplier_x,
                       dot(blow, car.up) * spring.velocity_multiplier_y,
                       dot(blow, car.forward) * spring.velocity_multiplier_z};
    V3 kept = speeds;
    if (car.collision_kind == CollisionKind::Environment) {
        const bool from_below = car.event_flag || car.air_time > 1;
        // Against the surroundings the vertical part is kept only for a blow from below or after a
        // jump of over a second; otherwise a blow sets it to 0.
        kept.y = from_below ? car.collision_velocity.y * spring.velocity_multiplier_y : 0;
    }

    const auto replace = [&](float V3::*axis) {
        const float speed = speeds.*axis, stored = state.bump_velocity.*axis;
        // A new speed must be above 1 and either oppose the stored one or exceed it. With 2
        // stored, 1.5 is ignored, while -1.5 and 3 replace it.
        if (!(std::abs(speed) > 1 && (speed * stored < 0 || std::abs(speed) > std::abs(stored)))) return;
        state.bump_velocity.*axis = kept.*axis;
        // Starts the pause in `bump`. A blow too weak on every axis leaves the clock running, so
        // the next tick may try again.
        state.since_bump = 0;
    };
    replace(&V3::x);
    replace(&V3::z);
    replace(&V3::y);
}

}  // namespace

float bump(ChaseState& state, float dt, const ChaseTarget& car, const ChaseParams& params, V3& eye) {
    constexpr float pause = 2;  // s, before another blow counts
    if (!params.bump.enabled) return 0;
    state.since_bump += dt;
    if (state.since_bump > pause && car.collision_time > 1 && car.collision_kind != CollisionKind::None) {
        state.bump_kind = car.collision_kind;
        take_blow(state, car, bump_spring(params, car.collision_kind));
    }

    if (state.bump_kind != CollisionKind::None) {
        const BumpSpring& spring = bump_spring(params, state.bump_kind);
        const auto advance = [&](float V3::*axis, float fastest, float strength) {
            float& speed = state.bump_velocity.*axis;
            // Limited before the spring moves, so that even a huge blow starts with a bounded
            // speed.
            speed = math::limited(speed, fastest);
            swing(state.bump.*axis, speed, strength, spring.spring_criticality, dt);
        };
        advance(&V3::x, spring.maximum_spring_velocity_x, spring.spring_strength_x);
        advance(&V3::y, spring.maximum_spring_velocity_y, spring.spring_strength_y);
        advance(&V3::z, spring.maximum_spring_velocity_z, spring.spring_strength_z);
    }
    adjust_position(state.bump, {car.right, car.up, car.forward}, eye);
    // Only this kind hands a value on, which `nemesis_shake` turns into roll.
    return state.bump_kind == CollisionKind::NemesisTruck ? state.bump.z : 0;
}

void car_lean(ChaseState& state, float dt, const ChaseTarget& car, const CarLean& settings, V3& eye) {
    if (!settings.enabled) return;
    state.since_contact += dt;
    if (car.collided(CollisionKind::Car)) {
        state.contact_side = car.contact_side;
        const float side = car.contact_side.x;
        // A touch counts if the camera is upright or already leans to that side. One from the
        // other side has to wait until the lean has gone.
        if (state.lean == 0 || (side > 0 && state.lean > 0) || (side < 0 && state.lean <= 0)) {
            state.since_contact = 0;
            state.lean_direction = side > 0 ? 1.0f : -1.0f;
        }
    }
    // Touches with short enough gaps count as one contact; a longer gap starts the time again from
    // 0.
    state.lean_time = state.since_contact <= settings.max_time_between_collisions ? state.lean_time + dt : 0;

    if (state.lean_time <= settings.min_lean_time) {
        state.lean = math::towards(state.lean, 0, dt * settings.lean_decay);
    } else {
        // Between 1 and 3 s, a contact of 2 s gives half the lean, and from 3 s on it stays at 1.
        state.lean = state.lean_direction * between(state.lean_time, settings.min_lean_time, settings.max_lean_time, 1);
    }
    const V3 offset = {settings.lean_offset_x, settings.lean_offset_y, settings.lean_offset_z};
    adjust_position(offset * state.lean, {car.right, car.up, car.forward}, eye);
}

float adjust_position(const V3& offset, const Basis& axes, V3& point) {
    point += axes.to_world(offset);
    return point.z;
}

// How far the view may turn towards a direction, of which `ahead` and `aside` are the parts along and across the view.
static float interest_angle(float ahead, float aside, float weight, float most) {
    const float reach = std::sqrt(ahead * ahead + aside * aside);
    const float c = reach == 0 ? ahead : ahead / reach;
    // The weight draws the cosine towards 1, and the larger cosine is the smaller angle, which
    // sets the limit. A point at 90 degrees with weight 0.5 gives a cosine of 0.5, so 60 degrees,
    // or 30 if that is the most.
    return math::acos_x(std::max(cosine(most * radians_per_degree), (c - 1) * weight + 1));
}

void interest_point(const ChaseState& state, const ChaseTarget& car, const InterestPoint& settings, const V3& eye,
                    Basis& basis) {
    const V3 way = state.interest_point - eye;
    // The point's direction in the view's own axes, taken before either turn so that yaw and pitch
    // start from the same view.
    const V3 direction = math::normalised(V3{dot(way, basis.side), dot(way, basis.up), dot(way, basis.forward)});
    const float weight = state.interest_weight;
    const float yaw = interest_angle(direction.z, direction.x, weight, settings.max_rotation_yaw_change);
    const float pitch = interest_angle(direction.z, direction.y, weight, settings.max_rotation_pitch_change);
    // The arc cosine has no sign, so the way to turn comes from the side on which the point lies.
    // Both turns go about the car's axes, not the view's.
    basis = turned(basis, car.right, direction.y >= 0 ? -pitch : pitch);
    basis = turned(basis, car.up, direction.x <= 0 ? -yaw : yaw);
}

}  // namespace chase_events
}  // namespace qv_camera
