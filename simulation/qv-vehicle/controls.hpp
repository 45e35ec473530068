#pragma once

namespace qv_vehicle {

// What the driver does in a tick.
struct Controls {
    float steer = 0;                // -1 to 1; positive turns to the driver's right
    float throttle = 0, brake = 0;  // 0 to 1
    bool handbrake = false;
    float handbrake_pull = 1;  // 0 to 1, how hard, for levers that tell it

    Controls within_range() const;  // what is no number counts as not used
};

// For how long a control has been used, in s.
struct InputTimer {
    float held = 0;    // all the way
    float idle = 0;    // not at all
    float active = 0;  // a moment without it does not end it

    void update(float value, float dt);
    void interrupt() { held = idle = 0; }  // a crash: the driver has to start again, but has not let go
};

struct SteerTimer : InputTimer {
    float same_side = 0;  // s, since he steers to the same side

    void update(float steer, float dt);
    void interrupt();

private:
    float previous_ = 0;
};

struct InputTimers {
    SteerTimer steer;
    InputTimer throttle, brake, handbrake;

    void update(const Controls& controls, float dt);
    void interrupt();
};

}  // namespace qv_vehicle
