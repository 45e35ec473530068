/*
 * Turns one tick's driver input and suspension state into wheel pushes on the body, then rolls the
 * wheels on. Each wheel first gets its forces, and only then do substeps run, in two passes over
 * the wheels. Spins carry over in the wheels, so the limits on them come after the pushes.
 */
#include "qv-vehicle/drive.hpp"

#include <algorithm>

#include "qv-vehicle/units.hpp"

namespace qv_vehicle {

// The wheels of an axle share their drive: neither runs away from the other.
static void limit_spread(Wheel& a, Wheel& b) {
    // Spins of 10 and 14 have a mean of 12 and become 11 and 13. Both move by the same amount, so
    // the mean stays.
    constexpr float widest = 1;  // m/s from their mean
    const float mean = (a.spin + b.spin) * 0.5f;
    a.spin = std::clamp(a.spin, mean - widest, mean + widest);
    b.spin = std::clamp(b.spin, mean - widest, mean + widest);
}

static void push_body(std::array<Wheel, 4>& wheels, const WheelParams& front, const WheelParams& rear, CarBody& body,
                      const SuspensionState& suspension, const DriveInput& input) {
    // The car's x axis points to its left, so a negative slide is one to the right.
    const float slide = dot(body.linear_velocity(), body.rotation_columns().x);
    const bool slides_sideways = (slide < 0 && input.slides_right) || (slide > 0 && input.slides_left);
    // The angle is negated because a positive one must turn towards -x.
    const Quat steering = tyre::axis_angle_quat({0, 1, 0}, -input.steering_angle);

    for (int i = 0; i < 4; ++i) {
        const bool is_front = i < 2;
        const SuspendedWheel& suspended = suspension.wheels[i];
        const WheelInput wheel{
            .grounded = suspended.grounded,
            .contact_point = suspended.contact_point,
            .contact_normal = suspended.contact_normal,
            .steering = is_front ? steering : Quat{},
            .drive_acceleration = is_front ? input.acceleration.front : input.acceleration.rear,
            .brake_deceleration = is_front ? input.brake_deceleration.front : input.brake_deceleration.rear,
            .load = input.load[i],
            .grip = input.grip[i] * input.grip_scale,
            .lateral_limit_scale = is_front ? 1 : input.rear_lateral_limit_scale,
            .drift_angle = input.drift_angle,
            .slides_sideways = slides_sideways,
        };
        wheels[i].compute_forces(is_front ? front : rear, body, wheel, input.dt);
    }

    // Of two wheels on an axle the first to push finds the other's push missing, and turns the car a little.
    for (const float ramp : {0.5f, 1.0f})
        for (const int i : {0, 1, 2, 3}) {
            // Flipping the lowest bit swaps the wheels within an axle: 0, 1, 2, 3 becomes 1, 0, 3,
            // 2, and the front axle still goes first.
            Wheel& wheel = wheels[input.right_side_first ? i ^ 1 : i];
            wheel.substep(body, input.dt, ramp);
        }

    limit_spread(wheels[2], wheels[3]);
    limit_spread(wheels[0], wheels[1]);
}

void drive::run(std::array<Wheel, 4>& wheels, const WheelParams& front, const WheelParams& rear, CarBody& body,
                const SuspensionState& suspension, const DriveInput& input) {
    // When disabled, the wheels keep their spin, and the steps below still run.
    if (input.enabled) push_body(wheels, front, rear, body, suspension, input);

    constexpr float fastest_spin = 180 * mps_per_mph;
    for (int i = 0; i < 4; ++i) {
        Wheel& wheel = wheels[i];
        wheel.grounded = suspension.wheels[i].grounded;
        wheel.spin = std::clamp(wheel.spin, -fastest_spin, fastest_spin);
        wheel.rolled += (wheel.fake_spin + wheel.spin) * input.dt;
    }
}

}  // namespace qv_vehicle
