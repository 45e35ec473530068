#pragma once

#include "qv-physics/body.hpp"

namespace qv_physics {

struct Velocity {
    V3 linear;   // m/s
    V3 angular;  // rad/s
};

namespace motion {

// Turns a body by its angular velocity for `dt` seconds and carries it along its velocity for the last `travel_time`
// of them. Speeds that are too high are cut; senseless ones stop the body.
void step(Body& body, float dt, float travel_time);

// The integrator of the island pipeline and of classic_integration. The body travels with a velocity that may differ
// from the one it has afterwards, and keeps a spin that is faster than one step can turn.
void step_classic(Body& body, Velocity travel, float dt, float travel_time);

// Puts `replacement` in the place of both velocities when one of them is no number or beyond all reason.
void replace_senseless(Velocity& velocity, const V3& replacement);

// What step_classic goes on with: a body that visibly drifts away is a fault that somebody will find.
inline constexpr V3 classic_replacement{1, 0, 0};

}  // namespace motion

}  // namespace qv_physics
