/*
 * Joins the vehicle model to the physics world. Each update takes the contacts of the world's last
 * step, casts the wheels' rays, steps the model, and leaves behind what the next step of the world
 * needs: the hull's state for the contact listener and a box around the wheels' rays. So the
 * world's step and the car's update must alternate. The body sits at the centre of mass, which a
 * crash may move, and center_of_mass_ links it to the car's origin throughout.
 */
#include "qv-driving/car.hpp"

#include <utility>

#include "qv-base/fatal.hpp"
#include "qv-driving/body_adapter.hpp"
#include "qv-vehicle/units.hpp"

namespace qv_driving {

using qv_math::Aabb;
using qv_physics::Body;
namespace layer = qv_physics::layer;
using qv_math::Quat;
using qv_math::Tf;
using qv_math::V3;
using qv_physics::World;
using qv_vehicle::ClearanceRay;
using qv_vehicle::WheelHits;

namespace {

Tf placement(const CarSpec& spec, const V3& origin, const Quat& orientation) {
    return {orientation, origin + orientation.rotate(spec.center_of_mass)};
}

qv_physics::BodyDesc describe(const CarSpec& spec, const V3& origin, const Quat& orientation) {
    constexpr float ground_clearance = 0.25f;  // m, from the origin to the hull
    // Half the height plus the clearance puts the underside at 0.25 m: with a half height of 0.5
    // the box reaches from 0.25 to 1.25 above the origin. The shape below is placed from the
    // centre of mass, which is therefore subtracted.
    const V3 middle{0, spec.hull_half_extents.y + ground_clearance, 0};
    const qv_physics::Shape hull{qv_physics::Box{spec.hull_half_extents}};
    return {
        .shape = {qv_physics::Compound{{hull, {{}, middle - spec.center_of_mass}}}},
        .transform = placement(spec, origin, orientation),
        .motion = qv_physics::MotionType::Dynamic,
        .mass = spec.mass,
        .inertia_override = spec.inertia,
        // As cars rub and bounce against each other. What else they meet has its own values, and a say of its own.
        .friction = spec.settings->chassis.car_car_friction,
        .restitution = spec.settings->chassis.car_car_restitution,
        .linear_damping = spec.settings->chassis.linear_damping,
        .angular_damping = spec.settings->chassis.angular_damping,
        .filter_info = layer::car,
        .ccd = true,
    };
}

bool refuses(const qv_vehicle::HullState& hull, const qv_physics::ContactEvent& contact, qv_physics::BodyId car) {
    // Turns the normal the same way whether the car is the first or the second body of the
    // contact, since the filter is not told which it was.
    const V3 normal = contact.body_a == car ? -contact.normal : contact.normal;
    return qv_vehicle::hull_response::filter(hull, contact.pair_class, contact.position, normal) !=
           qv_vehicle::hull_response::Verdict::Keep;
}

}  // namespace

Car Car::spawn(World& world, CarSpec spec, const V3& position, const Quat& orientation) {
    if (!spec.can_drive()) qv_base::fatal("this car cannot drive: " + spec.fault());
    // The spec is moved from here on, so the lines below read car.spec_.
    Car car(std::move(spec));
    car.body_ = world.add_body(describe(car.spec_, position, orientation));
    // The phantom starts with an empty box, since the rays are not placed yet. respawn() gives it
    // the real one, and update_phantoms() fills its overlaps, so the first update already finds
    // ground.
    car.phantom_ = world.add_phantom({}, layer::ground_probe, std::make_unique<qv_physics::RejectBody>(car.body_));
    car.respawn(world, position, orientation);
    world.update_phantoms();
    return car;
}

void Car::respawn(World& world, const V3& position, const Quat& orientation) {
    thaw(world);
    center_of_mass_ = spec_.center_of_mass;
    world.set_transform(body_, placement(spec_, position, orientation));
    world.set_velocity(body_, {}, {});
    world.set_undo_gravity(body_, qv_vehicle::gravity);
    // Comes after the body has its new place, because the model reads it from there, and before
    // wheels_reach(), which uses the rays and speed that this sets.
    sim_.place(BodyAdapter(world, body_, center_of_mass_), spec_.wheel_centres);
    world.set_phantom_aabb(phantom_, wheels_reach());
    tell_listener(world);
}

// The world freezes what falls out of it.
void Car::thaw(World& world) const {
    Body& body = world.body_mut(body_);
    body.motion = qv_physics::MotionType::Dynamic;
    // The spec has the plain mass and the body its inverse: 1250 kg becomes 0.0008. Neither the
    // mass nor a part of the inertia may be zero.
    body.inv_mass = 1 / spec_.mass;
    body.inv_inertia = {1 / spec_.inertia.x, 1 / spec_.inertia.y, 1 / spec_.inertia.z};
}

void Car::reset_mode(World& world) {
    // Also guards the access to sim_.crash in the next line, which is empty for a car without
    // crashes.
    if (!sim_.crashing()) return;
    sim_.crash->state = {};
    sim_.air = {};
    // Goes through the adapter so that the car's origin stays where it is while the centre of mass
    // returns to its normal place.
    BodyAdapter(world, body_, center_of_mass_).set_center_of_mass_local(spec_.center_of_mass);
    world.set_undo_gravity(body_, qv_vehicle::gravity);
    tell_listener(world);
}

// Holds all but the car's place, which wind_back() takes separately. The crash configuration is
// not part of it either, only the crash state.
DrivingMoment Car::moment(const World& world) const {
    const Body& body = world.body(body_);
    return {.linear_velocity = body.linear_velocity,
            .angular_velocity = body.angular_velocity,
            .center_of_mass = center_of_mass_,
            .gravity = body.undo_gravity,
            .state = sim_,
            .crash = sim_.crash ? std::optional(sim_.crash->state) : std::nullopt};
}

void Car::wind_back(World& world, const Tf& origin, const DrivingMoment& moment) {
    thaw(world);
    center_of_mass_ = moment.center_of_mass;
    // The body's position follows from the centre of mass, so the centre of that moment must be
    // restored first.
    world.set_transform(body_, {origin.q, origin.apply(center_of_mass_)});
    world.set_velocity(body_, moment.linear_velocity, moment.angular_velocity);
    world.set_undo_gravity(body_, moment.gravity);
    // Assigns only the VehicleState part of the model. The rest, such as the settings and the
    // crash machine with its configuration, stays as it is.
    static_cast<qv_vehicle::VehicleState&>(sim_) = moment.state;
    // A moment taken before crashes were enabled has no crash state, and the car then gets a fresh
    // one.
    if (sim_.crash) sim_.crash->state = moment.crash.value_or(qv_vehicle::CrashState{});
    // Contacts and blows collected so far belong to the time that is being undone and must not act
    // on the next step.
    sim_.contacts.clear();
    sim_.blow.reset();
    world.set_phantom_aabb(phantom_, wheels_reach());
    tell_listener(world);
}

CarStatus Car::update(World& world, const CarControls& controls, const MaterialMap& materials) {
    return run(world, controls, materials, nullptr);
}

CarStatus Car::update_with_crash(World& world, const CarControls& controls, const MaterialMap& materials,
                                 qv_vehicle::CrashRandom& random) {
    return run(world, controls, materials, &random);
}

CarStatus Car::run(World& world, const CarControls& controls, const MaterialMap& materials,
                   qv_vehicle::CrashRandom* random) {
    BodyAdapter body(world, body_, center_of_mass_);
    // Must come before the step: it uses the velocities that the model still holds from the last
    // update, from before the world pushed the car.
    take_contacts(world);
    // Places the wheels' rays for the body's present position, so both casts below depend on it.
    sim_.suspension.prepare(sim_.settings->suspension, body);
    const WheelHits hits = cast_suspension_rays(world, materials);
    const std::array<ClearanceRay, 4> clearance = cast_clearance_rays(world, hits);

    // Kept in a local so that the pointer handed to step() stays valid during the call. Without a
    // random source there is no context, and the step gets null.
    std::optional<qv_vehicle::CrashContext> crash;
    if (random) crash.emplace(body, *random);
    const qv_vehicle::StepResult step = sim_.step({
        .body = body,
        .controls = controls,
        .hits = hits,
        .clearance = clearance,
        .crash = crash ? &*crash : nullptr,
        .dt = World::dt,
    });

    // Only now does the model hold its new state, and the listener and the phantom must have it
    // before the world steps again.
    tell_listener(world);
    world.set_phantom_aabb(phantom_, wheels_reach());

    // Read from the body after the step, so the status includes what the model has just done to
    // it.
    const V3 velocity = body.linear_velocity();
    const auto& wheels = sim_.suspension.wheels;
    return {
        .grounded_wheels = sim_.suspension.grounded,
        .rays_hit = {hits[0].has_value(), hits[1].has_value(), hits[2].has_value(), hits[3].has_value()},
        .grounded = {wheels[0].grounded, wheels[1].grounded, wheels[2].grounded, wheels[3].grounded},
        .suspension_lengths = {wheels[0].length, wheels[1].length, wheels[2].length, wheels[3].length},
        .mph = length(velocity) * qv_vehicle::mph_per_mps,
        .forward_mph = dot(velocity, body.rotation_columns().z) * qv_vehicle::mph_per_mps,
        .steering_angle = sim_.steering.wheel_angle,
        .air_state = sim_.air.state,
        .rest = step.rest,
        .collision = step.collision,
    };
}

// Hands the hull's contacts to the vehicle model. The world has already pushed the car away from them: how it ran into
// them is told by its velocities before the step.
void Car::take_contacts(const World& world) {
    if (record_) {
        constexpr float time_to_slip_past = 0.25f;  // s
        // Reads the count and sets it to zero in one go. A pushed contact starts the quarter
        // second anew and does not add to what is left.
        if (std::exchange(record_->pushed_contacts, 0) > 0) sim_.slipping_past = time_to_slip_past;
        // The counts are handed over and the lists emptied, so each event counts for one update
        // only.
        sim_.hull_hits.ended = record_->ended.size();
        sim_.hull_hits.loose_pieces = record_->mass_scales.size();
        record_->ended.clear();
        record_->mass_scales.clear();
    }

    world.contacts_of(body_, touching_);
    const V3 center = world.body(body_).transform.p;
    for (const qv_physics::ContactEvent& contact : touching_) {
        // Judges by the same hull state that tell_listener() left for the world's step, as it is
        // not refreshed until this update ends.
        if (judging && record_ && refuses(record_->car, contact, body_)) continue;
        const Body& other = world.body(contact.body_a == body_ ? contact.body_b : contact.body_a);
        // The speed of a point on a turning body is its linear velocity plus the turn: at 2 rad/s,
        // a contact 1.5 m from the centre can gain 3 m/s. The car's part uses the model's stored
        // velocities, since those of the body already include the push.
        sim_.contacts.add(
            contact, body_,
            {.car = sim_.linear_velocity + cross(sim_.angular_velocity, contact.position - center),
             .other = other.linear_velocity + cross(other.angular_velocity, contact.position - other.transform.p)},
            other.friction);
    }
}

WheelHits Car::cast_suspension_rays(const World& world, const MaterialMap& materials) const {
    // Only bodies that overlap the phantom are tried, which spares each ray a search of the whole
    // world. Ground outside the box is not seen, so wheels_reach() must cover the rays. A wheel
    // that hits nothing keeps an empty entry.
    const std::span<const qv_physics::BodyId> near = world.phantom_overlaps(phantom_);
    WheelHits hits;
    for (std::size_t i = 0; i < hits.size(); ++i) {
        const qv_vehicle::SuspendedWheel& wheel = sim_.suspension.wheels[i];
        const auto hit = world.cast_ray_among(near, wheel.ray_start, wheel.ray_end, layer::ground_probe);
        if (!hit) continue;
        const Body& ground = world.body(hit->body);
        hits[i] = qv_vehicle::WheelHit{
            .fraction = hit->fraction,
            .normal = hit->normal,
            .filter_info = ground.filter_info,
            .shape_key = hit->key,
            .material = materials.material_type(hit->body, hit->key),
            .center_of_mass = ground.transform.p,
            .linear_velocity = ground.linear_velocity,
            .angular_velocity = ground.angular_velocity,
        };
    }
    return hits;
}

std::array<ClearanceRay, 4> Car::cast_clearance_rays(const World& world, const WheelHits& hits) const {
    constexpr float reach = 50;  // m
    std::array<ClearanceRay, 4> rays;
    if (sim_.crashing()) return rays;
    for (std::size_t i = 0; i < rays.size(); ++i) {
        // Only a wheel without ground needs to know how far down it is. Its ray goes on where the
        // suspension's ray ended, and if it hits nothing either, the fraction keeps its default.
        if (hits[i]) continue;
        const qv_vehicle::SuspendedWheel& wheel = sim_.suspension.wheels[i];
        ClearanceRay& ray = rays[i];
        ray.start = wheel.ray_end;
        ray.end = wheel.ray_end + wheel.ray_direction * reach;
        if (const auto hit = world.cast_ray(ray.start, ray.end, layer::ground_probe, body_))
            ray.fraction = hit->fraction;
    }
    return rays;
}

// Everything that the wheels' rays can reach after the next step of the world.
Aabb Car::wheels_reach() const {
    constexpr float turning = 0.1f;  // m, by which a mount gets ahead of the car's middle
    // The box is set now but used after the world's next step, so it covers the rays where they
    // are and where the speed takes them. At 60 m/s and a step of 1/60 s that is 1 m further. The
    // margin allows for turning, which the linear velocity leaves out.
    const Aabb now = sim_.suspension.rays_box();
    const V3 way = sim_.linear_velocity * World::dt;
    return now.united({now.min + way, now.max + way}).widened(turning);
}

void Car::enable_crash(std::shared_ptr<const qv_vehicle::CrashConfig> config) {
    // Starts with an empty crash state, replacing any crash under way. The configuration is
    // shared, not copied.
    sim_.crash = qv_vehicle::CrashMachine{std::move(config), {}};
}

void Car::enable_contacts(World& world) {
    // The record is shared with the listener, which writes to it during the world's step. It is
    // filled before the listener joins the world, so the first contact already meets a valid hull
    // state.
    record_ = std::make_shared<ChassisRecord>();
    tell_listener(world);
    world.add_listener(std::make_unique<ChassisListener>(record_, body_));
}

void Car::tell_listener(const World& world) {
    if (!record_) return;
    const qv_vehicle::settings::Chassis& chassis = spec_.settings->chassis;
    qv_vehicle::HullState& hull = record_->car;
    // Replaces the whole state, so the crash part of an earlier call is gone and stays empty when
    // the early return below is taken.
    hull = {
        .filter = sim_.hull_filter,
        .pose = {world.body(body_).transform.q, origin(world)},
        .speed = length(world.body(body_).linear_velocity),
        .floors_only = sim_.influence.floors_only,
        .pushed = sim_.area_effect.side_time > 0,
        .shove_speed = sim_.influence.shove_speed,
        .surfaces = sim_.hull_surfaces,
    };
    hull.surfaces.vehicle = {chassis.car_car_friction, chassis.car_car_restitution};
    if (!sim_.crashing()) return;

    using qv_vehicle::CrashCause;
    const qv_vehicle::CrashState& crash = sim_.crash->state;
    hull.crushed = crash.mode == qv_vehicle::crash_mode::crushed;
    // The mode serves as an index into the configuration, so modes from count upwards, which have
    // no entry there, get a restitution of 0.
    const bool has_tuning = crash.mode < qv_vehicle::crash_mode::count;
    hull.crash = qv_vehicle::HullState::Crash{
        .friction = crash.friction,
        .restitution = has_tuning ? sim_.crash->config->modes[static_cast<std::size_t>(crash.mode)].restitution : 0,
        .from_hit = crash.cause == CrashCause::Collision || crash.cause == CrashCause::DroneTakedown,
        .remote = crash.cause == CrashCause::Remote,
    };
}

std::vector<SparkRecord> Car::take_sparks() {
    if (!record_) return {};
    // Copied before clearing, so each spark is handed out once.
    const std::vector<SparkRecord> sparks = record_->sparks;
    record_->sparks.clear();
    return sparks;
}

void Car::capture(const World& world, std::size_t pose, qv_rewind::VehicleFrame& frame) const {
    // The next line indexes without a check of its own, so positions must have as many places as
    // orientations.
    qv_base::at(frame.orientations, pose, "pose") = world.body(body_).transform.q;
    frame.positions[pose] = origin(world);
}

V3 Car::origin(const World& world) const {
    const Tf& placed = world.body(body_).transform;
    // Undoes placement(), but with the current centre of mass instead of the spec's, as a crash
    // may have moved it. For a level car with its centre 0.5 above the origin, a body at height
    // 1.2 gives 0.7.
    return placed.p - placed.q.rotate(center_of_mass_);
}

}  // namespace qv_driving
