#include "qv-physics/contact_rows.hpp"

#include <algorithm>

namespace qv_physics::contact_rows {

namespace {

// How fast the bodies part at a point; negative while they approach.
float parting_speed(const Body& a, const Body& b, const V3& arm_a, const V3& arm_b, const V3& normal) {
    const V3 velocity_a = a.linear_velocity + cross(a.angular_velocity, arm_a);
    const V3 velocity_b = b.linear_velocity + cross(b.angular_velocity, arm_b);
    return dot(normal, velocity_b - velocity_a);
}

// The part of that speed which gravity has added in this very step. It belongs to no blow: counted in, a ball would
// come back faster than it arrived, and never stop.
float fallen_speed(const Body& a, const Body& b, const V3& normal, const Settings& settings) {
    const auto fall = [&](const Body& body) {
        return body.motion == MotionType::Dynamic ? body.fall_acceleration(settings.gravity) : V3{};
    };
    return dot(normal, fall(b) - fall(a)) * settings.dt;
}

// Pushes penetrating bodies apart, and lets separate ones come as close as they are within the step.
float target_speed(float separation, const Settings& settings) {
    if (separation > 0) return -separation / settings.dt;
    const float push = settings.erp * -separation / settings.dt;
    return push < settings.max_push_speed ? push : settings.max_push_speed;
}

void push_along(SolverRow& row, const V3& direction, const V3& arm_a, const V3& arm_b) {
    row.lin_a = -direction;
    row.ang_a = -cross(arm_a, direction);
    row.lin_b = direction;
    row.ang_b = cross(arm_b, direction);
}

}  // namespace

void fill(const Manifold& manifold, BodyId id_a, const Body& a, BodyId id_b, const Body& b, const Settings& settings,
          std::span<SolverRow, 3> friction, std::span<SolverRow> normals, std::uint32_t first_normal) {
    std::array<V3, Manifold::max_points> positions;
    V3 position_sum, normal_sum;
    float mu = 0;
    std::size_t count = 0;
    for (const ContactPoint& point : manifold.points()) {
        if (point.disabled) continue;
        const auto [position, normal, separation] = Manifold::eval(point, a.transform, b.transform);
        const V3 arm_a = position - a.transform.p;
        const V3 arm_b = position - b.transform.p;

        SolverRow& row = normals[count];
        push_along(row, normal, arm_a, arm_b);
        row.lo = 0;
        row.impulse = point.impulse;
        row.rhs = target_speed(separation, settings);
        row.softness = settings.softness;
        const float speed = parting_speed(a, b, arm_a, arm_b, normal);
        const bool arrives = -speed * settings.dt >= separation;
        if (point.restitution > 0 && arrives) {
            const float blow = fallen_speed(a, b, normal, settings) - speed;
            if (blow > settings.bounce_speed) {
                row.rhs = std::max(point.restitution * blow, row.rhs);
                row.softness = 0;
            }
        }

        positions[count++] = position;
        position_sum += position;
        normal_sum += normal;
        mu = std::max(mu, point.friction);
    }

    const V3 centre = position_sum * (1.0f / static_cast<float>(count));
    float spread = 0;  // mean distance of the points from their centre: the lever of the friction against twisting
    for (const V3& position : std::span(positions).first(count)) spread += length(position - centre);
    spread /= static_cast<float>(count);

    const V3 normal = direction_or(normal_sum, {1, 0, 0});
    const V3 tangent = tangent_of(normal);
    push_along(friction[0], tangent, centre - a.transform.p, centre - b.transform.p);
    push_along(friction[1], cross(normal, tangent), centre - a.transform.p, centre - b.transform.p);
    friction[2].ang_a = -normal;
    friction[2].ang_b = normal;
    friction[0].impulse = manifold.friction_impulse.x;
    friction[1].impulse = manifold.friction_impulse.y;
    friction[2].impulse = manifold.friction_impulse.z;
    for (SolverRow& row : friction) {
        row.is_friction = true;
        row.bounded_by = {first_normal, static_cast<std::uint32_t>(count)};
        row.mu = mu;
    }
    friction[2].mu = mu * spread;

    const auto join = [&](SolverRow& row) {
        row.body_a = id_a;
        row.body_b = id_b;
        row.scale_a = manifold.mass_scales.a;
        row.scale_b = manifold.mass_scales.b;
    };
    std::ranges::for_each(friction, join);
    std::ranges::for_each(normals, join);
}

}  // namespace qv_physics::contact_rows
