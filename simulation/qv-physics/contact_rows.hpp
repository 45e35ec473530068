#pragma once

#include <cstdint>
#include <span>

#include "qv-physics/body.hpp"
#include "qv-physics/contact.hpp"
#include "qv-physics/solver.hpp"

namespace qv_physics::contact_rows {

struct Settings {
    float dt = 0;              // s
    float erp = 0;             // share of a penetration removed per step
    float softness = 0;        // of contacts that do not bounce
    float max_push_speed = 0;  // m/s
    float bounce_speed = 0;    // m/s of approach from which contacts bounce
    V3 gravity;                // m/s2, which the bodies' velocities have in them already for this step
};

// Fills the rows of one pair that touches: one along the normal of each enabled point, and three of friction, which
// the normal rows bound. `first_normal` is the place of the normal rows in the solver's list.
void fill(const Manifold& manifold, BodyId id_a, const Body& a, BodyId id_b, const Body& b, const Settings& settings,
          std::span<SolverRow, 3> friction, std::span<SolverRow> normals, std::uint32_t first_normal);

}  // namespace qv_physics::contact_rows
