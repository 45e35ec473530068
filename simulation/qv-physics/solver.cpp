/*
 * Solves velocity constraints by applying impulses row after row. The bodies' velocities are first
 * copied into compact movers, the rows get their derived masses, and the impulses they arrive with
 * are applied. Each correction then works on the velocities its predecessors left, so the order of
 * the rows affects the result. At the end the velocities go back to the bodies, while the gathered
 * impulses stay in the rows. Bodies, movers and world inertias share one index, the body id.
 */
#include "qv-physics/solver.hpp"

#include <algorithm>

#include "qv-base/fatal.hpp"

namespace qv_physics::solver {

namespace {

using Mover = Scratch::Mover;

// Everything about the rows that stays the same during a solve. Their indices are checked here, once.
void prepare(std::span<const Body> bodies, std::span<SolverRow> rows, Scratch& scratch) {
    scratch.inv_inertia.resize(bodies.size());
    std::ranges::transform(bodies, scratch.inv_inertia.begin(), inv_inertia_world);
    scratch.movers.resize(bodies.size());
    std::ranges::transform(bodies, scratch.movers.begin(), [](const Body& body) {
        return Mover{body.linear_velocity, body.angular_velocity, body.inv_mass};
    });

    for (SolverRow& row : rows) {
        const Body& a = qv_base::at(bodies, row.body_a, "solver body");
        const Body& b = qv_base::at(bodies, row.body_b, "solver body");
        // Added in 64 bits: in 32, first = 4294967295 and count = 2 would wrap to 1 and pass.
        if (row.is_friction && std::uint64_t{row.bounded_by.first} + row.bounded_by.count > rows.size()) {
            qv_base::fatal("a friction row is bounded by rows that do not exist");
        }
        row.turn_a = scratch.inv_inertia[row.body_a] * row.ang_a;
        row.turn_b = scratch.inv_inertia[row.body_b] * row.ang_b;
        // The speed along the row that a unit impulse brings. Two bodies of mass 1 pushed through
        // their centres along a unit direction give 1 + 1 = 2, so a rigid row needs half an
        // impulse for each m/s.
        const float mobility = row.scale_a * (a.inv_mass * length_squared(row.lin_a) + dot(row.ang_a, row.turn_a)) +
                               row.scale_b * (b.inv_mass * length_squared(row.lin_b) + dot(row.ang_b, row.turn_b));
        // A row that can move nothing gets 0, and its corrections vanish instead of dividing by
        // zero. Softness settles short of the target: mobility 2, softness 1 and rhs 1 end at
        // impulse 0.25 and speed 0.5, where `soft_term` times the impulse makes up the rest.
        row.eff_mass = mobility > 1e-20f ? 1.0f / ((1.0f + row.softness) * mobility) : 0.0f;
        row.soft_term = mobility * row.softness;
    }
}

// What cannot be pushed is not written to either: thousands of rows share the ground, and each would wait for the last.
void push(Mover& mover, const V3& linear, const V3& turn, float impulse) {
    if (mover.inv_mass == 0) return;
    mover.linear_velocity += linear * (mover.inv_mass * impulse);
    mover.angular_velocity += turn * impulse;
}

void apply(const SolverRow& row, std::span<Mover> movers, float impulse) {
    // The scales must be those used for the mobility in prepare(), or a correction would miss its
    // target by their factor.
    push(movers[row.body_a], row.lin_a, row.turn_a, row.scale_a * impulse);
    push(movers[row.body_b], row.lin_b, row.turn_b, row.scale_b * impulse);
}

float velocity_along(const SolverRow& row, std::span<const Mover> movers) {
    const Mover& a = movers[row.body_a];
    const Mover& b = movers[row.body_b];
    return dot(row.lin_a, a.linear_velocity) + dot(row.ang_a, a.angular_velocity) +  //
           dot(row.lin_b, b.linear_velocity) + dot(row.ang_b, b.angular_velocity);
}

// Friction holds with at most `mu` times the load, as the load stands at this moment.
float friction_limit(const SolverRow& row, std::span<const SolverRow> rows) {
    float load = 0;
    // Normal rows placed before the friction row already hold this pass's impulse, later ones
    // still the previous value.
    for (const SolverRow& normal : rows.subspan(row.bounded_by.first, row.bounded_by.count)) load += normal.impulse;
    return row.mu * load;
}

void correct(SolverRow& row, std::span<Mover> movers, std::span<const SolverRow> rows, float relaxation) {
    const float hi = row.is_friction ? friction_limit(row, rows) : row.hi;
    const float lo = row.is_friction ? -hi : row.lo;
    // Written as a negation so that NaN is caught too; std::clamp needs ordered bounds.
    if (!(lo <= hi)) qv_base::fatal("the bounds of a solver row are not in order");

    const float error = row.rhs - velocity_along(row, movers) - row.soft_term * row.impulse;
    // The sum is clamped, not the change, so a later visit can take back an earlier push. With lo
    // = 0 and 3 gathered, a correction of -5 ends at 0 and applies -3.
    const float impulse = std::clamp(row.impulse + error * row.eff_mass * relaxation, lo, hi);
    const float change = impulse - row.impulse;
    row.impulse = impulse;
    if (change != 0) apply(row, movers, change);
}

}  // namespace

void solve(std::span<Body> bodies, std::span<SolverRow> rows, std::uint32_t iterations, float relaxation,
           Scratch& scratch) {
    // Has to precede the warm start, which needs the movers and each row's turn vectors.
    prepare(bodies, rows, scratch);
    for (const SolverRow& row : rows) {  // what held last time holds most of it this time
        if (row.impulse != 0) apply(row, scratch.movers, row.impulse);
    }
    for (std::uint32_t pass = 0; pass < iterations; ++pass) {
        for (SolverRow& row : rows) correct(row, scratch.movers, rows, relaxation);
    }
    for (std::size_t id = 0; id < bodies.size(); ++id) {
        bodies[id].linear_velocity = scratch.movers[id].linear_velocity;
        bodies[id].angular_velocity = scratch.movers[id].angular_velocity;
    }
}

M3 inv_inertia_world(const Body& body) {
    if (body.inv_mass == 0) return {};
    const M3 rotation = body.transform.q.matrix();
    // Scaling the rows this way gives rotation * diagonal; the transpose below completes the
    // change to world axes. A diagonal of {1, 2, 3} turned a quarter about y becomes {3, 2, 1}.
    const M3 scaled{{multiply(rotation.rows[0], body.inv_inertia), multiply(rotation.rows[1], body.inv_inertia),
                     multiply(rotation.rows[2], body.inv_inertia)}};
    return scaled.mul_m(rotation.transposed());
}

}  // namespace qv_physics::solver
