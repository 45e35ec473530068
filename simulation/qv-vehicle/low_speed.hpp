#pragma once

namespace qv_vehicle {

struct LowSpeedInput {
    float speed_mph = 0;
    float throttle = 0;
    float rear_wheel_power = 0, front_wheel_power = 0;  // as the engine's tuning has them
    bool near_ground = true;
    bool hold = false;  // the car is kept where it stands
    float dt = 0;
};

// Wheel spin for show when a car pulls away: the wheels turn faster than the car moves, without any force.
struct LowSpeed {
    struct Spins {
        float rear = 0, front = 0;  // m/s at the tread, on top of the tyres' own
    };

    float wheel_spin = 0;   // of pulling away
    float ground_spin = 0;  // of much throttle
    float spin_bias = 0;    // on top, as long as somebody wants it: a burn-out before the start

    Spins update(const LowSpeedInput& input);
};

}  // namespace qv_vehicle
