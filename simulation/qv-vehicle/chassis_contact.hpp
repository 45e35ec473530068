#pragma once

#include <cstdint>
#include <vector>

#include "qv-physics/contact.hpp"
#include "qv-vehicle/interface.hpp"

// The contacts of a car's hull, as the vehicle model sees them.
namespace qv_vehicle {

namespace layer = qv_physics::layer;

// How the surfaces moved where they met, m/s, before the world made them push each other.
struct ContactVelocities {
    V3 car, other;
};

struct ContactEvent {
    std::uint32_t layer = 0;  // of what was touched
    bool gives_way = false;   // it can be pushed: a prop, another car
    V3 position;              // world space
    V3 normal;                // unit, from what was touched towards the car
    ContactVelocities velocities;
    float friction = 0;  // of what was touched
    int part = 3;        // of the hull that was touched; 3 where its parts have no numbers

    // How fast the two ran into each other, along the normal. Negative when they parted.
    float closing_speed() const { return dot(velocities.other - velocities.car, normal); }
    bool is_vehicle() const;  // whether another one was touched
};

// What the hull touches in this tick.
struct ChassisContacts {
    std::vector<ContactEvent> events;  // in the order in which they came

    ChassisContacts() { events.reserve(64); }  // a hull between two walls has some thirty: no tick allocates

    // Takes in a contact of the car's body. One that the world only sees coming counts for nothing yet.
    void add(const qv_physics::ContactEvent& contact, qv_physics::BodyId car, const ContactVelocities& velocities,
             float friction = 0);
    void clear();

    bool touching() const { return touching_; }  // another car, or the level

private:
    bool touching_ = false;
};

}  // namespace qv_vehicle
