/*
 * Times how long a car has been at rest, then stores its pose once and puts it back on each later
 * tick until the car is pushed, driven or off its wheels.
 */
#include "qv-vehicle/rest_lock.hpp"

namespace qv_vehicle {

RestEvent RestLock::update(const RestInput& input, CarBody& body) {
    constexpr float untouched = 0.05f;  // of a pedal
    constexpr float time_to_lock = 3;   // s
    constexpr float still = 0.25f;      // squares of m/s and rad/s together
    const float motion = length_squared(body.linear_velocity()) + length_squared(body.angular_velocity());
    // Without turning, still means below 0.5 m/s. A pulled handbrake makes the brake pedal
    // irrelevant.
    const bool resting =
        !input.pushed && motion < still && input.throttle <= untouched && (input.handbrake || input.brake <= untouched);
    timer = resting ? timer + input.dt : 0;

    // A hold locks at once, without the three seconds.
    const bool wanted = input.hold || timer > time_to_lock;
    if (!wanted || !input.grounded) {
        const bool was_locked = locked;
        locked = false;
        return was_locked ? RestEvent::Released : RestEvent::None;
    }

    body.set_linear_velocity({});
    body.set_angular_velocity({});
    if (locked) {
        // Orientation goes first, because placing the origin depends on the rotation already set.
        body.set_orientation(orientation_);
        body.set_position(origin_);
        return RestEvent::Held;
    }
    locked = true;
    origin_ = body.origin();
    orientation_ = body.orientation();
    return RestEvent::Locked;
}

}  // namespace qv_vehicle
