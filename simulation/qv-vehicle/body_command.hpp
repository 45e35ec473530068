#pragma once

#include <array>
#include <cstdint>

#include "qv-vehicle/interface.hpp"
#include "qv-vehicle/tyre.hpp"

// Other ways to move a body than through its own interface.
namespace qv_vehicle {

// Something that moves and turns, without a place or a shape.
struct SimpleMotion {
    V3 linear_velocity, angular_velocity;
    float inverse_mass = 0;
    float inverse_inertia = 0;  // about every axis

    // They return the change of the velocity.
    V3 apply_impulse(const V3& impulse);
    V3 apply_force(float dt, const V3& force) { return apply_impulse(force * dt); }
    V3 apply_torque(float dt, const V3& torque);
};

// A car's body on its wheels. A push takes the wheels along: if they kept their speed, they would brake it at once.
struct Wheeled {
    CarBody& body;
    std::array<Wheel, 4>& wheels;

    void force_and_spin(const V3& acceleration, float dt);
};

// One order to a body, kept to be carried out later.
struct Command {
    enum class Kind : std::uint32_t {
        SetPosition = 0,
        ApplyImpulse = 1,
        SetOrientation = 2,
        ApplyForceAtPoint = 3,
        ApplyForce = 4,
        ApplyTorque = 5,
        SetLinearVelocity = 6,
        SetAngularVelocity = 7,
    };
    Kind kind{};
    V3 vector;       // what the kind names
    V3 point = {};   // where a force acts
    float dt = 0;    // s, of forces and torques
    Quat turn = {};  // the orientation to set

    void apply(CarBody& body) const;
};

}  // namespace qv_vehicle
