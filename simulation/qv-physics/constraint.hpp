#pragma once

#include <variant>
#include <vector>

#include "qv-physics/body.hpp"
#include "qv-physics/math.hpp"
#include "qv-physics/solver.hpp"

namespace qv_physics {

// Holds two points together; each in its body's frame.
struct Point {
    V3 pivot_a, pivot_b;
};

// Holds two points together, one axis within a cone around the other, and the twist about it within limits.
struct ConeTwist {
    V3 pivot_a, pivot_b;
    V3 axis_a, axis_b;
    V3 ref_a, ref_b;  // at right angles to the axes: the twist is measured between them
    float cos_cone = 1;
    float sin_twist_min = 0, sin_twist_max = 0;

    ConeTwist(const V3& pivot_a, const V3& pivot_b, const V3& axis_a, const V3& axis_b, float cone_angle,
              float twist_min, float twist_max);
};

// Holds two points together and two axes at right angles.
struct PerpendicularAxes {
    V3 pivot_a, pivot_b;
    V3 axis_a, axis_b;
};

// A joint between two bodies.
struct Constraint {
    std::variant<Point, ConeTwist, PerpendicularAxes> kind;

    // Appends the joint's rows. `erp` is the share of an error that one step removes.
    void build_rows(BodyId id_a, const Body& a, BodyId id_b, const Body& b, float dt, float erp,
                    std::vector<SolverRow>& rows) const;
};

}  // namespace qv_physics
