#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "qv-math/random.hpp"
#include "qv-vehicle/crash_config.hpp"
#include "qv-vehicle/interface.hpp"

namespace qv_vehicle {

// What wrecks a car from outside, beside its own collisions.
struct CrashBlow {
    CrashCause cause = CrashCause::None;
    V3 point;               // of an explosion, or the centre of the car that takes this one down
    V3 push;                // of an explosion: its impulse on the car, N s
    bool balanced = false;  // the wreck turns about the middle of its hull, not about the tuned place
};

// What the vehicle step tells the crash machine about a tick.
struct CrashInput {
    // What could wreck the car in this tick, and its particulars, in world space.
    CrashCause cause = CrashCause::None;
    V3 point;              // where the car was hit; of a drone takedown, the centre of the car that pushes
    V3 push;               // collision: the contact's unit normal, towards the car. Explosion: its impulse
    V3 relative_velocity;  // collision: of the car, as seen from what it hit

    bool balanced = false;  // see CrashBlow
    bool human = true;
    float top_speed = 0;  // mph
    Axes ground;          // across the car, up, along the nose
    int grounded_wheels = 0;
    float air_time = 0;  // s without a wheel on the ground
    V3 center_of_mass;   // while the car drives; in the car frame
    float half_width = 0, half_length = 0;
    float dt = 0;
};

using CrashRandom = qv_math::Random;  // each car draws from its own

// A spin that the crash has given the car about one of its axes.
struct CrashSpin {
    bool maintained = false;
    float sign = 1;
    float revs = 0;
    float given_at = 0;  // crash time
};

struct CrashState {
    int mode = crash_mode::none;
    CrashCause cause = CrashCause::None;
    float time = 0;        // s in this mode
    float lying_time = 0;  // s, for which the car has hardly moved and had no wheel on the ground

    V3 last_velocity;   // at the end of the last tick
    V3 start_velocity;  // before the crash
    Axes start_axes;    // of the ground, or of a car that had left it, when the crash began
    V3 start_point, start_push;
    float collision_speed = 0;  // mph, against what the car hit
    bool corner = false;        // it hit the end of an obstacle with one side of its nose

    std::array<CrashSpin, 3> spins;  // about x (a flip), y (a yaw), z (a roll)
    int phase = 0;                   // of the mode's manoeuvre
    float phase_time = 0;            // crash time at which the phase began
    float turned = 0;                // revolutions of yaw so far
    bool too_fast = false;           // being slowed down to the mode's greatest speed
    bool balanced = false;           // see CrashBlow

    // What the crash does to the car.
    float wheel_friction_scale = 1;
    float friction = 0;             // of the hull
    V3 center_of_mass;              // car frame
    V3 revs_limits{0.5f, 5, 0.5f};  // about the car's axes

    // The game keeps a running crash in 304 bytes. Takes over what has a known place there: a flip goes on where it
    // was, other manoeuvres begin anew. What a shorter image lacks is 0.
    static CrashState from_image(std::span<const std::uint8_t> image);
};

// The level around the car, for feeling out what it has hit.
class CornerWorld {
public:
    virtual ~CornerWorld() = default;
    virtual std::optional<V3> cast(const V3& from, const V3& to) const = 0;  // the point hit
};

namespace crash_classify {

// Draws the way in which a car crashes, by what wrecked it and how fast it was. Notes in `state` what it found out
// about a collision. Without `world`, no obstacle has corners.
int classify(CrashState& state, const CrashConfig& config, const CrashInput& input, const RigidBodyView& body,
             const CornerWorld* world, CrashRandom& random);

}  // namespace crash_classify

}  // namespace qv_vehicle
