/*
 * Turns drive, brake and load of a wheel into friction that pushes the car and changes the spin of
 * the tread. compute_forces has to run first in a tick: it updates the spin, fixes the push point,
 * directions, masses and limits, and clears the force sums. Each substep then measures the slip
 * again from the body's present velocity, raises the sums within the ramped caps and the friction
 * circle, and applies just the change. Since the body is altered at once, a later substep, also of
 * another wheel, sees the push.
 */
#include "qv-vehicle/tyre.hpp"

#include <algorithm>
#include <cmath>

#include "qv-vehicle/units.hpp"
#include "qv-vehicle/x87.hpp"

namespace qv_vehicle {

// The share of a right angle between where the tyre points and where it goes.
static float slip_angle_of(const V3& forward, const V3& velocity) {
    constexpr float standing = 1e-6f;  // m/s
    constexpr float right_angles_in_degree = 0.011111111f;
    const float speed = length(velocity);
    if (speed < standing) return 0;
    // The absolute value makes rolling backwards count as straight. The cap at 1 catches rounding,
    // as the arc cosine above 1 is NaN. A slide at 30 degrees gives 30 / 90 = 0.33.
    return x87::acos_deg(std::min(std::abs(dot(forward, velocity * (1 / speed))), 1.0f)) * right_angles_in_degree;
}

void Wheel::compute_forces(const WheelParams& params, const RigidBodyView& body, const WheelInput& input, float dt) {
    const Axes axes = body.rotation_columns();
    push_point = input.contact_point - axes.y * dot(input.contact_point - body.center_of_mass(), axes.y);
    forward = axes.to_world(input.steering.rotate({0, 0, 1}));
    side = axes.to_world(input.steering.rotate({1, 0, 0}));
    normal = input.contact_normal;

    // The engine has the tread to speed up and, where it meets the ground, the share of the car that rests on it.
    const float forward_mass = tyre::effective_mass(body, push_point, forward);
    const float carried_mass = input.grounded ? forward_mass : 0;
    // Without inertia the factor would divide by zero, so such a wheel gets no spin from the
    // engine. With 100 kg of inertia and 300 carried, the tread gains four times the drive
    // acceleration.
    if (params.wheel_inertia > 0)
        spin += (params.wheel_inertia + carried_mass) / params.wheel_inertia * input.drive_acceleration * dt;
    // The brake stops the tread but does not turn it backwards: a spin of 0.3 m/s with 0.5 to take
    // off ends at 0.
    spin -= std::copysign(std::min(std::abs(spin), input.brake_deceleration * dt), spin);

    constexpr float slowest_ground = 0.05f;  // m/s
    const V3 velocity = body.velocity_at(push_point);
    const float ground_speed = dot(velocity, forward);
    slip_speed = spin - ground_speed;
    lateral_speed = dot(velocity, side);
    slip_ratio = ground_speed > slowest_ground ? std::min(1.0f, std::abs(slip_speed / ground_speed)) : 0;
    slip_angle = slip_angle_of(forward, velocity);

    constexpr float braking = 0.1f, brake_inertia = 150;
    inertia = params.wheel_inertia + (std::abs(input.brake_deceleration) > braking ? brake_inertia : 0);
    // Tread and car both give way to the push, so their inverses add: 300 and 100 make 75 kg. If
    // one of them is 0, the infinite inverse makes the result 0.
    longitudinal_mass = 1 / (1 / forward_mass + 1 / inertia);
    lateral_mass = tyre::effective_mass(body, push_point, side);

    const float speed = length(body.linear_velocity()) * mph_per_mps;
    const float downforce = params.drift_angle_to_downforce_scale.eval(input.drift_angle) *
                                params.speed_to_friction_downforce_factor_curve.eval(speed) +
                            1;
    const float capacity = params.vertical_load_to_lateral_force.eval(input.load) * downforce;
    // On the spot and backwards the slip ratio is 0, however the tyre spins. One that holds nothing without slip would
    // never set off; it counts as spinning there.
    const Curve& grip_curve = params.long_slip_ratio_to_grip_curve;
    const bool needs_slip = ground_speed <= slowest_ground && grip_curve.eval(0) == 0;
    const float longitudinal_grip = grip_curve.eval(needs_slip ? 1 : slip_ratio) * input.grip;
    const float lateral_grip =
        params.lat_slip_angle_to_grip_curve.eval(slip_angle) * input.grip * (input.slides_sideways ? 0.1f : 1.0f);
    longitudinal_cap = capacity * downforce * longitudinal_grip;
    lateral_cap = capacity * downforce * lateral_grip;

    const float weight = body.mass() * gravity * downforce;
    longitudinal_limit = weight * params.long_adhesive_limit;
    lateral_limit = weight * params.lat_adhesive_limit * input.lateral_limit_scale;

    // The substeps of this tick add to these sums, so they must start from 0.
    longitudinal_force = lateral_force = 0;
    skidding = false;
}

void Wheel::substep(CarBody& body, float dt, float ramp) {
    const V3 velocity = body.velocity_at(push_point);
    const float slip = spin - dot(forward, velocity);
    const float slide = dot(side, velocity);

    // As much as ends the slip at once, unless that is more than the tyre can hold.
    float longitudinal =
        std::min(longitudinal_force + longitudinal_mass * std::abs(slip) / dt, longitudinal_cap * ramp);
    float lateral = std::min(lateral_force + lateral_mass * std::abs(slide) / dt, lateral_cap * ramp);
    // Shares of the two half axes. With 0.6 and 1.2 the reach is 1.34, and dividing by it leaves
    // 0.45 and 0.89, a point on the circle.
    const float a = ratio(longitudinal, longitudinal_limit), b = ratio(lateral, lateral_limit);
    const float reach = std::sqrt(a * a + b * b);  // 1 on the friction circle
    skidding |= reach > 1;
    longitudinal = longitudinal_limit * a / std::max(1.0f, reach);
    lateral = lateral_limit * b / std::max(1.0f, reach);

    // The sums are magnitudes; the sign comes from the present slip. The change is negative when
    // the circle takes back some of the earlier force.
    const float push = std::copysign(1.0f, slip) * (longitudinal - longitudinal_force);
    const float hold = -std::copysign(1.0f, slide) * (lateral - lateral_force);
    longitudinal_force = longitudinal;
    lateral_force = lateral;

    // The reaction of the push: a tread faster than the ground is slowed while the car gains
    // speed.
    if (inertia > 0) spin -= push / inertia * dt;
    const V3 impulse = (forward * push + side * hold) * dt;
    // Removes the part along the contact normal, so friction neither lifts the car nor presses it
    // down.
    body.apply_point_impulse(impulse - normal * dot(impulse, normal), push_point);
}

float tyre::effective_mass(const RigidBodyView& body, const V3& point, const V3& direction) {
    const V3 arm = point - body.center_of_mass();
    const V3 turned = cross(body.inverse_inertia_mul(cross(arm, direction)), arm);
    // A push through the centre of mass has no arm and moves the full mass. Off the centre the
    // body also turns, which adds to the inverse and makes the mass smaller.
    const float inverse = dot(direction, turned) + body.inverse_mass();
    return inverse > 0 ? 1 / inverse : 0;
}

Quat tyre::axis_angle_quat(const V3& axis, float angle) {
    // Half the angle goes into sine and cosine, with the scalar last: a quarter turn about y is
    // (0, 0.707, 0, 0.707).
    const float half = angle * 0.5f;
    return {x87::sin_mul(half, axis.x), x87::sin_mul(half, axis.y), x87::sin_mul(half, axis.z), x87::cos(half)};
}

}  // namespace qv_vehicle
