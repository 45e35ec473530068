#include "qv-vehicle/drift.hpp"

#include <algorithm>
#include <cmath>

#include "qv-vehicle/units.hpp"

namespace qv_vehicle {

namespace {

constexpr float least_speed = 10 * mps_per_mph;       // slower cars drift only when they are forced to
constexpr float maintained_speed = 40 * mps_per_mph;  // what a drift under power is always brought up to

// Over its threshold; once there, until it falls below half of it.
bool still_over(float value, float threshold, bool was_over) {
    return value > (was_over ? threshold * 0.5f : threshold);
}

}  // namespace

struct DriftState::Motion {
    Axes axes;
    float speed = 0;                             // m/s
    float lateral_speed = 0, forward_speed = 0;  // towards +x and along the nose
    float turn_rate = 0;                         // rad/s
    float rear_slip = 0;                         // m/s, of both tyres together
    bool counter_steering = false;

    Motion(const DriftInput& input, const RigidBodyView& body) : axes(body.rotation_columns()) {
        const V3 velocity = body.linear_velocity();
        speed = length(velocity);
        lateral_speed = dot(velocity, axes.x);
        forward_speed = dot(velocity, axes.z);
        turn_rate = dot(body.angular_velocity(), axes.y);
        rear_slip = (input.rear_slips[0] + input.rear_slips[1]) * 0.5f;
        counter_steering = lateral_speed * input.steer < 0;
    }
};

DriftResult DriftState::update(const settings::Drift& section, const DriftInput& input, CarBody& body) {
    const Motion motion(input, body);
    skid_angle = std::abs(input.skid_angle);
    const bool slips = judge(section, input, motion);

    // A wall that the car touches turns it, also in a drift.
    if (!drifting || input.since_collision == 0) yaw_rate = std::clamp(motion.turn_rate, -1.0f, 1.0f);
    if (!drifting) {
        yaw_increment = 0;
        reference_speed = motion.speed;
        if (timer > 0) ended = true;
        timer = std::min(timer, 0.0f) - input.dt;
        return {};
    }

    turn(section, input, motion, body);
    const DriftResult result = keep_speed(section, input, motion, slips, body);
    hold_side_speed(section, input, motion, body);

    if (timer <= 0 && input.all_down_time > 0.2f) {
        started = true;
        timer = 0;
    }
    if (timer >= 0) last_duration = timer += input.dt;
    return result;
}

// Whether the car drifts. True when its rear tyres really slip, and it is not just forced to.
bool DriftState::judge(const settings::Drift& section, const DriftInput& input, const Motion& motion) {
    drifting = false;
    if (input.grounded_wheels == 0 || !input.enabled) return false;

    const bool fast = motion.speed > least_speed;
    const float swing = std::abs(motion.turn_rate) + std::abs(motion.lateral_speed);
    const bool spins = fast && still_over(swing, section.rear_lat_slip_to_apply_extra_torque, spinning);
    const bool slips =
        fast && still_over(std::abs(motion.rear_slip), section.rear_lat_slip_to_apply_dampening, slipping);
    spinning = spins || input.forced;
    slipping = slips || input.forced;
    drifting = slipping;
    return slips;
}

// Throttle winds the drift up, steering turns the car in or catches it.
void DriftState::turn(const settings::Drift& section, const DriftInput& input, const Motion& motion, CarBody& body) {
    const bool counter = motion.counter_steering;
    const Curve& steer_torque =
        counter ? section.skid_angle_to_counter_steering_torque_curve : section.skid_angle_to_steering_torque_curve;
    const Curve& brake_torque = counter ? section.skid_angle_to_counter_steering_and_brake_torque_curve
                                        : section.skid_angle_to_steering_and_brake_torque_curve;
    const float driver_torque =
        input.steer * (steer_torque.eval(skid_angle) + brake_torque.eval(skid_angle) * input.brake);
    const float slide_torque = section.skid_angle_to_no_gas_torque_curve.eval(skid_angle) * (1 - input.throttle) +
                               section.skid_angle_to_gas_torque_curve.eval(skid_angle) * input.throttle;

    const float increment = ((motion.rear_slip < 0 ? slide_torque : -slide_torque) - driver_torque) * input.dt;
    yaw_rate += increment;
    yaw_increment = yaw_rate < 0 ? -increment : increment;
    body.set_angular_velocity(body.angular_velocity() + motion.axes.y * (yaw_rate - motion.turn_rate));
}

// Some speed for drifting at all, and some to keep what the car had when the drift began.
DriftResult DriftState::keep_speed(const settings::Drift& section, const DriftInput& input, const Motion& motion,
                                   bool slips, CarBody& body) {
    DriftResult result;
    const float available = input.throttle * input.acceleration_factor * mps_per_mph;
    if (input.grounded_wheels == 4 && input.since_collision > 1) {
        result.extra_acceleration = section.speed_to_extra_drift_accel.eval(motion.speed * mph_per_mps) * available;
        body.force_and_spin(motion.axes.z * result.extra_acceleration, input.dt);
    }

    if (input.throttle > 0.5f && motion.speed < reference_speed && input.brake < 0.05f && slips) {
        const float wanted = (reference_speed - motion.speed) / input.dt;
        const float tuned = section.speed_to_max_maintain_accel.eval(motion.forward_speed * mph_per_mps) * available;
        result.maintain_acceleration = std::max(std::min(wanted, tuned), maintained_speed - motion.forward_speed);
        body.force_and_spin(motion.axes.z * result.maintain_acceleration, input.dt);
        maintain_amount = result.maintain_acceleration * input.dt;
    } else {
        reference_speed = motion.speed;
    }
    return result;
}

// The side speed dies away, most of it when the driver lifts off or steers in, and has a limit.
void DriftState::hold_side_speed(const settings::Drift& section, const DriftInput& input, const Motion& motion,
                                 CarBody& body) {
    float dampening = section.skid_angle_to_side_dampening_force.eval(skid_angle) +
                      section.skid_angle_to_side_dampening_without_gas_curve.eval(skid_angle) * (1 - input.throttle);
    if (!motion.counter_steering) {
        dampening += section.skid_angle_to_side_dampening_with_steering_in.eval(skid_angle) * std::abs(input.steer);
    }
    const float side_speed = std::abs(motion.lateral_speed);
    const float max_side_speed =
        section.at_speed_to_max_side_speed.eval(motion.forward_speed * mph_per_mps) * mps_per_mph;
    const float lost = std::max(std::min(side_speed, dampening * input.dt), side_speed - max_side_speed);
    body.apply_impulse(motion.axes.x * (-std::copysign(1.0f, motion.lateral_speed) * lost * body.mass()));
}

}  // namespace qv_vehicle
