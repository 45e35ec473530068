#pragma once

#include <array>
#include <cstdint>
#include <limits>
#include <optional>
#include <span>

#include "qv-physics/contact.hpp"
#include "qv-physics/math.hpp"
#include "qv-physics/motion.hpp"

// The solver of the island pipeline. A step is solved in rounds, and gravity acts in as many portions: each round only
// has to hold the little speed that came since the last one, so it starts from nothing and needs no stored impulses.
namespace qv_physics::row_solver {

// A body as the solver sees it.
struct Mover {
    Velocity now;   // linear in world space, angular in the body's own frame, where its inertia is a diagonal
    Velocity mean;  // over the rounds: what the body travels with
    V3 fall;        // m/s that gravity adds in a round
    float inv_mass = 0;
    V3 inv_inertia;
    V3 centre;  // world space
    M3 to_own_frame;
};

// A direction in which body A is to move, as seen from body B.
struct Row {
    V3 direction;       // world space: an impulse pushes A along it and B against it
    V3 arm_a, arm_b;    // how the impulse turns each of them, in its own frame
    float target = 0;   // m/s
    float gain = 0;     // impulse for each m/s that is missing
    float impulse = 0;  // gathered over the rounds
};

struct Link {
    std::uint32_t a = 0, b = 0;  // places in the list of movers
    MassScales scales = {};
};

struct Joint {
    Link link;
    Row row;
    float lo = 0, hi = 0;  // of the gathered impulse
    float factor = 1;      // on each correction: less gives way before it holds
};

struct Friction {
    std::array<Row, 2> slide;  // along the two tangents. Their gains and `cross_gain` make a symmetric 2x2 matrix
    float cross_gain = 0;
    Row twist;        // about the normal, as the speed at the points
    float limit = 0;  // largest impulse of a round; 0: no friction
};

// Two bodies that touch.
struct Touch {
    Link link;
    std::array<Row, Manifold::max_points> normals;
    std::uint32_t count = 0;
    Friction friction;
    V3 plane;  // unit normal of the friction; before it is built, that of the last step

    // A point may give way: that is the impulse which it gathers at most.
    static constexpr float rigid = std::numeric_limits<float>::infinity();
    std::array<float, Manifold::max_points> strength{rigid, rigid, rigid, rigid};

    // A point may rub by itself, beside the friction of all together.
    std::array<Friction, Manifold::max_points> own_friction;

    // Two points may be solved in one go: the first with the second, the third with the fourth. Their gains for that
    // and `cross` make a symmetric 2x2 matrix.
    struct Pair {
        float first = 0, second = 0, cross = 0;
    };
    std::array<std::optional<Pair>, Manifold::max_points / 2> pairs;
};

// Brings bodies that hardly move to a standstill.
struct Calming {
    float inv_linear = 0, inv_angular = 0;  // 1 / the speeds below which a body counts as slow
    float factor = 1;                       // on the velocity of a slow body, in each round
    float standstill = 0;                   // share of those speeds below which it stops

    // What a body may still move and turn between two looks at it and count as inactive, squared. The second of each is
    // the wider one.
    std::array<float, 2> ways{}, turns{};
};

// `solver_mode` is 0 to 5: the higher, the sooner bodies stand still. Without gravity the earth's counts. `tolerance`
// (m) is how exactly contacts are known.
Calming calming(std::uint8_t solver_mode, const V3& gravity, std::uint32_t rounds, float tolerance = 0.02f);

// The speed of A along the row, as seen from B.
float speed_along(const Row& row, const Velocity& a, const Velocity& b);

// In each round all rows are visited `passes` times.
void solve(std::span<Mover> movers, std::span<Joint> joints, std::span<Touch> touches, std::uint32_t rounds,
           const Calming& calming, std::uint32_t passes = 1);

}  // namespace qv_physics::row_solver
