// The step of a world whose settings choose the island pipeline.
#include <algorithm>

#include "qv-physics/world.hpp"

namespace qv_physics {

// Velocities have to hold this step's forces before the solve, and the narrow phase needs the
// pairs that sync_pairs() opened. Phantoms come after integrate() and border(), so that they look
// at the boxes where the bodies ended.
void World::step_islands() {
    update_broadphase();
    sync_pairs();
    narrow_phase();
    apply_forces();
    solve_islands();
    integrate();
    border();
    deactivate();
    update_phantoms();
    ++steps_;
}

void World::solve_islands() {
    // With iterations at 0 there is still one round. The push speed times dt makes most_recovery a
    // distance.
    islands_.begin({.rows = {.dt = dt,
                             .rounds = std::max(1u, settings_.iterations),
                             .tau = settings_.erp,
                             .damping = settings_.relaxation,
                             .most_recovery = settings_.max_push_speed * dt,
                             .bounce_speed = bounce_speed()},
                    .gravity = settings_.gravity,
                    .solver_mode = settings_.solver_mode},
                   bodies_.size());
    build_joint_rows();
    for (const SolverRow& row : scratch_.rows) islands_.add_joint(bodies_, row);
    find_touching();
    for (const Touching& pair : scratch_.touching) {
        islands_.add_contacts(bodies_, pair.bodies, manifolds_[pair.manifold]);
    }
    islands_.solve(bodies_);
    // Walks the list that find_touching() made and reads the impulses of its points, so it has to
    // follow the solve.
    confirm_contacts();
}

}  // namespace qv_physics
