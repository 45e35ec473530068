#include "qv-vehicle/brake.hpp"

#include <algorithm>
#include <cmath>

namespace qv_vehicle {

BrakeResult brake::update(const settings::Brake& settings, const BrakeInput& input) {
    const float speed = length(input.velocity);
    const float steer = std::abs(input.steer);
    BrakeResult result;

    // A car that sets off backwards still stands: its driven wheels must be free by then.
    constexpr float standing = 0.05f;  // m/s
    const bool backwards = input.forward_speed < (input.reversing ? standing : 0.0f);
    float deceleration = 0;
    if (!backwards || input.handbrake) {
        constexpr float stopping = 0.2f;
        const float pedal = input.handbrake ? input.handbrake_pull : input.brake;
        deceleration = input.stop ? stopping : settings.braking_vs_speed.eval(speed * mph_per_mps) * pedal;
    }

    // In a straight line the front wheels do it all; in a bend the rear ones help, once the car is fast enough.
    constexpr float slowest_split = 5;  // m/s
    const float rear_share = speed < slowest_split ? 0 : (1 - settings.front_axle_brake_percent) * steer;
    result.deceleration = {.front = (1 - rear_share) * deceleration, .rear = rear_share * deceleration};

    // A car that hardly rolls stands still when it is left alone, and when the handbrake is on.
    constexpr float untouched = 0.01f, crawling = 1;  // m/s
    const bool is_left = input.throttle < untouched && (input.handbrake || input.brake < untouched);
    if (input.stop || (is_left && speed < crawling && steer < untouched)) {
        const float rolling = std::min(speed, 1.0f);
        const float taken = (0.9f - rolling) * 0.995f + rolling;
        const V3 vertical = input.up * dot(input.velocity, input.up);
        result.held_velocity = vertical + (input.velocity - vertical) * (1 - taken);
    }

    if (input.brake > 0) {
        const float turning = std::min(1.0f, std::abs(dot(input.angular_velocity, input.up)) * 0.5f);
        result.turning_torque = input.up * (input.brake * (1 - turning) *
                                            settings.speed_to_extra_brake_turning_torque.eval(speed) * -input.steer);
    }
    return result;
}

}  // namespace qv_vehicle
