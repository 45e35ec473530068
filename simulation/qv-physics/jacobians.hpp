#pragma once

#include <limits>
#include <span>

#include "qv-physics/contact.hpp"
#include "qv-physics/row_solver.hpp"
#include "qv-physics/solver.hpp"

// Turns contacts and joints into the rows of the island pipeline.
namespace qv_physics::jacobians {

struct Settings {
    float dt = 0;  // s
    std::uint32_t rounds = 1;
    std::uint32_t passes = 1;  // over all rows in each round
    bool in_pairs = false;     // solves the contact points two by two
    float tau = 0;             // share of a missing speed that a round adds
    float damping = 1;         // tau / damping is the share of a distance that a step closes
    float most_recovery = 0;   // m by which a step parts penetrating bodies at most
    float bounce_speed = 0;    // m/s of approach from which contacts bounce

    // m/s of approach from which a new point that bounces well begins without a load.
    float drop_speed = std::numeric_limits<float>::max();
};

// What a step leaves for the next one about a contact point.
struct PointMemory {
    V3 local_a, local_b;  // the surface points, each in its body's frame
    std::uint32_t key_a = 0, key_b = 0;
    float held = 0;      // m: the separation at which the point is held. What lies deep is let out slowly
    float expected = 0;  // m: the separation to which the last solve should have led
    float load = 0;      // impulse of the last step
};

struct Point {
    WorldPoint world;
    float friction = 0, restitution = 0;
    bool is_new = true;       // its memory holds nothing yet
    bool rubs_alone = false;  // beside the friction that all points have together
    float strength = row_solver::Touch::rigid;
};

// Fills the rows of one pair. `memory` has an entry for each point and is brought up to date. Whether a new point came
// in faster than `drop_speed`.
bool build_touch(std::span<const row_solver::Mover> movers, const row_solver::Link& link, std::span<const Point> points,
                 std::span<PointMemory> memory, const Settings& settings, row_solver::Touch& touch);

row_solver::Joint build_joint(std::span<const row_solver::Mover> movers, const row_solver::Link& link,
                              const SolverRow& row, const Settings& settings);

}  // namespace qv_physics::jacobians
