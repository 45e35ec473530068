#pragma once

#include <cstddef>
#include <optional>
#include <span>

#include "qv-vehicle/chassis_contact.hpp"
#include "qv-vehicle/interface.hpp"

namespace qv_vehicle {

// What a car's hull has touched, how lately and how hard: for the rules, the sounds and the picture.
struct HullHits {
    struct Touch {
        int contacts = 0;     // in this tick
        float since = 99999;  // s, since the last one
    };
    Touch vehicles, world, barriers;
    Touch as_wreckage;                // of a car that is itself a piece of a wreck, by other pieces
    bool hit_while_crashing = false;  // another vehicle hit the wreck in this tick
    std::size_t ended = 0;            // contacts since the last tick; from the contact listener, as is the next one
    std::size_t loose_pieces = 0;     // knocked out of the way since the last tick

    // Impacts are contacts with speed in them, or with a hazard. Each weighs from 0 to 1: how straight it came from
    // ahead.
    int impacts = 0;  // in this tick, as are the next two
    float heaviest = 0, weight = 0;

    struct Impact {
        V3 point;         // m from the centre of mass, along the car's axes
        V3 speed_change;  // m/s that the impact takes, likewise
    };
    std::optional<Impact> last;

    V3 barrier_point, barrier_normal;  // world space, of the last contact with a barrier
    float first_side = 0;  // 1 or -1: the side towards +x or -x on which it began; 0 once the car has driven freely

    void update(std::span<const ContactEvent> events, bool crashing, bool airborne, const RigidBodyView& body,
                float dt);

private:
    void add_impact(const ContactEvent& event, bool airborne, const RigidBodyView& body);
};

}  // namespace qv_vehicle
