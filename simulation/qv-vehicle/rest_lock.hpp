#pragma once

#include <cstdint>

#include "qv-vehicle/interface.hpp"

namespace qv_vehicle {

enum class RestEvent : std::uint8_t {
    None,
    Locked,    // in this tick
    Held,      // since an earlier one
    Released,  // in this tick
    Crashing,  // and therefore not looked at
};

struct RestInput {
    float throttle = 0, brake = 0;
    bool handbrake = false;
    bool grounded = false;  // the car stands on its wheels
    bool pushed = false;    // by something that moves: it must give way
    bool hold = false;      // it has to stand, whatever the driver does
    float dt = 0;
};

// A car that has been standing for a while is nailed to its place: springs and friction alone would let it creep.
struct RestLock {
    float timer = 0;  // s, at rest
    bool locked = false;

    RestEvent update(const RestInput& input, CarBody& body);

private:
    V3 origin_;
    Quat orientation_;
};

}  // namespace qv_vehicle
