#pragma once

#include <cstdint>
#include <vector>

#include "qv-physics/contact.hpp"
#include "qv-vehicle/interface.hpp"

// The contacts of a car's hull, as the vehicle model sees them.
namespace qv_vehicle {

namespace layer = qv_physics::layer;

// What a body is to the cars that meet it. Its maker says so in the body's user word; those of levels say nothing.
struct Piece {
    enum class Type : std::uint8_t {
        Plain = 0,
        Loose = 1,
        Hazard = 15,  // hits a car however slowly it comes
        OtherHazard = 16,
        Wreckage = 17,
        Barrier = 18,
    };

    Type type = Type::Plain;
    bool live = false;  // otherwise its type counts for nothing

    // Of something in numbered parts, and which of them it is, from 1; 0 for none. An animated one hits the part of a
    // hull that has its number.
    bool has_parts = false;
    std::uint8_t part = 0;

    static Piece from_word(std::uint32_t user_word);
    std::uint32_t word() const;

    bool is_live(Type wanted) const { return live && type == wanted; }
};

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
    int part = 3;        // of the hull that was touched; 3 when nothing tells
    Piece car, other;    // what the two say of themselves

    // How fast the two ran into each other, along the normal. Negative when they parted.
    float closing_speed() const { return dot(velocities.other - velocities.car, normal); }
    bool is_vehicle() const;  // whether another one was touched
    bool is_hazard() const;   // a live one was touched, as with the next
    bool is_barrier() const;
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
