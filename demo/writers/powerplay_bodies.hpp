#pragma once

#include <string>
#include <vector>

#include "writers/animation.hpp"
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

// A model that moves, and the boxes that move with it.
struct AnimatedModel {
    std::string path;  // of the model, without ".model"
    Animation animation;

    // Follows the bone "joint_" + `part`. It stands where it is when the animation begins.
    struct Body {
        std::string part;
        Point center;  // in the level
        Point half_extents;
    };
    std::vector<Body> bodies = {};
};

// The file of a subtrack's power plays (.hkpps): boxes that set them off, their blasts, and what they move.
Bytes powerplay_bodies(const std::vector<EventBox>& triggers, const std::vector<Blast>& blasts,
                       const std::vector<AnimatedModel>& models = {});

}  // namespace demo
