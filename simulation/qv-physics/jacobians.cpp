#include "qv-physics/jacobians.hpp"

#include <algorithm>
#include <limits>

namespace qv_physics::jacobians {

using row_solver::Friction;
using row_solver::Link;
using row_solver::Mover;
using row_solver::Row;

namespace {

constexpr float tiny = std::numeric_limits<float>::epsilon();

// An impulse at `point` that pushes A along `direction` and B against it.
Row push_at(const V3& point, const V3& direction, const Mover& a, const Mover& b) {
    Row row;
    row.direction = direction;
    row.arm_a = a.to_own_frame * cross(point - a.centre, direction);
    row.arm_b = b.to_own_frame * -cross(point - b.centre, direction);
    return row;
}

// The speed that a unit impulse along one row gives along the other.
float mobility(const Row& pushed, const Row& seen, const Mover& a, const Mover& b, const MassScales& scales) {
    const float straight = dot(pushed.direction, seen.direction);
    const float turn_a = dot(multiply(a.inv_inertia, pushed.arm_a), seen.arm_a);
    const float turn_b = dot(multiply(b.inv_inertia, pushed.arm_b), seen.arm_b);
    return scales.a * (a.inv_mass * straight + turn_a) + scales.b * (b.inv_mass * straight + turn_b);
}

float mobility(const Row& row, const Mover& a, const Mover& b, const MassScales& scales) {
    return mobility(row, row, a, b, scales) + tiny;
}

// How a new point is held: where it was found, or, when it bounces, so far out that the bodies part as they should.
// Whether it was too fast for that.
bool begin(PointMemory& memory, const Point& point, float parting_speed, float inv_mass, const Settings& settings) {
    const float separation = point.world.separation;
    memory.expected = separation;
    memory.held = std::min(separation, 0.0f);
    if (parting_speed < -settings.drop_speed && point.restitution > 0.3f) {
        memory.load = 0;
        return true;
    }
    if (point.restitution > 0 && parting_speed < -settings.bounce_speed) {
        memory.held = separation - 1.3f * point.restitution * parting_speed * settings.dt;
    }
    // A first guess, for the friction only.
    memory.load = std::max(0.0f, -0.2f * (1 + point.restitution) * parting_speed / (inv_mass + 1e-10f));
    return false;
}

// The speed at which the point moves to where it is to be held. What it is deeper than the last step expected, because
// the ground has a step or something was put there, is accepted once it is too much to be pushed out in one go.
float target_speed(PointMemory& memory, float separation, const Settings& settings) {
    const float recovery = std::min(-0.05f * memory.held, settings.most_recovery);
    const float surprise = memory.expected - separation;
    const bool accept = surprise > 2 * recovery + settings.most_recovery;
    const float goal = memory.held + recovery - (accept ? surprise : 0);
    memory.held = std::min(goal, -tiny);
    memory.expected = separation;
    return (goal - separation) * settings.tau / (settings.damping * settings.dt);
}

// The inverse of how the two rows move each other. Points that lie close together leave next to nothing to invert.
row_solver::Touch::Pair solved_together(const Row& first, const Row& second, const Mover& a, const Mover& b,
                                        const MassScales& scales, const Settings& settings) {
    const float along_first = mobility(first, a, b, scales), along_second = mobility(second, a, b, scales);
    const float coupling = 0.99f * mobility(first, second, a, b, scales);
    const float scale = settings.tau / (along_first * along_second - coupling * coupling);
    return {along_second * scale, along_first * scale, -coupling * scale};
}

// Friction acts at the middle of the points and holds with a share of the load that they carried in the last step.
void build_friction(std::span<const Point> points, std::span<const PointMemory> memory, const Mover& a, const Mover& b,
                    const MassScales& scales, const Settings& settings, V3& plane, Friction& friction) {
    const float share = 1.0f / static_cast<float>(points.size());
    float load = 0, coefficients = 0;
    V3 centre, normal;
    for (std::size_t index = 0; index < points.size(); ++index) {
        load += memory[index].load;
        coefficients += points[index].friction;
        centre += points[index].world.position * share;
        normal += points[index].world.normal * share;
    }
    // Points that face each other, as in a notch, have no common plane to slide in: the last one holds on.
    if (length_squared(normal) > 0.1f) plane = direction_or(normal, {});
    if (load * coefficients <= 0 || plane == V3{}) return;
    friction.limit = load * coefficients * share / static_cast<float>(settings.rounds * settings.passes);

    const V3 tangent = tangent_of(plane);
    Row& first = friction.slide[0] = push_at(centre, tangent, a, b);
    Row& second = friction.slide[1] = push_at(centre, cross(plane, tangent), a, b);
    const float along_first = mobility(first, a, b, scales);
    const float along_second = mobility(second, a, b, scales);
    const float coupling = 0.99f * mobility(first, second, a, b, scales);
    const float scale = settings.tau / (along_first * along_second - coupling * coupling);
    first.gain = along_second * scale;
    second.gain = along_first * scale;
    friction.cross_gain = -coupling * scale;

    float spread = 0;  // mean distance from the middle
    for (const Point& point : points) spread += length(point.world.position - centre) * share;
    if (spread < 1e-6f) return;
    friction.twist.arm_a = a.to_own_frame * plane * spread;
    friction.twist.arm_b = b.to_own_frame * -plane * spread;
    friction.twist.gain = settings.tau / mobility(friction.twist, a, b, scales);
}

}  // namespace

bool build_touch(std::span<const Mover> movers, const Link& link, std::span<const Point> points,
                 std::span<PointMemory> memory, const Settings& settings, row_solver::Touch& touch) {
    const Mover& a = movers[link.a];
    const Mover& b = movers[link.b];
    touch.link = link;
    touch.count = static_cast<std::uint32_t>(points.size());
    bool dropped = false;
    for (std::size_t index = 0; index < points.size(); ++index) {
        const Point& point = points[index];
        Row& row = touch.normals[index] = push_at(point.world.position, -point.world.normal, a, b);
        if (point.is_new) {
            const float parting_speed = speed_along(row, a.now, b.now);
            dropped |= begin(memory[index], point, parting_speed, a.inv_mass + b.inv_mass, settings);
        }
        row.target = target_speed(memory[index], point.world.separation, settings);
        row.gain = settings.tau / mobility(row, a, b, link.scales);
        touch.strength[index] = point.strength;
        if (point.rubs_alone) {
            V3 plane;
            build_friction(points.subspan(index, 1), memory.subspan(index, 1), a, b, link.scales, settings, plane,
                           touch.own_friction[index]);
        }
    }
    for (std::size_t index = 1; settings.in_pairs && index < points.size(); index += 2) {
        const float weaker = std::min(touch.strength[index - 1], touch.strength[index]);
        if (weaker < row_solver::Touch::rigid) continue;  // only points by themselves give way
        touch.pairs[index / 2] =
            solved_together(touch.normals[index - 1], touch.normals[index], a, b, link.scales, settings);
    }
    build_friction(points, memory, a, b, link.scales, settings, touch.plane, touch.friction);
    return dropped;
}

row_solver::Joint build_joint(std::span<const Mover> movers, const Link& link, const SolverRow& row,
                              const Settings& settings) {
    const Mover& a = movers[link.a];
    const Mover& b = movers[link.b];
    row_solver::Joint joint{.link = link, .row = {}, .lo = row.lo, .hi = row.hi};
    joint.row.direction = row.lin_a;  // joints push both sides alike: lin_b is its opposite
    joint.row.arm_a = a.to_own_frame * row.ang_a;
    joint.row.arm_b = b.to_own_frame * row.ang_b;
    joint.row.target = row.rhs;
    joint.row.gain = settings.tau / mobility(joint.row, a, b, link.scales);
    return joint;
}

}  // namespace qv_physics::jacobians
