#pragma once

#include "qv-vehicle/interface.hpp"
#include "qv-vehicle/settings.hpp"

namespace qv_vehicle {

using WheelParams = settings::Wheels;

struct WheelInput {
    bool grounded = true;
    V3 contact_point, contact_normal;
    Quat steering;                 // of the wheel, in the car frame
    float drive_acceleration = 0;  // m/s2
    float brake_deceleration = 0;  // m/s2
    float load = 0;                // N
    float grip = 0;                // 1 on a good road
    float lateral_limit_scale = 1;
    float drift_angle = 0;         // degrees
    bool slides_sideways = false;  // leaves the tyre a tenth of its lateral grip
};

// A tyre and its friction on the ground. Each tick measures the slip once, then pushes the body in a few sub-steps that
// together stay inside the tyre's friction circle.
struct Wheel {
    // Kept from tick to tick.
    float spin = 0;       // m/s, of the tread
    float fake_spin = 0;  // m/s, a spin for the eye and the ear only
    float rolled = 0;     // m, of tread, without whole turns
    bool grounded = false;

    // Measured at the start of the tick.
    V3 push_point;  // the contact point, at the height of the centre of mass: friction does not tip the car
    V3 forward, side, normal;
    float slip_speed = 0;                             // m/s, of the tread over the ground
    float lateral_speed = 0;                          // m/s, towards `side`
    float slip_ratio = 0;                             // 0 to 1
    float slip_angle = 0;                             // 0 to 1 for a right angle
    float inertia = 0;                                // kg, with what the brake adds
    float longitudinal_mass = 0, lateral_mass = 0;    // kg: what a push at the contact has to move
    float longitudinal_cap = 0, lateral_cap = 0;      // N: what load and slip allow
    float longitudinal_limit = 0, lateral_limit = 0;  // N: the half axes of the friction circle

    // Summed over the sub-steps.
    float longitudinal_force = 0, lateral_force = 0;  // N
    bool skidding = false;

    void compute_forces(const WheelParams& params, const RigidBodyView& body, const WheelInput& input, float dt);
    void substep(CarBody& body, float dt, float ramp);  // `ramp`: the share of the caps that may be used by now
};

namespace tyre {

// The mass that a push at `point` along the unit vector `direction` has to move; 0 for a body that nothing moves.
float effective_mass(const RigidBodyView& body, const V3& point, const V3& direction);

Quat axis_angle_quat(const V3& axis, float angle);  // unit axis, radians

}  // namespace tyre

}  // namespace qv_vehicle
