#include "qv-vehicle/collision.hpp"

#include <algorithm>
#include <cmath>
#include <ranges>

#include "qv-vehicle/units.hpp"

namespace qv_vehicle {

namespace contact {

namespace {

// Speed changes in m/s that a car survives.
struct Limits {
    float forward = 0, lateral = 0;
};

Limits limits_for(const settings::Collision& section, const ContactEvent& event) {
    const float environment_speed = section.keyframed_is_environment_below * mps_per_mph;
    if (event.layer == layer::custom) {
        return {section.custom_forward_speed_change * mps_per_mph, section.custom_lateral_speed_change * mps_per_mph};
    }
    if (event.layer == layer::keyframed && length(event.velocities.other) >= environment_speed) {
        return {section.keyframed_forward_speed_change * mps_per_mph,
                section.keyframed_lateral_speed_change * mps_per_mph};
    }
    return {section.environment_forward_speed_change * mps_per_mph,
            section.environment_lateral_speed_change * mps_per_mph};
}

bool hits_too_hard(const settings::Collision& section, const ContactInput& input, const ContactEvent& event,
                   const Axes& car) {
    if (event.layer == layer::traffic) {
        // Only a slow car in front of a fast vehicle is wrecked by it.
        return length(event.velocities.car) < 50 * mps_per_mph && length(event.velocities.other) > 90 * mps_per_mph;
    }
    const Limits limits = limits_for(section, event);
    const float vulnerability =
        input.vulnerable && section.area_of_effect_vulnerability > 0 ? section.area_of_effect_vulnerability : 1.0f;
    const V3 speed_change = event.normal * std::max(event.closing_speed(), 0.0f);
    return std::abs(dot(speed_change, car.z)) > limits.forward / vulnerability ||
           std::abs(dot(speed_change, car.x)) > limits.lateral / vulnerability;
}

// The ground does not wreck a car that lands on it or drives over its edges.
bool is_ground(const ContactInput& input, const ContactEvent& event, const Axes& car) {
    const bool near_ground = input.air_state <= AirState::Leaving;
    const bool upright = car.y.y > 0.95f;
    const bool solid = event.layer == layer::environment || event.layer == layer::keyframed;
    return (near_ground && std::abs(event.normal.y) > 0.2f) || std::abs(dot(event.normal, car.y)) > 0.5f ||
           (solid && upright && event.normal.y > 0.3f && !input.from_below);
}

// The contacts of a hull are those of a box with friction: left alone, walls would hold cars fast and turn them in, and
// floors throw them up. What the world took from the speed along a wall comes back where it was taken, as far as
// nothing else is in the way; then the car pays for rubbing along it. What gives way takes its share of the blow, and
// keeps it.
void slide_on(const settings::Collision& section, std::span<const ContactEvent> events, const ContactInput& input,
              CarBody& body) {
    const V3& before = input.velocity_before;
    V3 free = before - V3{0, gravity * input.dt, 0};
    V3 at_walls;  // sum of the contacts' positions
    float walls = 0;
    bool on_something = false;
    for (const ContactEvent& event : events) {
        on_something |= !is_wall(event.normal);
        if (event.gives_way) continue;
        free -= event.normal * std::min(dot(free - event.velocities.other, event.normal), 0.0f);
        if (!is_wall(event.normal)) continue;
        at_walls += event.position;
        ++walls;
    }
    const float rise = std::min(free.y, std::max(before.y, 0.0f));  // m/s; negative when the car falls
    free.y = 0;

    const V3 along = direction_or(free, {});
    if (walls > 0) {
        const float lost = std::max(dot(free - body.linear_velocity(), along), 0.0f);
        body.apply_point_impulse(along * (lost * body.mass()), at_walls * (1 / walls));
        // No hit spins a car that drives on: about none of its axes, or a wall that is met in flight turns it over.
        constexpr V3 most{1, 1, 1};  // rad/s
        const Axes axes = body.rotation_columns();
        const V3 spin = axes.to_local(body.angular_velocity());
        const V3 limited = max(-most, min(most, spin));
        if (limited != spin) body.set_angular_velocity(axes.to_world(limited));
    }

    V3 velocity = body.linear_velocity();
    // A wall neither lifts a car nor carries it: held by the friction, it would get over the wall where the road falls.
    if (!on_something && walls > 0) velocity.y = std::min(velocity.y, rise);
    // Ground may lead the car uphill but not throw it off, and a wall throws it back with a part of its speed: the
    // world pushes out what got a little way in, and much harder.
    for (const ContactEvent& event : events) {
        if (event.gives_way) continue;
        const auto leaving = [&](const V3& v) { return dot(v - event.velocities.other, event.normal); };
        const float bounce = is_wall(event.normal) ? input.wall_restitution : 0.0f;
        const float allowed = std::max(leaving(before), -bounce * leaving(before));
        velocity -= event.normal * std::max(leaving(velocity) - allowed, 0.0f);
    }

    // The price is the wall's own friction, for the speed that the wall has taken out of the car's way into it. A light
    // touch costs next to nothing, a whole bend much. A slow car pays nothing, so that it gets away.
    float price = 0;  // m/s
    for (const ContactEvent& event : events) {
        if (!event.gives_way && is_wall(event.normal))
            price = std::max(price, event.friction * dot(velocity - before, event.normal));
    }
    const float slow = section.min_speed_to_apply_speed_loss_and_yaw_correction * mps_per_mph;
    velocity -= along * std::clamp(dot(velocity, along) - slow, 0.0f, price);
    body.set_linear_velocity(velocity);
}

}  // namespace

std::optional<CrashReason> is_crash(const settings::Collision& section, const ContactInput& input,
                                    const ContactEvent& event, const Axes& car) {
    CrashReason reason{};
    switch (event.layer) {
        case layer::traffic:
        case layer::barrier:
            reason = CrashReason::Object;
            break;
        case layer::environment:
            reason = CrashReason::Environment;
            break;
        case layer::keyframed:
        case layer::custom:
            reason = CrashReason::Body;
            break;
        default:
            return std::nullopt;
    }
    if (!input.can_crash || input.crashing || is_ground(input, event, car) ||
        !hits_too_hard(section, input, event, car)) {
        return std::nullopt;
    }
    return reason;
}

ContactResult process_events(const settings::Collision& section, const ContactInput& input,
                             std::span<const ContactEvent> events, CarBody& body) {
    ContactResult result;
    if (events.empty()) return result;

    const Axes car = body.rotation_columns();
    for (const ContactEvent& event : std::views::reverse(events)) {
        if (const auto reason = is_crash(section, input, event, car)) {
            const bool is_certain = input.one_impact || *reason == CrashReason::Object;
            result.crash = CrashSignal{*reason, event, is_certain ? event.part : -1};
            return result;
        }
        // What the car runs into head-on lies on neither side.
        constexpr float least_sideways = 0.25f;
        const float sideways = -dot(event.normal, car.x);
        if (!result.obstacle && std::abs(sideways) > least_sideways) {
            result.obstacle = Obstacle{.side = sideways > 0 ? 1.0f : -1.0f, .is_vehicle = event.is_vehicle()};
        }
    }
    if (!input.crashing) slide_on(section, events, input, body);
    return result;
}

}  // namespace contact

CollisionReport CollisionState::update(const settings::Collision& section, const CollisionInput& input, CarBody& body) {
    const float speed_before = length(body.linear_velocity());
    const V3 spin_before = body.angular_velocity();
    turn_away(section, input, body);
    slow_down(section, body);

    // A nemesis takes some speed with each hit, but only once in a while.
    if (input.nemesis && !nemesis_timer) {
        nemesis_timer = 0;
        const float damping = section.damping_on_nemesis_collision;
        if (damping > 0) body.set_linear_velocity(body.linear_velocity() * damping);
    }
    if (nemesis_timer) {
        *nemesis_timer += input.dt;
        if (*nemesis_timer > section.time_to_apply_increased_damping_on_nemesis_collision) nemesis_timer.reset();
    }

    const bool vehicle = input.obstacle && input.obstacle->is_vehicle;
    const CollisionReport report{.vehicle_on_left = vehicle && input.obstacle->side > 0,
                                 .vehicle_on_right = vehicle && input.obstacle->side < 0,
                                 .speed_lost = speed_before - length(body.linear_velocity()),
                                 .spin_taken = length(body.angular_velocity() - spin_before),
                                 .nemesis_timer = nemesis_timer};
    if (input.full_stop && length(body.linear_velocity()) < 0.5f) body.set_linear_velocity({});
    return report;
}

// For a while after a hit the car may not turn into what it has hit.
void CollisionState::turn_away(const settings::Collision& section, const CollisionInput& input, CarBody& body) {
    since_obstacle += input.dt;
    if (input.obstacle) {
        obstacle = input.obstacle;
        since_obstacle = 0;
    }
    if (!obstacle) return;

    const bool vehicle = obstacle->is_vehicle;
    const float duration = vehicle ? section.time_to_apply_yaw_correction_on_car_collisions
                                   : section.time_to_apply_yaw_correction_on_world_collisions;
    const float understeer = vehicle ? section.understeer_on_car_collisions : section.understeer_on_world_collisions;
    if (since_obstacle > duration) {
        obstacle.reset();
        return;
    }

    const V3 velocity = body.linear_velocity();
    const float speed_mph = length(velocity) * mph_per_mps;
    if (speed_mph <= section.min_speed_to_apply_speed_loss_and_yaw_correction) return;

    const Axes axes = body.rotation_columns();
    if (vehicle && input.obstacle) {
        const float loss =
            std::min(section.friction_speed_loss_per_second.eval(speed_mph) * input.dt, speed_mph) * mps_per_mph;
        body.set_linear_velocity(velocity - axes.z * std::copysign(loss, dot(velocity, axes.z)));
    }
    const V3 spin = body.angular_velocity();
    const float towards = dot(spin, axes.y) * obstacle->side;
    if (towards > 0) body.set_angular_velocity(spin - axes.y * (obstacle->side * towards * (1 + understeer)));
}

void CollisionState::slow_down(const settings::Collision& section, CarBody& body) {
    const V3 velocity = body.linear_velocity();
    const float speed = length(velocity);
    const float full = section.speed_to_max_deceleration_curve.eval(speed * mph_per_mps) * mps_per_mph;

    const auto share = [](Objects& objects, float effect_for_full) {
        objects.ratio = std::clamp(ratio(objects.effect, effect_for_full), 0.0f, 1.0f);
        objects.effect = 0;
        return objects.ratio;
    };
    const float loss = full * (share(light, section.light_object_effect_for_full_deceleration) +
                               share(medium, section.medium_object_effect_for_full_deceleration) +
                               share(heavy, section.heavy_object_effect_for_full_deceleration));
    if (loss > 0) body.set_linear_velocity(velocity - direction_or(velocity, {}) * std::min(loss, speed));
}

}  // namespace qv_vehicle
