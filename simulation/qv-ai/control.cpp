/*
 * Turns a car's state and a target into steering, throttle and brake. drive() gets the size of the
 * steering error from steering_demand(), lets pi_steer() give it a side and run the controller,
 * takes the pedals from the target or from pedals(), and applies the limits last. The history of
 * errors carries over between steps, so pi_steer() should run once a step, in order of time.
 */
#include "qv-ai/control.hpp"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "qv-ai/tweaks_gen.hpp"

namespace qv_ai {

// integral_gain and difference_gain are not set here and stay 0, so with these values the history
// has no effect on the steering.
Tweaks Tweaks::standard() {
    using tweaks_gen::number;
    return {
        .steering_gain = number("QVAI/PIController/Steering KP"),
        .yaw_damping = number("QVAI/PIController/Steering Angular Velocity Factor"),
        .full_throttle_offset = number("QVAI/PIController/Speed offset for full throttle"),
        .start_braking_offset = number("QVAI/PIController/Speed offset to start braking"),
        .full_braking_offset = number("QVAI/PIController/Speed offset for full braking"),
        .quadratic_angle = number("QVAI/PIController/Max Angle (in radians) to use Quadratic Approach"),
        .steering_dead_zone = number("QVAI/PIController/Max steer value to approximate to 0"),
        .steering_rate = std::max(0.0f, number("QVAI/PIController/Max steering velocity, that is, how much can you "
                                               "turn the steering wheel per sec")),
        .steer_plus_brake_limit = number("QVAI/PIController/Limit of the sum of steer plus brake when not drifting"),
        .limit_steering_rate = tweaks_gen::flag("QVAI/PIController/Limit steering"),
    };
}

Driver Driver::with_history(const History& history) {
    Driver driver;
    driver.history_ = history;
    return driver;
}

DriveControls Driver::drive(const DriveCar& car, const DriveTarget& target, float previous_steering) {
    float steering = pi_steer(car, target.aim, steering_demand(car.position, car.heading, target.aim));
    auto [throttle, brake] = target.manual ? Pedals{target.throttle, target.brake} : pedals(car, target.mph);

    if (!target.manual && !car.drifting) {
        if (tweaks_.limit_steering_rate) {
            // A rate of 3 per second, for example, lets the wheel move by at most 0.1 in a step.
            const float most = tweaks_.steering_rate / 30;  // whatever the car's step is
            steering = std::max(previous_steering - most, std::min(previous_steering + most, steering));
        }
        // Steering and brake shrink by the same factor: with a limit of 1, 0.9 and 0.6 become 0.6
        // and 0.4. The throttle is left alone.
        const float sum = std::abs(steering) + std::abs(brake);
        if (sum > tweaks_.steer_plus_brake_limit) {
            steering *= tweaks_.steer_plus_brake_limit / sum;
            brake *= tweaks_.steer_plus_brake_limit / sum;
        }
    }
    return {brake, throttle, steering, car.pass_through};
}

float Driver::steering_demand(const V3& position, const V3& heading, const V3& aim) const {
    const V3 way = aim - position;
    const float heading2 = heading.x * heading.x + heading.z * heading.z;
    const float way2 = way.x * way.x + way.z * way.z;
    // Without a direction on the map there is no angle, and the division below would be by zero.
    if (!(heading2 > 0) || !(way2 > 0)) return 0;

    const float facing = (heading.x * way.x + heading.z * way.z) / (std::sqrt(heading2) * std::sqrt(way2));
    // An aim behind the car counts as one straight to its side, so the angle stays between 0 and a
    // quarter turn.
    auto angle = static_cast<float>(std::acos(static_cast<double>(std::clamp(facing, 0.0f, 1.0f))));
    // Softens small errors and meets the plain angle without a jump: with a quadratic_angle of
    // 0.4, 0.2 becomes 0.1 and 0.4 stays 0.4.
    if (angle < tweaks_.quadratic_angle) angle = angle * angle / tweaks_.quadratic_angle;
    constexpr float two_over_pi = 0.63661975f;
    return std::clamp(angle * two_over_pi, 0.0f, 1.0f);
}

float Driver::pi_steer(const DriveCar& car, const V3& aim, float demand) {
    const V3 way = aim - car.position;
    // The cross product tells the side: with the heading along z and the aim towards +x the error
    // is negative.
    const float error = car.heading.x * way.z < way.x * car.heading.z ? -demand : demand;

    mean_ = std::accumulate(history_.begin(), history_.end(), 0.0f) / static_cast<float>(history_.size());
    // Must come before the shift: until then index 9 holds the previous step's error and index 5
    // the one from five steps ago.
    difference_ = error - history_[5];
    std::shift_left(history_.begin(), history_.end(), 1);
    history_.back() = error;

    const float steering = tweaks_.steering_gain * error + tweaks_.integral_gain * mean_ +
                           tweaks_.difference_gain * difference_ + car.yaw_rate * car.dt * tweaks_.yaw_damping;
    return std::abs(steering) < tweaks_.steering_dead_zone ? 0 : std::clamp(steering, -1.0f, 1.0f);
}

Driver::Pedals Driver::pedals(const DriveCar& car, float wanted_mph) const {
    const float target = std::min(wanted_mph, car.top_mph);
    // A wish for the top speed or more means full throttle, even if the car is already faster.
    if (target == car.top_mph) return {1, 0};

    constexpr float standing = 0.01f;  // mph
    // Reversing counts as negative speed: at 10 mph backwards, a wish for 20 gives an offset of
    // 30.
    const float speed = car.mph <= standing ? 0 : car.forward_speed > 0 ? car.mph : -car.mph;
    const float offset = target - speed;
    const float full_throttle = tweaks_.full_throttle_offset;
    const float start_braking = tweaks_.start_braking_offset, full_braking = tweaks_.full_braking_offset;
    if (offset >= full_throttle) return {1, 0};
    // With thresholds of 5, -2 and -10, an offset of 1.5 gives half throttle and one of -6 half
    // brake; at -2 both pedals are at 0. The thresholds must fall in this order.
    if (offset >= start_braking) return {(offset - start_braking) / (full_throttle - start_braking), 0};
    if (offset > full_braking) return {0, 1 - (offset - full_braking) / (start_braking - full_braking)};
    return {0, 1};
}

}  // namespace qv_ai
