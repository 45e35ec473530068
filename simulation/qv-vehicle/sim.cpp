/*
 * Advances one car by one tick: it settles which controls count, then sends body, controls and
 * wheel hits through a fixed chain of stages. The stages push the rigid body directly and leave
 * their results in the shared VehicleState, where later stages, or the next tick, pick them up.
 * The order is therefore part of the model: contacts gathered since the last tick come first, and
 * the suspension has to find the ground before engine, brake, drift and drive use it. A stage that
 * reads something computed further down the chain, as steering does with the drift, works with
 * last tick's value.
 */
#include "qv-vehicle/sim.hpp"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

#include "qv-vehicle/body_command.hpp"
#include "qv-vehicle/drive.hpp"
#include "qv-vehicle/handling.hpp"
#include "qv-vehicle/kinematics.hpp"
#include "qv-vehicle/units.hpp"
#include "qv-vehicle/unstick.hpp"

namespace qv_vehicle {

namespace {

// Takes the whole velocity, so falling and sliding sideways count as speed too.
float speed_mph(const RigidBodyView& body) {
    return length(body.linear_velocity()) * mph_per_mps;
}

// Signed, in m/s, along the car's own z axis: negative while it rolls backwards, near 0 in a pure
// sideways slide.
float forward_speed(const RigidBodyView& body) {
    return dot(body.linear_velocity(), body.rotation_columns().z);
}

}  // namespace

void VehicleSim::place(const RigidBodyView& body, const std::optional<std::array<V3, 4>>& wheel_centres) {
    // Assigns just the VehicleState part. Settings, influence, hold and the hull's filter and
    // surfaces belong to VehicleSim and survive, while timers return to their initial values, such
    // as 99999 s since the last contact.
    static_cast<VehicleState&>(*this) = {};
    // The crash machine lies outside VehicleState, so the reset above does not reach it. Left
    // alone, a wrecked car would still count as crashing at its new place.
    if (crash) crash->state = {};
    // Contacts and a blow from the old place would otherwise be taken for events of the first tick
    // at the new one.
    contacts.clear();
    blow.reset();
    // Has to follow the reset, which would wipe the hubs again.
    if (wheel_centres) suspension.set_hubs(settings->suspension, *wheel_centres);
    suspension.prepare(settings->suspension, body);
}

StepResult VehicleSim::step(const VehicleTick& tick) {
    // Nobody drives a wreck, and its wheels hardly turn: it comes to a halt on its own.
    constexpr Controls wreck{.handbrake = true};
    // Decided before the stages run: in the tick in which a crash begins, the driver's pedals and
    // steering still reach all stages, and the wreck's handbrake takes over in the next one.
    const Controls controls = crashing() ? wreck : tick.controls.within_range();
    return run_stages({tick.body, controls, tick.hits, tick.clearance, tick.crash, tick.dt});
}

StepResult VehicleSim::run_stages(const VehicleTick& tick) {
    ++ticks;
    time_driven += tick.dt;
    // Taken before any stage pushes the body, so later readers of the snapshot see the speed and
    // ground with which the tick began. The suspension and air it is given are still those of the
    // last tick.
    snapshot.capture(tick.body, suspension, air);
    // Sets crash_signal, which run_crash reads below, and the obstacle for the collision report
    // further down.
    take_contacts(tick);
    run_stranded(tick);
    look_for_stuck(tick.dt);
    run_crash(tick);
    hold_on_slope(tick);
    run_area_effect(tick);
    run_aero(tick);

    // Comes after run_crash, which interrupts these timers in a wreck, and before steering and
    // weight transfer, which read how long the driver has steered.
    input_timers.update(tick.controls, tick.dt);
    run_steering(tick);
    run_body_roll(tick);
    run_suspension(tick);
    run_engine(tick);
    draft.update(tick.dt);
    run_brake(tick);
    run_weight_transfer(tick);
    run_drift(tick);
    run_drive(tick);

    // Needs the grounded wheels that run_suspension has just counted. The stages above have worked
    // with the air state of the last tick, those below see the new one.
    air.count(suspension.grounded, tick.dt);
    ground.update_clearance(settings->suspension, tick.hits, tick.clearance);
    run_greased_wall(tick);
    run_high_speed_effects(tick.dt);
    run_low_speed(tick);
    // The nemesis flag is taken and lowered in one go, so one hit is reported in one tick and not
    // again in the next.
    const CollisionInput collided{
        .obstacle = obstacle, .nemesis = std::exchange(influence.nemesis_hit, false), .full_stop = hold, .dt = tick.dt};
    StepResult result{.collision = collision.update(settings->collision, collided, tick.body)};

    // Asks anew, so a crash that began in this tick is noticed here. A wreck is neither steadied
    // nor locked, and its result keeps the default RestEvent::Crashing.
    if (!crashing()) {
        steady(tick);
        result.rest = run_rest_lock(tick);
    }
    // Not earlier, because the greased wall and the rest lock still look at the contacts. From
    // here on the list is free for what the hull touches before the next tick.
    contacts.clear();
    // Stored after the last stage that changes the body. The next take_contacts passes the linear
    // velocity on as the one before the impact, so a push added after this point would look like
    // part of a hit.
    linear_velocity = tick.body.linear_velocity();
    angular_velocity = tick.body.angular_velocity();
    return result;
}

void VehicleSim::take_contacts(const VehicleTick& tick) {
    since_contact = contacts.touching() ? 0 : since_contact + tick.dt;
    // Must precede the input below, which reads the impact count and the last impact. That last
    // impact is looked at just when the count is 1, so it is not touched when there was none.
    hull_hits.update(contacts.events, crashing(), air.state == AirState::Airborne, tick.body, tick.dt);
    constexpr float hard = 1;  // m/s
    const ContactInput input{
        .velocity_before = linear_velocity,
        .air_state = air.state,
        .can_crash = crash && tick.crash,
        .crashing = crashing(),
        .vulnerable = area_effect.effect_time > 0,
        .one_impact = hull_hits.impacts == 1 && length(hull_hits.last->speed_change) > hard,
        .from_below = influence.wrecked_from_below,
        .wall_restitution = hull_surfaces.level.wall.restitution,
        .dt = tick.dt,
    };
    const ContactResult result = contact::process_events(settings->collision, input, contacts.events, tick.body);
    crash_signal = result.crash;
    obstacle = result.obstacle;
    note_blocked_ways(tick);
}

void VehicleSim::note_blocked_ways(const VehicleTick& tick) {
    // For a normal of unit length this is a cone of 60° around the car's axis. Normals point from
    // the obstacle towards the car: a wall met head-on gives -1 and blocks ahead, one met at 45°
    // gives -0.71 and still does, and a wall alongside gives 0 and blocks neither way.
    constexpr float opposite = 0.5f;  // of a normal, along the car
    // Both clocks advance first, so a contact found in the loop leaves exactly 0.
    since_blocked_ahead += tick.dt;
    since_blocked_behind += tick.dt;
    for (const ContactEvent& event : contacts.events) {
        const float along = dot(event.normal, tick.body.rotation_columns().z);
        if (along < -opposite) since_blocked_ahead = 0;
        if (along > opposite) since_blocked_behind = 0;
    }
}

void VehicleSim::run_stranded(const VehicleTick& tick) const {
    constexpr float pressed = 0.2f;  // of a pedal
    // While the engine is in reverse the brake pedal is the one that drives the car. The engine
    // stage runs later, so this is the direction chosen in the last tick. With neither pedal
    // pressed, the wanted direction is 0 and the clock for the way ahead is passed on.
    const bool backwards = engine.reversing && tick.controls.brake > pressed;
    const bool forwards = !engine.reversing && tick.controls.throttle > pressed;
    const StrandedInput input{
        .air_state = air.state,
        .grounded_wheels = suspension.grounded,
        .since_contact = since_contact,
        .speed = snapshot.speed,
        .wanted = backwards  ? -1.0f
                  : forwards ? 1.0f
                             : 0.0f,
        .since_blocked = backwards ? since_blocked_behind : since_blocked_ahead,
        .held = hold,
        .dt = tick.dt,
    };
    stranded::update(input, tick.body);
}

// A car that hangs on something with its driven wheels in the air cannot get away. Races that set
// `influence.looks_for_stuck` read `stuck` and put it back on the road.
void VehicleSim::look_for_stuck(float dt) {
    constexpr float slow_mph = 5, patience = 5;  // s
    int driven_wheels = 0;                       // on the ground
    // Wheels 0 and 1 are the front axle, 2 and 3 the rear one. A car driven by one axle is a
    // candidate as soon as one of those two wheels hangs; with all four driven, three must hang.
    for (int i = 0; i < 4; ++i) {
        const float power = i < 2 ? settings->engine.front_wheel_power : settings->engine.rear_wheel_power;
        if (power > 0 && suspension.wheels[i].grounded) ++driven_wheels;
    }
    const bool cannot_move =
        influence.looks_for_stuck && !crashing() && driven_wheels < 2 && snapshot.speed * mph_per_mps < slow_mph;
    // One tick in which the car could move starts the count again, so the 5 s must be unbroken.
    // The same tick also takes back `stuck`.
    stuck_timer = cannot_move ? stuck_timer + dt : 0;
    stuck = stuck_timer > patience;
}

void VehicleSim::run_crash(const VehicleTick& tick) {
    if (crashing()) input_timers.interrupt();
    // Taken out before the early return, so a blow that arrives while no crashes are played is
    // dropped and does not wreck the car later.
    const auto hit_from_outside = std::exchange(blow, std::nullopt);
    if (!crash || !tick.crash) return;

    CrashInput input{
        .human = influence.human,
        .top_speed = settings->engine.acceleration_vs_speed.x_max,
        .ground = snapshot.ground,
        .grounded_wheels = suspension.grounded,
        .air_time = air.air_time,
        .center_of_mass = settings->chassis.com,
        .half_width = settings->chassis.chassis_width_for_inertia * 0.5f,
        .half_length = settings->chassis.chassis_length_for_inertia * 0.5f,
        .dt = tick.dt,
    };
    // A blow from outside goes before the car's own contact; if both come in one tick, the contact
    // is not used. With neither, the machine is still stepped, so that a crash under way can go
    // on.
    if (hit_from_outside) {
        input.cause = hit_from_outside->cause;
        input.point = hit_from_outside->point;
        input.push = hit_from_outside->push;
        input.balanced = hit_from_outside->balanced;
    } else if (crash_signal) {
        const ContactEvent& hit = crash_signal->event;
        input.cause = CrashCause::Collision;
        input.point = hit.position;
        input.push = hit.normal;
        input.relative_velocity = hit.velocities.car - hit.velocities.other;
    }
    crash->step(input, air, tick.body, &tick.crash->world, tick.crash->random);
}

// On ground that it can drive on, a car does not slip down sideways.
void VehicleSim::hold_on_slope(const VehicleTick& tick) const {
    const bool near_ground = air.state == AirState::Grounded || air.state == AirState::Leaving;
    // Air state, wheel count and grip all date from the last tick here, because the suspension has
    // not run yet.
    if (!near_ground || suspension.grounded == 0 || !kinematics::wheels_usable(suspension, grip)) return;
    const V3 side = tick.body.rotation_columns().x;
    // Cancels the part of gravity that pulls along the car's side axis. If that axis rises by
    // 0.17, a tilt of about 10°, the push is 0.17 of gravity, uphill. If it falls, both factors
    // change sign and the push still points uphill.
    tick.body.force_and_spin(side * (side.y * gravity), tick.dt);
}

void VehicleSim::run_area_effect(const VehicleTick& tick) {
    // Counts down before the early return, so it also runs out for a car that ignores area
    // effects.
    slipping_past = std::max(slipping_past - tick.dt, 0.0f);
    if (influence.ignores_area_effects) return;
    area_effect.update(settings->area_of_effect, tick.controls.steer, tick.controls.throttle, slipping_past > 0, drift,
                       tick.body, tick.dt);
}

void VehicleSim::run_aero(const VehicleTick& tick) {
    const bool in_air = air.state == AirState::Airborne;
    const float speed = speed_mph(tick.body);
    // Set afresh in each tick, so a headwind that has ended leaves no wind behind.
    wind = influence.headwind ? aero::Wind::of(*influence.headwind, speed) : aero::Wind{};
    tick.body.apply_force(tick.dt, aero::force(settings->aero_dynamics, speed, in_air, tick.body, wind));
}

void VehicleSim::run_steering(const VehicleTick& tick) {
    CrashBody& body = tick.body;
    side_hit.since_right += tick.dt;
    side_hit.since_left += tick.dt;

    // Small corrections do not count as steering. Wheels that follow the driver only after a while would never follow
    // those: for them counts how long he has steered to this side, however little.
    const SteerTimer& steer = input_timers.steer;
    const bool follows = settings->steering.time_steering_to_sensitivity.eval(steer.active) > 0;
    const SteeringInput input{
        .steer = tick.controls.steer,
        .steer_time = follows ? steer.active : steer.same_side,
        .boost_gain = influence.steering_boost,
        .base_grip = engine.extra_grip,
        .speed_mph = speed_mph(body),
        .sliding = sliding(),
        .reference_point = body.center_of_mass(),
        .hit = side_hit,
        .dt = tick.dt,
    };
    const SteeringResult result = steering.update(settings->steering, input, body);

    // The nudge changes velocities and pose together. The turn is about the car's up axis as given
    // in world space, which is why its quaternion stands on the left of the orientation.
    if (const auto& nudge = result.nudge) {
        body.set_linear_velocity(body.linear_velocity() + nudge->linear_velocity);
        body.set_angular_velocity(body.angular_velocity() + nudge->angular_velocity);
        body.set_position(body.origin() + nudge->offset);
        body.set_orientation(tyre::axis_angle_quat(body.rotation_columns().y, nudge->angle) * body.orientation());
    }
    if (result.drag) {
        Wheeled{body, wheels}.force_and_spin(*result.drag, tick.dt);
    }
}

void VehicleSim::run_body_roll(const VehicleTick& tick) {
    // Takes the larger size but keeps the direction that is felt: -2 felt and 3 weighted give -3.
    // The body thus does not lean against the acceleration of the moment.
    const auto stronger = [](float felt, float weighted) {
        return std::copysign(std::max(std::abs(felt), std::abs(weighted)), felt);
    };
    // The weight transfer runs later in the tick, so the body leans with last tick's
    // accelerations.
    const WeightTransfer& weight = weight_transfer;
    body_roll.update(settings->body_roll, stronger(weight.lateral_acceleration, weight.weighted_lateral),
                     stronger(weight.longitudinal_acceleration, weight.weighted_longitudinal), sliding(), tick.dt);
}

void VehicleSim::run_suspension(const VehicleTick& tick) {
    // A wreck is not pushed out of the ground by its suspension.
    const SuspensionStep step{.dt = tick.dt, .body_roll = body_roll.matrix, .push_out = !crashing()};
    const auto pushed_out = suspension.update(settings->suspension, tick.body, tick.hits, step);
    if (pushed_out) tick.body.set_position(*pushed_out);
    // Follows the suspension update, so run_drive gets the grip of the surfaces under the wheels
    // in this tick.
    grip = handling::modifiers(settings->handling_modifiers.friction, suspension);
}

void VehicleSim::run_engine(const VehicleTick& tick) {
    const V3 rear_axle = (suspension.wheels[2].ray_start + suspension.wheels[3].ray_start) * 0.5f;
    EngineInput input = engine::gather(tick.body, wheels, rear_axle);
    input.dt = tick.dt;
    input.steer = tick.controls.steer;
    input.brake = tick.controls.brake;
    input.throttle = tick.controls.throttle;
    input.handbrake = tick.controls.handbrake;
    input.drift_exit_time = since_drift();
    input.all_down_time = air.all_down_time;
    input.collision_time = since_contact;
    // Allowed again once the hull has touched nothing for more than 2 s. A freshly placed car
    // starts far above that and need not wait.
    input.hammer_allowed = since_contact > 2 && !crashing();
    input.hold = hold || crashing();
    engine.update(settings->engine, input, tick.body);
}

void VehicleSim::run_brake(const VehicleTick& tick) {
    const BrakeInput input{
        .steer = tick.controls.steer,
        .throttle = tick.controls.throttle,
        .brake = tick.controls.brake,
        .handbrake = tick.controls.handbrake,
        .handbrake_pull = tick.controls.handbrake_pull,
        .stop = hold,
        .velocity = tick.body.linear_velocity(),
        .angular_velocity = tick.body.angular_velocity(),
        .up = snapshot.ground.y,
        .forward_speed = forward_speed(tick.body),
        .reversing = engine.reversing,
    };
    braking = brake::update(settings->brake, input);
    // The held velocity replaces the body's whole velocity, so without the check for grounded
    // wheels a car in mid-air could be stopped in its flight.
    if (braking.held_velocity && suspension.grounded > 0) tick.body.set_linear_velocity(*braking.held_velocity);
    tick.body.apply_torque(tick.dt, braking.turning_torque);
}

void VehicleSim::run_weight_transfer(const VehicleTick& tick) {
    const WeightTransferInput input{
        .steer = tick.controls.steer,
        .throttle = tick.controls.throttle,
        .same_steer_time = input_timers.steer.same_side,
        .since_drift = since_drift(),
        .wheelbase = suspension.wheelbase,
        .track = suspension.track,
        .dt = tick.dt,
    };
    weight_transfer.update(settings->weight_transfer, input, tick.body);
}

void VehicleSim::run_drift(const VehicleTick& tick) {
    const DriftInput input{
        .steer = tick.controls.steer,
        .throttle = tick.controls.throttle,
        .brake = tick.controls.brake,
        .rear_slips = {wheels[2].lateral_speed, wheels[3].lateral_speed},
        .skid_angle = steering.skid_angle,
        .grounded_wheels = suspension.grounded,
        .acceleration_factor = influence.drift_acceleration,
        .since_collision = since_contact,
        .all_down_time = air.all_down_time,
        .forced = area_effect.drift_time > 0,
        .enabled = !crashing(),
        .dt = tick.dt,
    };
    const DriftResult result = drift.update(settings->drift, input, tick.body);
    // Acceleration times dt is the speed the drift adds in this tick: 3 m/s² over 0.02 s makes
    // 0.06 m/s on the wheels.
    roll_along((result.extra_acceleration + result.maintain_acceleration) * tick.dt);
}

void VehicleSim::run_drive(const VehicleTick& tick) {
    // Engine, brake, steering and drift have all run by now, so the input gathers this tick's
    // results. The acceleration is split between the axles by their share of power.
    const float acceleration = engine.drive_acceleration * engine.traction_factor;
    DriveInput input{
        .dt = tick.dt,
        .load = weight_transfer.loads,
        .grip = grip,
        .grip_scale = crash ? crash->state.wheel_friction_scale : 1,
        .acceleration = {.front = acceleration * settings->engine.front_wheel_power,
                         .rear = acceleration * settings->engine.rear_wheel_power},
        .brake_deceleration = braking.deceleration,
        .steering_angle = steering.wheel_angle,
        .drift_angle = drift.skid_angle,
        .slides_right = influence.slides_right,
        .slides_left = influence.slides_left,
        .right_side_first = std::exchange(right_side_first, !right_side_first),
    };

    // A tail that steps out far enough keeps only some of its grip.
    const settings::Drift& tuning = settings->drift;
    // The mean keeps the signs, so slips in opposite directions cancel out.
    const float rear_slip = (wheels[2].lateral_speed + wheels[3].lateral_speed) * 0.5f;
    const Curve& limit_scale = tuning.skid_angle_to_lat_adhesive_limit_scale_curve;
    // An empty curve means that the car has no such limit, and the input keeps its default scale.
    if (!limit_scale.samples.empty() && std::abs(rear_slip) > tuning.rear_lat_slip_to_apply_adhesive_limit_scale)
        input.rear_lateral_limit_scale = limit_scale.eval(drift.skid_angle);

    drive::run(wheels, settings->front_wheels, settings->rear_wheels, tick.body, suspension, input);
    forget_whole_turns();
}

// After hours on the road a float would hold the way of a wheel only in steps that can be seen.
void VehicleSim::forget_whole_turns() {
    for (int i = 0; i < 4; ++i) {
        // Removing whole turns leaves the angle of the wheel as it was. A radius of 0.35 m gives
        // about 2.2 m, so 10 m rolled becomes about 1.2 m. A radius of 0 is skipped, as fmod by 0
        // yields NaN and would spoil the distance for good.
        const float circumference = 2 * std::numbers::pi_v<float> * settings->suspension.axle(i).wheel_radius;
        if (circumference > 0) wheels[i].rolled = std::fmod(wheels[i].rolled, circumference);
    }
}

void VehicleSim::run_greased_wall(const VehicleTick& tick) const {
    const GreasedWallInput input{
        .forward_speed = forward_speed(tick.body),
        .steer = tick.controls.steer,
        .throttle = tick.controls.throttle,
        .brake = tick.controls.brake,
        .touching = contacts.touching(),
        .grounded_wheels = suspension.grounded,
        .ground_up = snapshot.ground.y,
        .dt = tick.dt,
    };
    greased_wall::update(settings->chassis, input, tick.body);
}

void VehicleSim::run_high_speed_effects(float dt) {
    const settings::HighSpeedEffects& tuning = settings->high_speed_effects;
    const bool fast = snapshot.speed * mph_per_mps > tuning.high_speed_mph;
    // The time saturates at full scale, so a long fast stretch does not delay the decay. With a
    // full scale of 4 s, 3 s at speed give 0.75; a decrease scale of 2 then brings that back to 0
    // in 1.5 s.
    high_speed_time = fast ? std::min(high_speed_time + dt, tuning.time_for_full_scale)
                           : std::max(high_speed_time - tuning.decrease_scale * dt, 0.0f);
    high_speed_effects = std::clamp(ratio(high_speed_time, tuning.time_for_full_scale), 0.0f, 1.0f);
}

void VehicleSim::run_low_speed(const VehicleTick& tick) {
    // The near_ground test relies on the order of AirState: the states in which the car counts as
    // near the ground must stand before Airborne.
    const LowSpeedInput input{
        .speed_mph = speed_mph(tick.body),
        .throttle = tick.controls.throttle,
        .rear_wheel_power = settings->engine.rear_wheel_power,
        .front_wheel_power = settings->engine.front_wheel_power,
        .near_ground = air.state < AirState::Airborne,
        .hold = hold,
        .dt = tick.dt,
    };
    const LowSpeed::Spins spins = low_speed.update(input);
    wheels[0].fake_spin = wheels[1].fake_spin = spins.front;
    wheels[2].fake_spin = wheels[3].fake_spin = spins.rear;
}

// Presses the car onto the road and takes its roll, or turns it for the landing.
void VehicleSim::steady(const VehicleTick& tick) const {
    CrashBody& body = tick.body;
    std::optional<V3> spin;
    // One wheel on the ground is enough for the car to be pressed down at all four contact points,
    // including those of wheels that hang.
    if (suspension.grounded > 0) {
        constexpr float pressure = 5;  // m/s², on the share of the car that each wheel carries
        const V3 down = -snapshot.ground.y;
        for (const SuspendedWheel& wheel : suspension.wheels) {
            // The mass is what the body opposes to a push at this point, so heavy and light cars
            // gain the same speed towards the road there.
            const float mass = tyre::effective_mass(body, wheel.contact_point, down);
            body.apply_force_at_point(tick.dt, down * (pressure * mass), wheel.contact_point);
        }
        // Reads the spin after the presses above, so that the limit also covers what they added.
        spin = kinematics::limit_roll_rate(body.rotation_columns().z, body.angular_velocity());
    } else {
        spin = in_air::stabilise(in_air_aid, air.air_time, body);
    }
    if (spin) body.set_angular_velocity(*spin);
}

RestEvent VehicleSim::run_rest_lock(const VehicleTick& tick) {
    // The normal points towards the car, so this is the speed at which the other thing moves into
    // it. A wall stands still, gives 0 and does not count as pushing.
    const auto pushes = [](const ContactEvent& event) {
        constexpr float slowest = 0.05f;  // m/s: what leans on the car trembles a little
        return dot(event.velocities.other, event.normal) > slowest;
    };
    const RestInput input{
        .throttle = tick.controls.throttle,
        .brake = tick.controls.brake,
        .handbrake = tick.controls.handbrake,
        .grounded = air.state == AirState::Grounded,
        .pushed = std::ranges::any_of(contacts.events, pushes),
        .hold = hold,
        .dt = tick.dt,
    };
    const RestEvent event = rest_lock.update(input, tick.body);
    // Speed left in the wheels would act on the standing body again when the drive stage next
    // runs.
    if (rest_lock.locked)
        for (Wheel& wheel : wheels) wheel.spin = 0;
    return event;
}

// Something else than the wheels has changed the car's speed (m/s): they go with it, or they would brake or drive.
void VehicleSim::roll_along(float speed_change) {
    for (Wheel& wheel : wheels) wheel.spin += speed_change;
}

// s since the last drift ended; 0 during one.
float VehicleSim::since_drift() const {
    // The timer lies below 0 once a drift is over: -1.5 gives 1.5 s, and a positive one gives 0.
    return std::max(-drift.timer, 0.0f);
}

}  // namespace qv_vehicle
