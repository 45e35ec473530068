#pragma once

#include <cstdint>
#include <optional>

#include "qv-physics/filter.hpp"
#include "qv-physics/math.hpp"
#include "qv-physics/shape.hpp"

// Continuous collision: a fast body looks along its way through the step, so that it cannot jump past anything.
namespace qv_physics::ccd {

// The box around a fast body.
struct MovingBox {
    V3 half_extents;
    Tf placement;
    std::uint32_t filter_info = 0;
};

struct Obstacle {
    const Shape& shape;
    Tf placement;
    std::uint32_t filter_info = 0;
};

struct Impact {
    float share = 0;  // of the motion, 0 to 1
    V3 normal;        // unit, from the box towards the obstacle
    V3 point;         // on the obstacle
};

// Where the box first runs into the obstacle while it is carried along `motion`. Surfaces that it rests on or slides
// along are no impact, and neither is what it is already stuck in: those are the contact solver's.
std::optional<Impact> first_impact(const MovingBox& box, const V3& motion, const Obstacle& obstacle,
                                   const CollisionFilter& filter);

}  // namespace qv_physics::ccd
