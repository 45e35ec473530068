#pragma once

namespace qv_vehicle {

// What the driver does in a tick.
struct Controls {
    float steer = 0;                // -1 to 1; positive turns to the driver's right
    float throttle = 0, brake = 0;  // 0 to 1
    bool handbrake = false;
};

// For how long he has been steering.
struct SteerTimer {
    float steering = 0;   // s; a moment without steering does not end it
    float same_side = 0;  // s, since he steers to the same side

    void update(float steer, float dt);
    void interrupt();  // a crash: he has to start again, but has not let go of the wheel

private:
    float idle_ = 0;  // s
    float previous_ = 0;
};

}  // namespace qv_vehicle
