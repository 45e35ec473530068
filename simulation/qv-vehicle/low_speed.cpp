/*
 * Keeps two wheel spins from tick to tick, one that fades out as the car gains speed and one that
 * follows the throttle, then adds the bias and shares the sum between the axles.
 */
#include "qv-vehicle/low_speed.hpp"

#include <algorithm>
#include <cmath>

namespace qv_vehicle {

LowSpeed::Spins LowSpeed::update(const LowSpeedInput& input) {
    constexpr float slow_mph = 15;           // from here on the wheels turn as the car moves
    constexpr float spin_acceleration = 40;  // m/s²
    constexpr float max_spin = 40;           // m/s, from a standstill
    const float speed = input.speed_mph, throttle = input.throttle, dt = input.dt;

    // This decay goes by calls, not by dt: a tenth is lost each time.
    if (std::abs(speed) < 0.25f && std::abs(throttle) <= 1e-6f) {
        wheel_spin *= 0.9f;
        if (std::abs(wheel_spin) < 0.1f) wheel_spin = 0;
    } else {
        const float progress = std::clamp(speed / slow_mph, 0.0f, 1.0f);
        const float grip = progress * progress;
        // Stays at -1 at a standstill, in reverse, from 15 mph on or on hold, so the spin then
        // falls by 40 m/s each second.
        float effort = -1;  // how hard the throttle works against the grip, -1 to 1
        if (speed > 0 && speed < slow_mph && !input.hold) {
            // At 7.5 mph grip is 0.25 and the threshold 0.775, so full throttle gives an effort of
            // about 0.29, under a ceiling of 30 m/s.
            const float gripping_throttle = 0.3f * grip + 0.7f;
            effort = throttle > gripping_throttle ? (throttle - gripping_throttle) / gripping_throttle
                                                  : throttle / gripping_throttle - 1;
            effort = std::clamp(effort, -1.0f, 1.0f);
        }
        wheel_spin = std::clamp(wheel_spin + effort * spin_acceleration * dt, 0.0f, (1 - grip) * max_spin);
    }

    // Half throttle is the balance; full throttle reaches the cap of 20 in one second.
    ground_spin = input.near_ground ? std::clamp(ground_spin + (throttle * 40 - 20) * dt, 0.0f, 20.0f)
                                    : std::max(0.0f, ground_spin - 30 * dt);

    const float spin = wheel_spin + spin_bias + ground_spin;
    return {.rear = spin * input.rear_wheel_power,
            .front = input.rear_wheel_power > 0.05f ? 0.0f : spin * input.front_wheel_power};
}

}  // namespace qv_vehicle
