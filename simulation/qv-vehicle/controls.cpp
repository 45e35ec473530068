/*
 * Brings the driver's inputs into range and counts, in seconds, how long each control has been
 * used. The timers are running sums, so they need one update per tick with that tick's dt.
 */
#include "qv-vehicle/controls.hpp"

#include <algorithm>
#include <cmath>
#include <initializer_list>

namespace qv_vehicle {

Controls Controls::within_range() const {
    // clamp would let a NaN through, as comparisons with it are false, so it is caught first.
    const auto limit = [](float value, float least) { return std::isnan(value) ? 0 : std::clamp(value, least, 1.0f); };
    return {.steer = limit(steer, -1),
            .throttle = limit(throttle, 0),
            .brake = limit(brake, 0),
            .handbrake = handbrake,
            .handbrake_pull = limit(handbrake_pull, 0)};
}

void InputTimer::update(float value, float dt) {
    constexpr float all_the_way = 0.9f, not_at_all = 0.1f, longest_moment = 0.1f;  // s
    const float used = std::abs(value);
    held = used >= all_the_way ? held + dt : 0;
    if (used > not_at_all) {
        active += dt;
        idle = 0;
    } else {
        idle += dt;
        // A release of up to 0.1 s leaves the count standing; a longer one starts it afresh.
        if (idle > longest_moment) active = 0;
    }
}

void SteerTimer::update(float steer, float dt) {
    InputTimer::update(steer, dt);
    // The product is positive only when both ticks steer to one side, so centring the wheel also
    // gives 0.
    same_side = previous_ * steer > 0 ? same_side + dt : 0;
    previous_ = steer;
}

void SteerTimer::interrupt() {
    InputTimer::interrupt();
    previous_ = same_side = 0;
}

void InputTimers::update(const Controls& controls, float dt) {
    steer.update(controls.steer, dt);
    throttle.update(controls.throttle, dt);
    brake.update(controls.brake, dt);
    handbrake.update(controls.handbrake ? controls.handbrake_pull : 0, dt);
}

void InputTimers::interrupt() {
    steer.interrupt();
    for (InputTimer* timer : {&throttle, &brake, &handbrake}) timer->interrupt();
}

}  // namespace qv_vehicle
