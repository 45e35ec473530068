#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "qv-physics/broadphase.hpp"
#include "qv-physics/jacobians.hpp"
#include "qv-physics/row_solver.hpp"

namespace qv_physics {

// The bodies that touch or are joined, as the island pipeline solves them. A step begins, adds its joints and contacts,
// and solves; what is remembered of the contact points lives on to the next one.
class Islands {
public:
    struct Settings {
        jacobians::Settings rows;
        V3 gravity;  // m/s2
        std::uint8_t solver_mode = 2;
    };

    void begin(const Settings& settings, std::size_t body_count);
    void add_joint(std::span<const Body> bodies, const SolverRow& row);
    void add_contacts(std::span<const Body> bodies, const BodyPair& pair, Manifold& manifold);  // in order of the pairs

    // Expects that the bodies have got the whole speed that gravity gives in the step. Changes their velocities, and
    // the impulses of the manifolds.
    void solve(std::span<Body> bodies);

    // What the last solve did at each contact point: its impulse, and the separation (m) to which it should lead.
    using Report = std::function<void(const BodyPair& pair, float impulse, float separation)>;
    void export_(const Report& report) const;

    // What carries the body in this step: its mean velocity if it was solved, else the one that it has.
    Velocity travel(BodyId id, const Body& body) const;

private:
    struct PairMemory {
        BodyPair pair;
        std::array<jacobians::PointMemory, Manifold::max_points> points;
        std::uint32_t count = 0;
        V3 plane = {};  // of the friction
    };

    std::uint32_t enter(BodyId id, const Body& body);

    Settings settings_;
    std::vector<row_solver::Mover> movers_;  // the first one stands for all that never moves
    std::vector<BodyId> mover_bodies_;       // of movers_
    std::vector<std::uint32_t> mover_of_;    // by body
    std::vector<row_solver::Joint> joints_;
    std::vector<row_solver::Touch> touches_;
    std::vector<Manifold*> manifolds_;           // of touches_
    std::vector<PairMemory> memory_, previous_;  // of touches_, now and in the step before
};

}  // namespace qv_physics
