#pragma once

#include <memory>

#include "qv-vehicle/crash_state.hpp"
#include "qv-vehicle/snapshot.hpp"

namespace qv_vehicle {

// Wrecks a car: notices what does it, draws a way to crash and plays it on the body, until the car is put back on the
// road. Putting it back also takes a new `state` and the body's own gravity.
struct CrashMachine {
    std::shared_ptr<const CrashConfig> config;
    CrashState state;

    // Once per tick, also while the car drives. `state.mode` then tells whether it crashes. Without `world`, no
    // obstacle has corners.
    void step(CrashInput input, Air& air, CrashBody& body, const CornerWorld* world, CrashRandom& random);
};

}  // namespace qv_vehicle
