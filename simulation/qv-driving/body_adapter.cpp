/*
 * Carries out the vehicle model's orders on a body of the physics world. The model places the car
 * by its origin and the world by its centre of mass, so position and orientation go through put(),
 * which converts one to the other. The world takes both velocities at once, so each setter passes
 * on the current value of the other.
 */
#include "qv-driving/body_adapter.hpp"

namespace qv_driving {

void BodyAdapter::apply_impulse(const V3& impulse) {
    world_.apply_impulse(id_, impulse, center_of_mass());
}

void BodyAdapter::apply_point_impulse(const V3& impulse, const V3& point) {
    world_.apply_impulse(id_, impulse, point);
}

void BodyAdapter::set_linear_velocity(const V3& velocity) {
    world_.set_velocity(id_, velocity, angular_velocity());
}

void BodyAdapter::set_angular_velocity(const V3& velocity) {
    world_.set_velocity(id_, linear_velocity(), velocity);
}

void BodyAdapter::set_position(const V3& origin) {
    put(origin, orientation());
}

void BodyAdapter::set_orientation(const Quat& orientation) {
    // Turns the car about its origin, so the centre of mass moves along unless it lies there.
    put(origin(), orientation.normalised());
}

void BodyAdapter::set_center_of_mass_local(const V3& center) {
    // The origin is worked out from the body and the old centre, so it must be read before the
    // centre changes. The body then moves instead of the car: raising the centre from 0.5 to 0.7
    // lifts a level body by 0.2.
    const V3 kept = origin();
    center_of_mass_local_ = center;
    set_position(kept);
}

void BodyAdapter::set_undo_gravity(std::optional<float> acceleration) {
    world_.set_undo_gravity(id_, acceleration);
}

void BodyAdapter::set_damping(float linear, float angular) {
    qv_physics::Body& body = world_.body_mut(id_);
    body.linear_damping = linear;
    body.angular_damping = angular;
}

void BodyAdapter::put(const V3& origin, const Quat& orientation) {
    world_.set_transform(id_, {orientation, origin + orientation.rotate(center_of_mass_local_)});
}

std::optional<qv_math::V3> BodyAdapter::cast(const V3& from, const V3& to) const {
    const auto hit = world_.cast_ray(from, to, qv_physics::layer::obstacle_probe, id_);
    return hit ? std::optional(hit->point) : std::nullopt;
}

}  // namespace qv_driving
