/*
 * Carries out pushes on three kinds of target: a bare motion, a car with its wheels, and a real
 * body that takes a stored order. SimpleMotion changes its own velocities, while Wheeled and
 * Command pass the work on to CarBody.
 */
#include "qv-vehicle/body_command.hpp"

namespace qv_vehicle {

V3 SimpleMotion::apply_impulse(const V3& impulse) {
    // An inverse mass of 0 makes it immovable: the change is zero whatever the impulse.
    const V3 change = impulse * inverse_mass;
    linear_velocity += change;
    return change;
}

V3 SimpleMotion::apply_torque(float dt, const V3& torque) {
    const V3 change = torque * (inverse_inertia * dt);
    angular_velocity += change;
    return change;
}

void Wheeled::force_and_spin(const V3& acceleration, float dt) {
    body.force_and_spin(acceleration, dt);
    for (std::size_t wheel = 0; wheel < wheels.size(); ++wheel) {
        const std::size_t axle = wheel < 2 ? 0 : 2;  // both wheels of an axle roll the way of its first
        // The gain goes into spin without a wheel radius: 10 m/s² straight along forward for 0.1 s
        // adds 1.
        wheels[wheel].spin += dot(acceleration, wheels[axle].forward) * dt;
    }
}

void Command::apply(CarBody& body) const {
    // Only forces and torques use the stored dt; an impulse or a velocity acts in full at once. A
    // kind outside the list does nothing.
    switch (kind) {
        case Kind::SetPosition:
            return body.set_position(vector);
        case Kind::ApplyImpulse:
            return body.apply_impulse(vector);
        case Kind::SetOrientation:
            return body.set_orientation(turn);
        case Kind::ApplyForceAtPoint:
            return body.apply_force_at_point(dt, vector, point);
        case Kind::ApplyForce:
            return body.apply_force(dt, vector);
        case Kind::ApplyTorque:
            return body.apply_torque(dt, vector);
        case Kind::SetLinearVelocity:
            return body.set_linear_velocity(vector);
        case Kind::SetAngularVelocity:
            return body.set_angular_velocity(vector);
    }
}

}  // namespace qv_vehicle
