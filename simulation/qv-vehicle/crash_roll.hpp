#pragma once

#include "qv-vehicle/crash_state.hpp"

// The crashes in which a car leaves its wheels. Each function plays one tick.
namespace qv_vehicle {

struct CrashStep {
    CrashState& state;
    const CrashConfig& config;
    const CrashInput& input;
    CrashBody& body;
    bool first;  // tick of the mode
};

namespace crash_roll {

// +1 or -1: which way the hit turns the car about its x, y and z axis. It lifts the end and the side where it lands.
V3 signs_of_hit(const CrashStep& step);

// The car spins about its height until it slides sideways, then trips and rolls.
void yaw_then_roll(const CrashStep& step, const crash::YawThenRoll& tuning);

// The car is thrown forward over its nose or its tail.
void flip(const CrashStep& step, const crash::Tumble& tuning, bool forward);

// The car is thrown over its side.
void roll(const CrashStep& step, const crash::Tumble& tuning);

// The car climbs what it hit with one side and rolls on along its old course.
void corner_roll(const CrashStep& step, const crash::CornerRoll& tuning);

// Slows each spin about the car's axes down to the limits in the crash state.
void rev_limits(const CrashState& state, CarBody& body);

}  // namespace crash_roll

}  // namespace qv_vehicle
