/*
 * Carries the car on four springs, each lying along a ray that is cast down from the body. prepare
 * lays the rays, the caller casts them, and update turns the hits into spring lengths, contact
 * data and forces on the body. update first reads all four wheels and only then pushes, and on
 * request it also works out how far a sunken car must rise. The results stay in the wheels for
 * others to read until the next update.
 */
#include "qv-vehicle/suspension.hpp"

#include <algorithm>
#include <cmath>

#include "qv-physics/filter.hpp"
#include "qv-vehicle/chassis_contact.hpp"
#include "qv-vehicle/units.hpp"

namespace qv_vehicle {

using Axle = settings::Suspension::Axle;

// Measured with the spring at rest, so a hit at the very end of the ray means no compression. With
// a spring of 0.3 m and a radius of 0.35 m the ray is 0.65 m long; a hit at fraction 0.8 lies at
// 0.52 m and leaves the spring 0.17 m.
static float ray_length(const Axle& axle) {
    return axle.suspension_spring_length + axle.wheel_radius;
}

void SuspensionState::set_hubs(const settings::Suspension& settings, const std::array<V3, 4>& wheel_centres) {
    hubs = wheel_centres;
    wheelbase = hubs[0].z - hubs[2].z;
    // The mean of the front and rear widths: the default hubs give (1.72 + 1.84) / 2 = 1.78 m.
    track = (hubs[0].x - hubs[1].x + hubs[2].x - hubs[3].x) * 0.5f;
    for (int i = 0; i < 4; ++i) {
        const float spring = settings.axle(i).suspension_spring_length;
        // The centres are given with the springs at rest, so the upper end of each spring lies one
        // rest length higher.
        hubs[i].y += spring;
        wheels[i].length = spring;  // until a tick has felt for the road: a car that was put back is drawn before that
    }
}

void SuspensionState::prepare(const settings::Suspension& settings, const RigidBodyView& body) {
    const Axes axes = body.rotation_columns();
    const V3 origin = body.origin();
    for (int i = 0; i < 4; ++i) {
        const Axle& axle = settings.axle(i);
        SuspendedWheel& wheel = wheels[i];
        // A positive adjustment lowers the mount within the body, so the body stands higher on a
        // spring of the same length.
        wheel.mount = hubs[i] - V3{0, axle.ride_height_adjustment, 0};
        wheel.ray_start = origin + axes.to_world(wheel.mount);
        wheel.ray_direction = -axes.y;
        wheel.ray_end = wheel.ray_start + wheel.ray_direction * ray_length(axle);
    }
}

Aabb SuspensionState::rays_box() const {
    // Starts from a point of the first ray, not from zero, which would stretch the box to the
    // world's origin. The rays must have been laid by prepare.
    Aabb box{wheels[0].ray_start, wheels[0].ray_start};
    for (const SuspendedWheel& wheel : wheels) {
        box.min = min(box.min, min(wheel.ray_start, wheel.ray_end));
        box.max = max(box.max, max(wheel.ray_start, wheel.ray_end));
    }
    return box;
}

// Reads what the ray met. Whether the wheel stands on it is another matter: some ground is too steep.
static bool find_ground(SuspendedWheel& wheel, const Axle& axle, float least_cos_angle, const WheelHit& hit,
                        const RigidBodyView& body) {
    // Only levels have materials. Whatever else is driven over counts as road.
    constexpr std::uint32_t road = 1;
    const std::uint32_t met = qv_physics::layer_of(hit.filter_info);
    // Footing, material and surface are set before the steepness test, so a wheel that is refused
    // as too steep still tells what its ray met.
    wheel.footing = met == layer::environment ? Footing::Environment
                    : met == layer::keyframed ? Footing::Keyframed
                                              : Footing::Other;
    wheel.material = wheel.footing != Footing::Other ? hit.material : road;
    wheel.surface = suspension::surface_of(wheel.material);

    constexpr float least_normal_y = 0.35f;
    const float cos_angle = dot(wheel.ray_direction, hit.normal);  // -1 on level ground
    // Two separate limits: the first is about the slope in the world, roughly 70 degrees, the
    // second about the ray, which leans with the car.
    if (hit.normal.y < least_normal_y || std::abs(cos_angle) < least_cos_angle) return false;

    const float distance = hit.fraction * ray_length(axle);
    wheel.length =
        std::max(axle.min_suspension_length, std::min(distance - axle.wheel_radius, axle.max_suspension_length));
    // An exact comparison works here, because the clamp above hands back the minimum itself.
    wheel.bottomed_out = wheel.length == axle.min_suspension_length;
    // Uses the unclamped distance, so the contact stays on the ground even when the spring has
    // reached a limit.
    wheel.contact_point = wheel.ray_start + wheel.ray_direction * distance;
    wheel.contact_normal = hit.normal;
    wheel.shape_key = hit.shape_key;

    const float clipping = axle.raycast_normal_clipping_angle;
    // The factor -1 / cos_angle grows without bound as the ray comes to graze the ground, so from
    // the clipping angle on it is held and the damper gets no speed. Before that, a cosine of -0.8
    // gives 1.25.
    if (cos_angle >= -clipping) {
        wheel.extension_speed = 0;
        wheel.angle_factor = ratio(1, clipping);
    } else {
        // The ground may move and turn itself, so only the car's speed relative to it at this
        // point stretches the spring.
        const V3 ground_velocity =
            hit.linear_velocity + cross(hit.angular_velocity, wheel.contact_point - hit.center_of_mass);
        wheel.angle_factor = -1 / cos_angle;
        wheel.extension_speed =
            dot(hit.normal, body.velocity_at(wheel.contact_point) - ground_velocity) * wheel.angle_factor;
    }
    return true;
}

static void hang(SuspendedWheel& wheel, const Axle& axle) {
    wheel.length = axle.max_suspension_length;
    wheel.contact_point = wheel.ray_end;
    wheel.contact_normal = -wheel.ray_direction;
    wheel.extension_speed = 0;
    wheel.angle_factor = 1;
}

// N, along the contact normal. A damper may weaken its spring, but nothing pulls the car down.
static float spring_force(const SuspendedWheel& wheel, const Axle& axle, float mass, bool limit_speed) {
    const float rest_length = axle.suspension_spring_length;
    const float compression = rest_length - wheel.length;
    // The curve is read at the compressed share of the rest length: a spring of 0.3 m pressed to
    // 0.24 m reads it at 0.2.
    const float extension_ratio = 1 - ratio(wheel.length, rest_length);
    const float spring = axle.suspension_force_vs_extension.eval(extension_ratio) * wheel.angle_factor * compression;

    const float fastest = axle.max_suspension_velocity;
    const float speed =
        limit_speed ? std::max(-fastest, std::min(wheel.extension_speed, fastest)) : wheel.extension_speed;
    // The curve sees the size of the speed and the factor keeps its sign, so with positive curve
    // values the damper adds force while the spring shortens and takes some away while it
    // lengthens.
    const float damper = speed * axle.suspension_relax_vs_susp_velocity.eval(std::abs(speed));

    return std::max(0.0f, (spring - damper) * mass);
}

// m by which the drawn wheel would stand in the ground.
static float penetration(const SuspendedWheel& wheel, const Axle& axle, const M3& body_roll) {
    const float lean = wheel.mount.x * body_roll.rows[1].x + wheel.mount.z * body_roll.rows[1].z;  // m up, at the wheel
    return axle.suspension_spring_length - wheel.length - lean - axle.max_graphical_suspension_lengths;
}

std::optional<V3> SuspensionState::update(const settings::Suspension& settings, CarBody& body, const WheelHits& hits,
                                          const SuspensionStep& step) {
    // The hit fractions are applied to these new rays, so the body must still have the pose in
    // which the rays were cast.
    prepare(settings, body);

    grounded = 0;
    for (int i = 0; i < 4; ++i) {
        SuspendedWheel& wheel = wheels[i];
        const Axle& axle = settings.axle(i);
        wheel.material = 1;
        wheel.surface = 0;
        wheel.footing = Footing::Other;
        wheel.shape_key = 0;
        wheel.bottomed_out = false;
        wheel.grounded = wheel.ray_enabled && hits[i] && hits[i]->fraction < 1 &&
                         find_ground(wheel, axle, settings.wheel_ray_cast_disallow_cos_angle, *hits[i], body);
        if (wheel.grounded)
            ++grounded;
        else
            hang(wheel, axle);
    }

    const float mass = body.mass();
    // A loop of its own, so that every extension speed is read before the first force reaches the
    // body. Otherwise the result would depend on the order of the wheels.
    for (int i = 0; i < 4; ++i) {
        SuspendedWheel& wheel = wheels[i];
        const float force = wheel.grounded ? spring_force(wheel, settings.axle(i), mass, step.limit_speed) : 0;
        if (force > 0) body.apply_force_at_point(step.dt, wheel.contact_normal * force, wheel.ray_start);
        wheel.mount_velocity = body.velocity_at(wheel.ray_start);
    }

    if (!step.push_out) return {};
    constexpr float highest_lift = 0.2f;  // m in a tick
    float lift = 0;
    for (int i = 0; i < 4; ++i) {
        if (!wheels[i].grounded) continue;
        // Half of what the spring gives: a body that leans far in a bend must not take its wheels off the road.
        const float room = (settings.axle(i).suspension_spring_length - wheels[i].length) * 0.5f;
        // Penetration may be negative, but lift starts at 0 and so never pulls the car down. Rest
        // 0.3 m and length 0.1 m leave 0.1 m of room; a penetration of 0.05 m is then lifted in
        // full.
        lift = std::max(lift, std::min(penetration(wheels[i], settings.axle(i), step.body_roll), room));
    }
    if (lift == 0) return {};
    // A car that is deeper in than the cap allows needs several ticks to come out.
    return body.origin() + body.rotation_columns().y * std::min(lift, highest_lift);
}

// The argument is unsigned, so one bound covers all numbers outside the table. Material 1 gives
// surface 0, the same pair that update resets a wheel to.
int suspension::surface_of(std::uint32_t material) {
    static constexpr std::int8_t surfaces[] = {-1, 0,  0,  0,  3,  9,  0,  6,  0,  8,  4, 5,  4,
                                               11, 11, 11, 11, 11, 11, 11, 11, 11, 11, 5, 11, 0};
    return material < std::size(surfaces) ? surfaces[material] : -1;
}

}  // namespace qv_vehicle
