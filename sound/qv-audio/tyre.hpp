#pragma once

// What one tyre of the player's car sounds like.
namespace qv_audio::tyre {

// A wheel, as it turns and slides. Speeds are in m/s.
struct Wheel {
    float spin = 0;        // of the tread
    float slip_ratio = 0;  // 0 to 1
    float slip_speed = 0;  // of the tread over the ground
    float lateral_speed = 0;
    float extra_spin = 0;  // that the wheel only shows
    float direction = 1;   // in which it turns when the car drives on
    bool skidding = false;
    bool grounded = false;
};

struct Step {
    float resting_load = 1, load = 1;  // what the wheel carries, in the same unit
    float turning_speed = 0;           // m/s, by which the car's turning moves the wheel sideways
    float dt = 0;                      // s
    float mph = 0;                     // of the car
    bool silent_when_slow = false;
};

struct Rec {
    float level = 0;                                    // 0 to 1, how loudly it squeals, or would
    float wheel_spin = 0;                               // 0 to 1
    float slip_speed = 0, lateral_speed = 0, spin = 0;  // m/s
    float mph = 0;                                      // of the tread, with what the wheel only shows
    float lockup = 0;                                   // 1 while it stands and the car does not
    float load = 0;                                     // 1 at rest, 0 in the air
    bool skidding = false;
    bool grounded = false;

    void update(const Wheel& wheel, const Step& step);
};

}  // namespace qv_audio::tyre
