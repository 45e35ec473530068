/*
 * Sums up a tick's hull contacts. Timers first age by the tick, then each event restarts the one
 * of its kind, and those fast enough or from a hazard also count as impacts. The side of the first
 * impact is held across ticks until the car has been free for a while.
 */
#include "qv-vehicle/hull_hits.hpp"

#include <algorithm>
#include <cmath>

#include "qv-vehicle/contact_frame.hpp"

namespace qv_vehicle {

namespace {

// Where the car was hit from. The hull is a box, and the edges of a box give normals that its car would not feel.
V3 felt_normal(const ContactEvent& event, bool airborne, const Axes& car) {
    constexpr float least_frontal = 0.5f, least_steep = 0.7f;
    const float up = dot(event.normal, car.y);
    if (event.layer == layer::environment) {
        // Only a shallow upward normal from ahead or behind counts, such as 0.3 up and 0.8 along
        // the car, and only in the air.
        const bool clips_an_edge =
            airborne && up > 0 && up < least_frontal && std::abs(dot(event.normal, car.z)) > least_frontal;
        return clips_an_edge ? contact_frame::reject_unit(car.y, event.normal) : event.normal;
    }
    if (event.is_hazard())
        return up < least_steep ? direction_or(event.normal + car.y * (1.0f / 128), {}) : event.normal;
    const bool animated = event.layer == layer::keyframed || event.layer == layer::custom;
    return animated ? contact_frame::flatten(event.normal, car.y, least_steep) : event.normal;
}

}  // namespace

void HullHits::update(std::span<const ContactEvent> events, bool crashing, bool airborne, const RigidBodyView& body,
                      float dt) {
    // Every timer ages here, and a contact below sets it back to 0, so a touch in this tick reads
    // as 0 and not as dt.
    for (Touch* touch : {&vehicles, &world, &barriers, &as_wreckage}) *touch = {0, touch->since + dt};
    hit_while_crashing = false;
    impacts = 0;
    heaviest = weight = 0;

    for (const ContactEvent& event : events) {
        const bool is_world = event.layer == layer::environment || event.layer == layer::keyframed;
        const bool is_wreckage = event.layer == layer::wreck && event.car.is_live(Piece::Type::Wreckage);
        Touch* touch = event.is_vehicle()                                    ? &vehicles
                       : is_world                                            ? &world
                       : event.layer == layer::barrier && event.is_barrier() ? &barriers
                       : is_wreckage                                         ? &as_wreckage
                                                                             : nullptr;
        if (touch) *touch = {touch->contacts + 1, 0};
        hit_while_crashing |= crashing && event.is_vehicle();
        if (event.is_barrier()) barrier_point = event.position, barrier_normal = event.normal;

        constexpr float least_impact = 1;  // m/s; what the car lies or leans on is slower
        if (event.closing_speed() > least_impact || event.is_hazard()) add_impact(event, airborne, body);
    }
    constexpr float free_time = 1;  // s
    // Contacts with other wreckage do not count here: the side is forgotten even while they go on.
    if (std::min({vehicles.since, world.since, barriers.since}) > free_time) first_side = 0;
}

void HullHits::add_impact(const ContactEvent& event, bool airborne, const RigidBodyView& body) {
    const Axes car = body.rotation_columns();
    const V3 normal = felt_normal(event, airborne, car);
    // A normal straight against the car's nose gives 1, one at 60 degrees to that gives 0.5, and
    // hits from behind give 0.
    const float straight = std::clamp(-dot(normal, car.z), 0.0f, 1.0f);
    ++impacts;
    heaviest = std::max(heaviest, straight);
    weight += straight;
    // A hazard counts even when the two move apart; its closing speed is then taken as 0, not as a
    // pull.
    last = {contact_frame::locate(event.position, body), car.to_local(normal * std::max(event.closing_speed(), 0.0f))};
    // The normal points towards the car, so one towards -x means a hit on the +x side, which is 1.
    if (first_side == 0) first_side = dot(normal, car.x) < 0 ? 1.0f : -1.0f;
}

}  // namespace qv_vehicle
