#pragma once

#include <cstdint>
#include <limits>
#include <span>
#include <vector>

#include "qv-physics/body.hpp"
#include "qv-physics/math.hpp"

namespace qv_physics {

// One constrained direction between two bodies. Its velocity is
// lin_a . v_a + ang_a . w_a + lin_b . v_b + ang_b . w_b, and the solver drives it towards `rhs`.
struct SolverRow {
    // A friction row is bounded by `mu` times the sum of the impulses of these rows.
    struct Range {
        std::uint32_t first = 0;
        std::uint32_t count = 0;
    };

    BodyId body_a = 0, body_b = 0;
    V3 lin_a, ang_a;
    V3 lin_b, ang_b;
    float rhs = 0;  // m/s or rad/s
    float lo = -std::numeric_limits<float>::infinity();
    float hi = std::numeric_limits<float>::infinity();
    float impulse = 0;   // gathered; the solve starts from it
    float softness = 0;  // 0: rigid
    float scale_a = 1, scale_b = 1;

    bool is_friction = false;
    Range bounded_by;
    float mu = 0;

    // The solver's own.
    float eff_mass = 0, soft_term = 0;
    V3 turn_a, turn_b;  // the spin that a unit impulse gives to each body
};

namespace solver {

// What the solver needs beside the rows; kept by the caller so that a step allocates nothing.
struct Scratch {
    // Bodies are large, and each row reads two of them in each pass: what it needs of them lies close together.
    struct Mover {
        V3 linear_velocity, angular_velocity;
        float inv_mass = 0;
    };

    std::vector<Mover> movers;    // by body
    std::vector<M3> inv_inertia;  // by body
};

// Sequential impulses with a warm start. Visits the rows in their order, `iterations` times, and changes the bodies'
// velocities until every row moves as it should. `relaxation` above 1 corrects a little more than each visit asks for.
void solve(std::span<Body> bodies, std::span<SolverRow> rows, std::uint32_t iterations, float relaxation,
           Scratch& scratch);

M3 inv_inertia_world(const Body& body);

}  // namespace solver

}  // namespace qv_physics
