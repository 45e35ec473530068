#pragma once

#include <optional>
#include <span>

#include "qv-physics/contact.hpp"
#include "qv-vehicle/interface.hpp"

// What a new contact of a car's hull does to the car: nothing at all, or how much friction and bounce. The physics
// world asks this in the middle of its step, so it is answered from a copy of the car's state.
namespace qv_vehicle {

struct HullState {
    Tf pose;                   // of the car's origin
    float speed = 0;           // m/s
    bool floors_only = false;  // a crash is under way in which the hull meets nothing but what it lies on
    bool pushed = false;       // something outside pushes the car: other vehicles do not count
    bool crushed = false;

    // The surface that a running crash gives the car.
    struct Crash {
        float friction = 0, restitution = 0;
        bool from_hit = false;  // caused by another vehicle: the car does not bounce
    };
    std::optional<Crash> crash;

    float car_friction = 0, car_restitution = 0;  // against other cars, from the "Chassis" tuning values
};

namespace hull_response {

enum class Verdict { Keep, Refuse, RefuseWhilePushed };

// Whether the contact counts. `normal` points towards the car; `touching` is everywhere the two touch on that side.
Verdict filter(const HullState& car, qv_physics::PairClass pair, const V3& position, const V3& normal,
               std::span<const qv_physics::WorldPoint> touching = {});

struct Surface {
    float friction = 0, restitution = 0;
};

// Nothing where the bodies' own values hold.
std::optional<Surface> surface(const HullState& car, qv_physics::PairClass pair, const V3& normal);

}  // namespace hull_response

}  // namespace qv_vehicle
