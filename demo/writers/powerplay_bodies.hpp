#pragma once

#include <string>
#include <vector>

#include "writers/level_collision.hpp"

namespace demo {

// A box within which something of a power play happens.
struct EventBox {
    std::string event;
    Point center;
    Point half_extents;
};

// Throws what is inside away from its middle.
struct Blast {
    EventBox box;
    float center_impulse;
    float boundary_impulse;
    float delay = 0;  // s
};

// The file of a subtrack's power plays (.hkpps): boxes that set them off, and their blasts.
Bytes powerplay_bodies(const std::vector<EventBox>& triggers, const std::vector<Blast>& blasts);

}  // namespace demo
