#pragma once

#include <array>
#include <cmath>
#include <optional>
#include <span>

#include "qv-physics/contact.hpp"
#include "qv-vehicle/interface.hpp"

// What a new contact of a car's hull does to the car: nothing at all, or how much friction and bounce. The physics
// world asks this in the middle of its step, so it is answered from a copy of the car's state.
namespace qv_vehicle {

// The up part of a normal from which on a slope is a floor: 45 degrees. What is steeper is a wall, and cars slide
// along.
inline constexpr float least_floor_up = 0.7071f;

inline bool is_wall(const V3& normal) {
    return std::abs(normal.y) < least_floor_up;
}

// How a hull rubs and bounces, by what it meets. A car may have its own values.
struct HullSurfaces {
    struct Surface {
        float friction = 0, restitution = 0;
    };
    struct Ground {
        Surface wall{.friction = 0.1f, .restitution = 0.2f};
        Surface floor{.friction = 0.5f, .restitution = 0.2f};
    };

    Ground level, keyframed;
    Surface loose_piece{.friction = 0.2f, .restitution = 0.2f};
    Surface vehicle;  // given by the "Chassis" tuning values
};

// Which contacts a hull refuses. A car may have its own.
struct HullFilter {
    bool meets_nothing = false;
    bool meets_vehicles = true;
    float least_floor = least_floor_up;

    // What shoves the car over another one faster than this (m/s, up part of the normal) is not held up by it.
    float most_shove_speed = 0.3f, most_shove_up = 0.75f;

    // A moving car glides over low edges: its hull does not catch on upright or level faces that lie below a plane.
    bool glides = true;
    int kind_limit = 25;  // from 14 to 23 the hull does not glide either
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
        bool from_hit = false;  // caused by another vehicle: the car neither bounces nor glides
        bool remote = false;    // reported by another machine: it does not glide
    };
    std::optional<Crash> crash;

    HullSurfaces surfaces;
};

namespace hull_response {

enum class Verdict { Keep, Refuse, RefuseWhilePushed };

// Whether the contact counts. `normal` points towards the car; `touching` is everywhere the two touch on that side.
Verdict filter(const HullState& car, qv_physics::PairClass pair, const V3& position, const V3& normal,
               std::span<const qv_physics::WorldPoint> touching = {});

// Nothing where the bodies' own values hold.
std::optional<HullSurfaces::Surface> surface(const HullState& car, qv_physics::PairClass pair, const V3& normal);

}  // namespace hull_response

}  // namespace qv_vehicle
