#pragma once

#include <array>
#include <optional>
#include <span>

#include "qv-physics/contact.hpp"
#include "qv-vehicle/interface.hpp"

// What a new contact of a car's hull does to the car: nothing at all, or how much friction and bounce. The physics
// world asks this in the middle of its step, so it is answered from a copy of the car's state.
namespace qv_vehicle {

// Which contacts a hull refuses. A car may have its own.
struct HullFilter {
    bool meets_nothing = false;
    bool meets_vehicles = true;
    float least_floor = 0.7071f;  // the up part of a normal that belongs to a floor

    // What shoves the car over another one faster than this (m/s, up part of the normal) is not held up by it.
    float most_shove_speed = 0.3f, most_shove_up = 0.75f;

    // A moving car glides over low edges: its hull does not catch on upright or level faces that lie below a plane.
    bool glides = true;
    float least_glide_speed_mph = 5;
    float upright = 0.03f, level = 0.97f;  // up parts of the normals that bound all other faces
    std::array<V3, 3> glide_plane{{{0, 0.36f, 2.35f}, {1.59f, 0.36f, 0.23f}, {-1.59f, 0.36f, 0.23f}}};  // car frame
};

struct HullState {
    HullFilter filter;
    Tf pose;                   // of the car's origin
    float speed = 0;           // m/s
    bool floors_only = false;  // the hull meets nothing but what the car lies on
    bool pushed = false;       // something outside pushes the car: other vehicles do not count
    bool crushed = false;
    float shove_speed = 0;  // m/s, of whatever shoves the car without wrecking it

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
