/*
 * Turns a joint into rows for the solver, each a direction in which the two bodies move against
 * each other and the speed wanted along it. `build_rows` picks the `write` that fits the kind of
 * joint; all of them begin with the three rows that hold the points, and the cone and the axes add
 * rows that only turn. Errors of position are corrected through speed, by the share `erp` within
 * one step.
 */
#include "qv-physics/constraint.hpp"

namespace qv_physics {

namespace {

// Appends rows between the two bodies of a joint.
struct RowWriter {
    BodyId id_a, id_b;
    const Body& a;
    const Body& b;
    float dt, erp;
    std::vector<SolverRow>& rows;

    // The reference holds only until the next row is added, since the vector may move its rows:
    // fill one row before adding another.
    SolverRow& add() {
        SolverRow& row = rows.emplace_back();
        row.body_a = id_a;
        row.body_b = id_b;
        return row;
    }

    // The two points stay together along each world axis.
    void hold_points(const V3& pivot_a, const V3& pivot_b) {
        const V3 world_a = a.transform.apply(pivot_a);
        const V3 world_b = b.transform.apply(pivot_b);
        for (const V3& axis : {V3{1, 0, 0}, V3{0, 1, 0}, V3{0, 0, 1}}) {
            SolverRow& row = add();
            row.lin_a = -axis;
            row.ang_a = -cross(world_a - a.transform.p, axis);
            row.lin_b = axis;
            row.ang_b = cross(world_b - b.transform.p, axis);
            // With `erp` 0.2, `dt` 0.01 and B's point 0.05 too far along the axis, the wanted
            // speed is -1: B's point moves back relative to A's.
            row.rhs = -erp * dot(world_b - world_a, axis) / dt;
        }
    }

    // Turns about `axis`, A forwards and B backwards.
    SolverRow& turn(const V3& axis) {
        SolverRow& row = add();
        row.ang_a = axis;
        row.ang_b = -axis;
        return row;
    }

    // Turning about `axis` makes `room` grow, and it must not fall below 0 within this step.
    void limit(float room, const V3& axis) {
        SolverRow& row = turn(axis);
        // With `dt` 0.01, a room of 0.02 allows closing at up to 2 per second, which just uses it
        // up. A room of -0.02 with `erp` 0.2 asks for opening at 0.4.
        row.rhs = room < 0 ? -(erp * room) / dt : -room / dt;
        // The row may push only towards more room, never pull the bodies to the limit.
        row.lo = 0;
    }

    void write(const Point& joint) { hold_points(joint.pivot_a, joint.pivot_b); }

    void write(const ConeTwist& joint) {
        hold_points(joint.pivot_a, joint.pivot_b);
        const V3 axis_a = a.transform.q.rotate(joint.axis_a);
        const V3 axis_b = b.transform.q.rotate(joint.axis_b);
        // The room is a difference of cosines. The cross product is left at its own length
        // because, for unit axes, that is the rate at which the cosine grows.
        limit(dot(axis_a, axis_b) - joint.cos_cone, cross(axis_a, axis_b));

        const V3 ref_a = a.transform.q.rotate(joint.ref_a);
        const V3 ref_b = b.transform.q.rotate(joint.ref_b);
        const float sin_twist = dot(cross(ref_a, ref_b), axis_a);
        // The sine grows as B twists ahead of A, so turning A forwards makes room at the upper
        // limit and turning it backwards makes room at the lower one.
        limit(joint.sin_twist_max - sin_twist, axis_a);
        limit(sin_twist - joint.sin_twist_min, -axis_a);
    }

    void write(const PerpendicularAxes& joint) {
        hold_points(joint.pivot_a, joint.pivot_b);
        const V3 axis_a = a.transform.q.rotate(joint.axis_a);
        const V3 axis_b = b.transform.q.rotate(joint.axis_b);
        // The cosine between the axes is the error, 0 at right angles.
        turn(cross(axis_a, axis_b)).rhs = -erp * dot(axis_a, axis_b) / dt;
    }
};

}  // namespace

// Each reference comes from its own axis alone, so the zero of the twist depends on the axes given
// and not on how the bodies stand at the time.
ConeTwist::ConeTwist(const V3& pivot_a_, const V3& pivot_b_, const V3& axis_a_, const V3& axis_b_, float cone_angle,
                     float twist_min, float twist_max)
    : pivot_a(pivot_a_),
      pivot_b(pivot_b_),
      axis_a(axis_a_),
      axis_b(axis_b_),
      ref_a(tangent_of(axis_a_)),
      ref_b(tangent_of(axis_b_)),
      cos_cone(cosine(cone_angle)),
      sin_twist_min(sine(twist_min)),
      sin_twist_max(sine(twist_max)) {}

void Constraint::build_rows(BodyId id_a, const Body& a, BodyId id_b, const Body& b, float dt, float erp,
                            std::vector<SolverRow>& rows) const {
    RowWriter writer{id_a, id_b, a, b, dt, erp, rows};
    // A new kind of joint needs its own `write`, or this does not compile.
    std::visit([&](const auto& joint) { writer.write(joint); }, kind);
}

}  // namespace qv_physics
