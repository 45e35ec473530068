/*
 * Hands the impulse solver rows, some made by hand and some built by joints, and compares the
 * velocities left in the bodies with values worked out beforehand. The rows name their bodies by
 * index into the vector passed along with them. The solver works in place, writing impulses into
 * the rows and velocities into the bodies. In the joint tests build_rows comes first and reads the
 * bodies, so their places and velocities must be set before it.
 */
#include "qv-physics/solver.hpp"

#include <gtest/gtest.h>

#include <numbers>

#include "qv-base/fatal.hpp"
#include "qv-physics/constraint.hpp"

namespace qv_physics {
namespace {

Body box(float mass, const V3& velocity = {}) {
    Body body({.shape = {Box{{0.5f, 0.5f, 0.5f}}},
               .transform = {},
               .motion = mass > 0 ? MotionType::Dynamic : MotionType::Fixed,
               .mass = mass});
    body.linear_velocity = velocity;
    return body;
}

// Body 0 is pushed away from body 1, upwards.
SolverRow push_up(float softness = 0) {
    SolverRow row;
    row.body_a = 0;
    row.body_b = 1;
    row.lin_a = {0, 1, 0};
    row.lin_b = {0, -1, 0};
    row.lo = 0;
    row.softness = softness;
    return row;
}

// Limited by mu times the impulse of row normal_row, an index into the same vector. The lo of 0
// taken over from push_up must not bind here: stopping a slide towards +x takes a negative
// impulse.
SolverRow friction_along_x(std::uint32_t normal_row, float mu) {
    SolverRow row = push_up();
    row.lin_a = {1, 0, 0};
    row.lin_b = {-1, 0, 0};
    row.is_friction = true;
    row.bounded_by = {normal_row, 1};
    row.mu = mu;
    return row;
}

// A soft row gives way: its fixed point is where impulse = 3 / ((1 + 1/9) / 2).
TEST(Solver, SoftContactStopsMostOfTheFall) {
    std::vector<Body> bodies{box(2, {0, -3, 0}), box(0)};
    std::vector<SolverRow> rows{push_up(1.0f / 9)};
    solver::Scratch scratch;
    solver::solve(bodies, rows, 8, 1.1f, scratch);
    // A hard row would take 3 x 2 = 6 N s and stop the box. This one settles at 3 / 0.5556 = 5.4,
    // which leaves -3 + 5.4 / 2 = -0.3 m/s.
    EXPECT_NEAR(rows[0].impulse, 5.4f, 1e-5f);
    EXPECT_NEAR(bodies[0].linear_velocity.y, -0.3f, 1e-5f);
    EXPECT_EQ(bodies[1].linear_velocity, V3{});
}

TEST(Solver, WithoutIterationsOnlyTheStoredImpulseActs) {
    std::vector<Body> bodies{box(2), box(0)};
    std::vector<SolverRow> rows{push_up()};
    // Applied before the first iteration, so that none is needed: 3 N s on 2 kg give 1.5 m/s.
    rows[0].impulse = 3;
    solver::Scratch scratch;
    solver::solve(bodies, rows, 0, 1.1f, scratch);
    EXPECT_EQ(bodies[0].linear_velocity, (V3{0, 1.5f, 0}));
}

TEST(Solver, FrictionHoldsWithAShareOfTheLoad) {
    struct Case {
        float slide, left;  // m/s
    };
    // The load is 2 kg x 3 m/s, so a coefficient of 0.5 takes up to 1.5 m/s.
    for (const auto& [slide, left] : {Case{1, 0}, Case{4, 2.5f}}) {
        std::vector<Body> bodies{box(2, {slide, -3, 0}), box(0)};
        std::vector<SolverRow> rows{friction_along_x(1, 0.5f), push_up()};
        solver::Scratch scratch;
        solver::solve(bodies, rows, 20, 1, scratch);
        EXPECT_NEAR(bodies[0].linear_velocity.x, left, 1e-5f) << slide;
        EXPECT_NEAR(bodies[0].linear_velocity.y, 0, 1e-5f) << slide;
    }
}

TEST(Solver, RowsMustNameWhatExists) {
    const qv_base::FatalThrows throws;
    std::vector<Body> bodies{box(2), box(0)};
    solver::Scratch scratch;
    std::vector<SolverRow> rows{push_up()};
    rows[0].body_b = 2;
    EXPECT_THROW(solver::solve(bodies, rows, 1, 1, scratch), qv_base::FatalError);
    // Row 0 is bounded by row 1, but the vector holds a single row.
    rows = {friction_along_x(1, 1)};
    EXPECT_THROW(solver::solve(bodies, rows, 1, 1, scratch), qv_base::FatalError);
}

// Two boxes of equal mass, joined at their middles, while the second one is torn away or turned.
struct JointCase {
    const char* name;
    Constraint joint;
    V3 linear, angular;            // velocity of the second box before
    V3 linear_left, angular_left;  // relative velocity of the second box afterwards
};

TEST(Joints, TakeAwayTheVelocityThatTheyForbid) {
    constexpr float quarter = std::numbers::pi_v<float> / 2;
    const V3 x{1, 0, 0}, y{0, 1, 0};
    // Far from its limits at the start: 3 rad/s turn the box by 0.05 rad in a step.
    const ConeTwist loose({}, {}, x, x, quarter, -quarter, quarter);
    const ConeTwist stiff({}, {}, x, x, 0, 0, 0);
    // In the last case only a turn about z changes the angle between x and y, so of {1, 2, 3} just
    // the 3 goes.
    const JointCase cases[] = {
        {"a point lets turn", {Point{}}, {1, 2, 3}, {1, 2, 3}, {}, {1, 2, 3}},
        {"a wide cone lets turn", {loose}, {}, {1, 2, 3}, {}, {1, 2, 3}},
        {"twist limits hold the twist", {stiff}, {}, {1, 0, 0}, {}, {}},
        {"right angles stay", {PerpendicularAxes{{}, {}, x, y}}, {}, {1, 2, 3}, {}, {1, 2, 0}},
    };
    for (const JointCase& test : cases) {
        std::vector<Body> bodies{box(2), box(2, test.linear)};
        bodies[1].angular_velocity = test.angular;
        std::vector<SolverRow> rows;
        test.joint.build_rows(0, bodies[0], 1, bodies[1], 1.0f / 60, 0.9f, rows);
        solver::Scratch scratch;
        solver::solve(bodies, rows, 50, 1, scratch);
        // Both boxes are free to move and share the change, so the difference of their velocities
        // is what counts.
        EXPECT_LT(length(bodies[1].linear_velocity - bodies[0].linear_velocity - test.linear_left), 1e-4f) << test.name;
        EXPECT_LT(length(bodies[1].angular_velocity - bodies[0].angular_velocity - test.angular_left), 1e-4f)
            << test.name;
    }
}

TEST(Joints, DrawSeparatedPivotsTogether) {
    std::vector<Body> bodies{box(0), box(2)};
    bodies[1].transform.p = {0, 0.1f, 0};
    std::vector<SolverRow> rows;
    Constraint{Point{}}.build_rows(0, bodies[0], 1, bodies[1], 1.0f / 60, 0.9f, rows);
    solver::Scratch scratch;
    solver::solve(bodies, rows, 8, 1, scratch);
    // One step closes 0.9 of the 0.1 m gap, at 5.4 m/s; the fixed body takes no part in it.
    EXPECT_NEAR(bodies[1].linear_velocity.y, -0.9f * 0.1f * 60, 1e-3f);
}

}  // namespace
}  // namespace qv_physics
