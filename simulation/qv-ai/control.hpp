#pragma once

#include <array>
#include <cstdint>

#include "qv-math/math.hpp"

namespace qv_ai {

using qv_math::V3;

// How a driver turns the wheel and uses the pedals.
struct Tweaks {
    float steering_gain = 0;
    float integral_gain = 0;
    float difference_gain = 0;
    float yaw_damping = 0;
    float full_throttle_offset = 0;  // mph that the wanted speed is above the car's
    float start_braking_offset = 0;  // mph, negative
    float full_braking_offset = 0;   // mph, negative
    float quadratic_angle = 0;       // radians: smaller errors count less
    float steering_dead_zone = 0;    // what is less becomes 0
    float steering_rate = 0;         // per second
    float steer_plus_brake_limit = 0;
    bool limit_steering_rate = false;

    static Tweaks standard();
};

// Drivers steer as on a map: only x and z of their points and directions count.
struct DriveCar {
    V3 position;
    V3 heading;
    float dt = 1.0f / 30;  // s
    float yaw_rate = 0;    // rad/s about the y axis
    float mph = 0;
    float forward_speed = 0;  // m/s, negative in reverse
    float top_mph = 100;      // who wants this gives full throttle
    bool drifting = false;
    std::uint8_t pass_through = 0;  // comes back with the controls
};

struct DriveTarget {
    bool manual = false;  // the pedals are given
    float throttle = 0, brake = 0;
    V3 aim;
    float mph = 0;
};

struct DriveControls {
    float brake = 0;     // 0 to 1
    float throttle = 0;  // 0 to 1
    float steering = 0;  // -1 to 1; positive turns a car that drives along z towards -x
    std::uint8_t pass_through = 0;
};

// Steers for a point and keeps a speed: a controller with proportional, integral and difference terms on the angle to
// the point, of which the game's tuning uses the first. One step each thirtieth of a second.
class Driver {
public:
    using History = std::array<float, 10>;  // steering errors, the newest last

    Driver() = default;
    static Driver with_history(const History& history);

    DriveControls drive(const DriveCar& car, const DriveTarget& target, float previous_steering);

    // The parts of the above: how much to steer towards the point, 0 to 1, and the controller's answer to that before
    // its limits.
    float steering_demand(const V3& position, const V3& heading, const V3& aim) const;
    float pi_steer(const DriveCar& car, const V3& aim, float demand);

private:
    struct Pedals {
        float throttle, brake;
    };
    Pedals pedals(const DriveCar& car, float wanted_mph) const;

    History history_ = {};
    float mean_ = 0;        // of the history before the last step
    float difference_ = 0;  // of the last step's error and the one five steps earlier
    Tweaks tweaks_ = Tweaks::standard();
};

}  // namespace qv_ai
