/*
 * Moves a camera after a car, tick by tick, from the car's motion, the caller's inputs and what
 * `state_` remembers. The updates end in `step`, which finds the course, places the eye, aims it,
 * adds roll and field of view, and lays bumps, shakes and collision over the result. The order
 * matters, since the parts pass values on through `state_` and the caller's camera, whose last
 * field of view and axes are read before new ones are written. `reset` comes before the first
 * update: it fills state and camera, runs one step and stills the springs.
 */
#include "qv-camera/chase.hpp"

namespace qv_camera {

using math::limited;
using math::tan_x;
using math::towards;
using math::unit;
using qv_math::cosine;
using qv_math::cross;
using qv_math::dot;
using qv_math::sine;

namespace {

constexpr float tick = 1.0f / 60;    // s
constexpr float close_share = 0.9f;  // of distance and field of view in the close view

// What a car can hit so that the view shakes. A drifting car touches walls all the time.
std::span<const CollisionKind> shaking_kinds(const ChaseTarget& car) {
    using enum CollisionKind;
    // Static, because the span that is returned only points at them and has to outlive the call.
    static constexpr CollisionKind all[] = {Car, Environment, Furniture}, drifting[] = {Car, Furniture};
    if (car.drifting) return drifting;
    return all;
}

// The change for a slope, which grows with its angle up to a most.
float slope_change(const ElevationChange& settings, float degrees) {
    // Uphill and downhill have their own limits, and the angle counts without its sign, so the
    // direction of the change comes from the settings. With a maximum change of 2 at 10 degrees, a
    // slope of 5 gives 1 and one of 15 gives 2. A maximum angle of 0 gives the full change on any
    // slope and never reaches the division.
    const float angle = degrees > 0 ? settings.uphill_maximum_angle : settings.downhill_maximum_angle;
    const float change = degrees > 0 ? settings.uphill_maximum_change : settings.downhill_maximum_change;
    if (degrees == 0) return 0;
    return std::abs(degrees) >= angle ? change : std::abs(degrees) * change / angle;
}

}  // namespace

void ChaseCamera::update(float dt, const ChaseTarget& car, Camera& camera) {
    update_with(dt, car, {}, camera);
}

void ChaseCamera::update_with(float dt, const ChaseTarget& car, const Inputs& inputs, Camera& camera) {
    NoWorld nothing;
    update_in_world(dt, car, inputs, nothing, camera);
}

void ChaseCamera::update_in_world(float dt, const ChaseTarget& car, const Inputs& inputs, CameraWorld& world,
                                  Camera& camera) {
    // The inputs have to be in the state before the step, which reads the stick, the nemesis
    // distance and the switches from there.
    inputs.apply(state_);
    step(dt, car, inputs.chassis, world, camera);
}

void ChaseCamera::step(float dt, const ChaseTarget& car, const Chassis& chassis, CameraWorld& world, Camera& camera) {
    // Kept before anything writes to the camera, for the collision at the end of the step.
    const V3 previous = camera.position;
    const auto course = follow_course(dt, car);
    // Without a course the camera keeps its view from the tick before, and the springs and timers
    // below stand still.
    if (!course) return;
    const float heading = course->heading + powerslide(car);
    cam_common::yaw_follow(state_.course_yaw, dt, heading, car, params_.yaw_change_rate);
    // A stick at (-1, 0) stands for an angle of pi, so a release is handled as a look straight
    // back, whatever the player does with the first two axes.
    if (state_.free_look_release)
        state_.free_look_stick = {-1, 0, state_.free_look_stick[2], state_.free_look_stick[3]};
    // Needs the new `course_yaw`, to which the view returns when the stick rests. It sets
    // `view_yaw`, `free_look_active` and `looking_back` for the lines below, and returns the share
    // of free look, 0 to 1.
    const float free_look = chase_events::free_look(state_, dt, params_.free_look, car, heading);
    state_.nemesis.follow(params_.nemesis);

    // Where the camera stands.
    const auto [distance, height] = place(dt, car, camera.fov_16_to_9);
    // The distance has a sign: at yaw 0 the course runs along +z, so -5 puts the eye 5 m behind
    // the car and 5 puts it ahead. Ahead of the car the height is made positive.
    V3 eye = car.position + V3{-distance * sine(state_.view_yaw), distance > 0 ? std::abs(height) : height,
                               distance * cosine(state_.view_yaw)};
    const bool on_springs = !state_.free_look_active && !state_.springs_off;
    if (on_springs) eye += lag_behind(dt, car);
    // Only the height is smoothed here. `state_.eye.y` still holds the height of the last tick,
    // while x and z are taken fresh.
    cam_common::follow_height(state_.eye.y, eye.y, state_.vertical_rate, dt, params_.vertical_rates, car);
    eye = state_.eye = {eye.x, state_.eye.y, eye.z};
    const V3 focal_point = focus(car, course->direction, free_look);
    // Works on the local eye and not on `state_.eye`, as the shakes do too, so that neither gets
    // into the height that the next tick starts from.
    if (free_look > 0) chase_events::free_look_position(state_, params_.free_look, car, free_look, eye);
    // The new axes do not exist yet, so the eye is shaken about those of the last tick.
    shake_eye(dt, car, camera.basis, focal_point, eye);

    // Where it looks.
    const V3 view = cam_common::look_into_slide(focal_point - eye, state_.look_yaw, dt, car, params_.look_yaw,
                                                !state_.free_look_active);
    // A view without length, or one straight up or down, leaves no level side axis to build from.
    // The camera then moves but keeps its old axes.
    constexpr float none = 1e-6f;
    const V3 forward = math::normalised(view);
    if (length(view) <= none || std::abs(forward.y) >= 1 - none) {
        camera.position = eye;
        return;
    }
    follow_roll(dt, car);
    follow_fov(dt, car, camera);
    for (Spring* spring : {&state_.offset_spring_up, &state_.offset_spring_forward}) {
        spring->config(1, 20, 0.1f, 3, 100);
        spring->step(dt);
    }
    if (on_springs) land(dt, car);
    // Moves the eye after `forward` has been found, so a bump shifts the view without turning it.
    // It also has to come before the eye is copied to the camera.
    const float lateral_bump = chase_events::bump(state_, dt, car, params_, eye);

    // Takes away the part of the world's up that lies along the view; what is left stands at right
    // angles to it. The check above keeps this from being zero.
    const V3 up = math::normalised(world_up - forward * forward.y);
    camera.position = eye;
    camera.basis =
        math::turned(Basis{cross(up, forward), up, forward}, forward, state_.roll + state_.rotation_offset.z);
    shake_view(dt, car, lateral_bump, camera);
    if (on_springs) {
        // The landing spring lifts the camera and tips it in proportion, so both fade together as
        // the spring comes back to 0.
        const float risen = state_.landing_spring.position;
        camera.position.y += risen;
        camera.rotate_about(camera.basis.side, risen * params_.landing_spring.rest_length_to_pitch);
    }
    camera.position += car.forward * state_.offset_spring_forward.position + car.up * state_.offset_spring_up.position;

    chase_world::chassis_box(state_, chassis);
    // Comes after everything that moves the camera by springs and shakes, so that it judges the
    // place where the camera would really stand.
    chase_world::camera_collision(state_, car, camera, previous, world);
    // Runs after the collision, so in the close view this distance has the last word.
    if (state_.close_view) keep_distance(car, camera);
}

std::optional<cam_common::Course> ChaseCamera::follow_course(float dt, const ChaseTarget& car) {
    return cam_common::course_follow(
        state_.in_air, dt, car,
        {params_.course_follow, params_.in_air_course_follow, params_.free_look.follow_course_in_air});
}

// Swings the camera out while the car drifts.
float ChaseCamera::powerslide(const ChaseTarget& car) const {
    if (!car.drifting) return 0;
    const Powerslide& settings = params_.powerslide;
    // The shares of time and slip are multiplied, so the full swing needs both a long drift and a
    // wide slip. Its side comes from the sideways velocity below.
    const float angle = settings.max_yaw_change * radians_per_degree *
                        unit(car.drift_time / settings.time_to_max_angle) *
                        unit(std::abs(car.slip_degrees) / settings.max_slip_angle);
    return car.local_velocity.x < 0 ? angle : -angle;
}

// Adds up the signed distance and the height from the basic place, the nemesis, the speed and the
// slope. `fov` is still the one of the last tick, because the new one is set later in the step.
ChaseCamera::Place ChaseCamera::place(float dt, const ChaseTarget& car, float fov) {
    float distance = params_.basic_position.distance;
    const VerticalFov& settings = params_.vertical_fov;
    if (settings.auto_correct_fov) {
        // The car keeps its size in the picture when the lens changes.
        const float to_rear = settings.approx_distance_between_focal_point_and_car_rear;
        // The lens at speed 0 is the measure. Take a distance of -6, 2 m to the rear, and
        // half-angle tangents of 0.5 at first and 0.625 now: -4 * 0.5 / 0.625 - 2 = -5.2, so a
        // wider lens brings the camera nearer.
        const float first_fov = settings.speed_to_fov_curve.eval(0) * radians_per_degree;
        distance = tan_x(first_fov / 2) * (distance + to_rear) / tan_x(fov / 2) - to_rear;
    }
    // Shrinks the basic distance alone; the changes added below keep their full size.
    if (state_.close_view) distance *= close_share;

    const Place change = speed_change(car);
    // Has to run before the return, which reads the elevation values that it moves.
    follow_slope(dt, car, false);
    return {distance + state_.nemesis.distance + change.distance + state_.elevation_distance,
            params_.basic_position.height + state_.nemesis.height + change.height + state_.elevation_height};
}

ChaseCamera::Place ChaseCamera::speed_change(const ChaseTarget& car) const {
    const SpeedDependence& settings = params_.speed_dependence;
    const float mph = car.mph();
    // Grows evenly up to the maximum speed and then stays: 60 mph of 120 gives half the change.
    // The part for `high_speed` comes on top and has no limit here.
    const float share = mph < settings.maximum_speed ? mph / settings.maximum_speed : 1;
    return {share * settings.distance_change_maximum + car.high_speed * settings.high_speed_distance_change,
            share * settings.height_change_maximum + car.high_speed * settings.high_speed_height_change};
}

void ChaseCamera::follow_slope(float dt, const ChaseTarget& car, bool at_once) {
    constexpr float in_air = 0.1f;  // s
    // In a jump the slope counts as 0, so both offsets sink back; the short wait keeps small hops
    // from starting that.
    const float slope = car.air_time < in_air ? math::asin_x(car.slope_sine) * degrees_per_radian : 0;
    const auto follow = [&](float& value, const ElevationChange& settings) {
        const float way = slope_change(settings, slope) - value;
        // The share stops at 1, so a long tick cannot overshoot. With a fraction of 2 and a tick
        // of 1/60 s, a way of 3 m gives a step of 0.1 m, which the rate may cut further. `at_once`
        // goes the whole way.
        const float share = std::min(1.0f, params_.elevation_follow.change_fraction * dt);
        value += at_once ? way : limited(share * way, params_.elevation_follow.maximum_change_rate * dt);
    };
    follow(state_.elevation_height, params_.elevation_height);
    follow(state_.elevation_distance, params_.elevation_distance);
}

// Where the camera lags behind its place, and moves aside in a slide.
V3 ChaseCamera::lag_behind(float dt, const ChaseTarget& car) {
    constexpr float standing = 0.1f;  // m/s
    const SpeedToPositionSpring& settings = car.drifting ? params_.drift_spring : params_.standard_spring;
    const float speed = length_squared(car.velocity) > standing ? car.speed() : 0;
    // A tick of almost no length counts as no acceleration, which avoids dividing by nearly 0.
    const float acceleration = dt > 1e-5f ? (speed - state_.last_speed) / dt : 0;
    state_.last_speed = speed;
    state_.last_vertical_speed = car.velocity.y;

    float aside = 0;
    if (speed > standing) {
        const float mph = speed * mph_per_mps;
        const bool gains = acceleration > 0;
        state_.long_spring.config(1, settings.long_strength, settings.long_dampening, settings.long_max_displacement,
                                  settings.long_max_velocity);
        // The minus sign sets the rest place against the acceleration: with a positive curve value
        // the camera falls back as the car gains speed and closes up as it brakes. Each case has
        // its own curve over speed.
        state_.long_spring.rest = -acceleration * (gains ? settings.speed_to_long_accel_to_spring_rest_length_curve
                                                         : settings.speed_to_long_decel_to_spring_rest_length_curve)
                                                      .eval(mph);
        state_.long_spring.step(dt);
        state_.pitch_spring.config(1, settings.pitch_strength, settings.pitch_dampening,
                                   settings.pitch_max_displacement, settings.pitch_max_velocity);
        state_.pitch_spring.rest =
            -acceleration * (gains ? settings.speed_to_long_accel_to_pitch_spring_rest_length_curve
                                   : settings.speed_to_long_decel_to_pitch_spring_rest_length_curve)
                                .eval(mph);
        state_.pitch_spring.step(dt);
        aside = settings.angle_to_side_movement_curve.eval(std::abs(car.slip_degrees)) *
                settings.speed_to_side_movement_scale_curve.eval(mph);
        if (car.slip_degrees < 0) aside = -aside;
    } else {
        // At a standstill the springs are let back to 0, and `aside` stays 0, so the slide offset
        // goes home as well.
        for (Spring* spring : {&state_.long_spring, &state_.pitch_spring}) {
            spring->rest = 0;
            spring->relax(1, dt);
        }
    }
    // Limits the sideways speed, so a slide that changes sides does not throw the camera across.
    // At 3 m/s a tick of 1/60 s moves it 0.05 m at most.
    state_.side_offset = towards(state_.side_offset, aside, settings.max_lat_movement_per_second * dt);

    const float moved = std::abs(state_.side_offset);
    // Height and forward shift follow the size of the side offset, so slides to either side look
    // alike.
    return car.right * state_.side_offset + car.up * (settings.up_scale_factor * moved) +
           car.forward * (settings.at_scale_factor * moved + state_.long_spring.position);
}

V3 ChaseCamera::focus(const ChaseTarget& car, const V3& course, float free_look) const {
    const FreeLook& free = params_.free_look;
    float height = cam_common::focal_rise(params_.focal_point_rise, car) + params_.focal_point.height;
    float distance = params_.focal_point.distance;
    if (free_look > 0) {
        height += (free.focal_point_height - height) * free_look;
        distance += (free.focal_point_distance - distance) * free_look;
    }
    // The nemesis height is added after the blend, so it counts in full during free look too.
    return car.position + course * distance + world_up * (height + state_.nemesis.focal_height);
}

void ChaseCamera::shake_eye(float dt, const ChaseTarget& car, const Basis& basis, const V3& focus, V3& eye) {
    // Each shake turns the eye that the one before has already moved, all about the same focal
    // point.
    for (const CollisionKind kind : shaking_kinds(car)) {
        const CollisionShake& settings = params_.collision_shakes[static_cast<std::size_t>(kind)];
        chase_events::shake_position(state_, dt, car, kind, settings, basis, focus, eye);
    }
    chase_events::powerplay_shake(state_, powerplay_shake_time_, dt, params_.powerplay_shake, basis, focus, eye);
}

// Comes back to level twice as fast as it leaves it.
void ChaseCamera::follow_roll(float dt, const ChaseTarget& car) {
    const float target = cam_common::roll_target(params_.roll, car) + state_.rotation_offset.z;
    const float step = (target - state_.roll) * std::max(1.0f, params_.roll.change_fraction_rate * dt);
    // It levels when the step goes against the present roll or the target is smaller: from 4
    // degrees to 1 is levelling, from 1 to 4 is not. At 30 degrees per second and 1/60 s that
    // allows 1 degree a tick instead of 0.5.
    const bool levels = step * state_.roll < 0 || std::abs(target) < std::abs(state_.roll);
    const float most = params_.roll.change_rate_maximum * dt * radians_per_degree;
    state_.roll += limited(step, levels ? 2 * most : most);
}

void ChaseCamera::follow_fov(float dt, const ChaseTarget& car, Camera& camera) const {
    const VerticalFov& settings = params_.vertical_fov;
    const float fov = state_.free_look_active ? std::min(settings.free_look_field_of_view, 90.0f) * radians_per_degree
                                              : cam_common::speed_fov(settings, car);
    // Looking back takes the new field of view at once, to match the yaw, which jumps in the same
    // tick.
    cam_common::follow_fov(camera, fov,
                           state_.looking_back ? 1 : std::min(1.0f, settings.vertical_fov_change_fraction_rate * dt));
    if (state_.close_view) {
        camera.fov_16_to_9 *= close_share;
        camera.fov_4_to_3 *= close_share;
    }
}

// The longer the jump, the higher the camera rises, to sink again after the landing.
void ChaseCamera::land(float dt, const ChaseTarget& car) {
    constexpr float settled = 2;  // s after the landing
    const LandingSpring& settings = params_.landing_spring;
    Spring& spring = state_.landing_spring;
    // Stays at 0 in the air, so the two seconds are counted from the touchdown.
    state_.ground_time = std::abs(car.air_time) > 1e-6f ? 0 : state_.ground_time + dt;
    if (state_.ground_time <= settled) {
        spring.config(1, settings.spring_strength, settings.spring_dampening, settings.spring_max_displacement * 0.95f,
                      settings.spring_max_velocity);
        // With a factor of 0.1 and a most of 0.3, two seconds in the air raise the rest place to
        // 0.2 m and five to 0.3 m. On the ground an air time of 0 sets it back to 0 and the spring
        // swings out.
        spring.rest = std::min(car.air_time * settings.time_in_air_to_rest_length, settings.max_rest_length);
        spring.step(dt);
    } else {
        spring.rest = 0;
        spring.relax(1, dt);
    }
}

void ChaseCamera::shake_view(float dt, const ChaseTarget& car, float lateral_bump, Camera& camera) {
    const float boost = state_.close_view || state_.shake_boost ? 1.2f : 1;
    cam_common::speed_shake(state_.speed_shake, dt, car, params_.speed_shake, boost, camera);
    chase_events::nemesis_shake(state_, dt, params_, lateral_bump, camera.basis);
    // The roll half of the shakes, whose phase and magnitude `shake_eye` has already advanced in
    // this tick.
    for (const CollisionKind kind : shaking_kinds(car)) {
        const CollisionShake& settings = params_.collision_shakes[static_cast<std::size_t>(kind)];
        chase_events::shake_roll(state_, kind, settings, camera.basis);
    }
    chase_events::powerplay_roll(state_, params_.powerplay_shake, camera.basis);
    chase_events::car_lean(state_, dt, car, params_.car_lean, camera.position);
    // At weight 0 both turns would come out as 0, so nothing is lost by skipping them.
    if (state_.interest_weight != 0)
        chase_events::interest_point(state_, car, params_.interest_point, camera.position, camera.basis);
}

void ChaseCamera::keep_distance(const ChaseTarget& car, Camera& camera) const {
    constexpr float nearest = 6;  // m
    // Measured along the view and not straight to the car: a car 4 m ahead moves the camera back
    // by 2 m, and one that is 1 m behind it by 7 m.
    const float ahead = dot(car.position - camera.position, camera.basis.forward);
    if (ahead < nearest) camera.position -= camera.basis.forward * (nearest - ahead);
}

void ChaseCamera::reset(const ChaseTarget& car, Camera& camera) {
    state_ = {};
    const auto course = follow_course(tick, car);
    // The state is already cleared here, but the camera stays as it was.
    if (!course) return;
    state_.free_look_up = {};
    state_.course_yaw = state_.view_yaw = course->heading;
    follow_slope(tick, car, true);
    state_.vertical_rate = cam_common::vertical_rate(params_.vertical_rates, car);
    // Starts the smoothed height near its target; from the 0 of the cleared state the camera would
    // climb up to the car in view.
    state_.eye.y = car.position.y + params_.basic_position.height + speed_change(car).height + state_.elevation_height;

    camera.position =
        car.position + car.forward * params_.basic_position.distance + car.up * params_.basic_position.height;
    camera.basis = {car.right, car.up, car.forward};
    // Has to be set before the step below, since `place` may divide by the tangent of half this
    // angle.
    camera.fov_16_to_9 = params_.vertical_fov.speed_to_fov_curve.eval(car.mph()) * radians_per_degree;
    camera.fov_4_to_3 = 0.75f * camera.fov_16_to_9;

    state_.last_speed = car.speed();  // so that the step sees no acceleration
    state_.last_vertical_speed = car.velocity.y;
    state_.speed_shake.direction = state_.powerplay_phase.direction = state_.lean_direction = 1;
    state_.shake_directions.fill(1);
    state_.bump_kind = CollisionKind::None;
    state_.since_contact = 999;  // or the camera would lean as if a car had just been touched
    // A whole step with empty inputs, which puts the camera where the normal path would have it.
    update(tick, car, camera);

    for (Spring* spring : {&state_.long_spring, &state_.pitch_spring, &state_.landing_spring, &state_.offset_spring_up,
                           &state_.offset_spring_forward}) {
        // The step has stirred the springs. Clearing them afterwards lets the first real tick
        // start at rest.
        spring->clear();
    }
    state_.roll = 0;
    state_.position_offset = state_.rotation_offset = {};
}

std::vector<state_words::Word> ChaseCamera::state_words() const {
    // Passes on where `side_offset` lies within ChaseState, so the order of that struct's fields
    // matters to this list.
    return state_words::list(state_, offsetof(ChaseState, side_offset), 1120);
}

void ChaseCamera::load_state(const std::map<std::uint32_t, std::uint32_t>& words) {
    state_words::load(state_, words);
}

}  // namespace qv_camera
