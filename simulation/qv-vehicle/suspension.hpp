#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "qv-vehicle/interface.hpp"
#include "qv-vehicle/settings.hpp"

// Wheels are numbered 0 to 3 everywhere: front left (+x), front right, rear left, rear right.
namespace qv_vehicle {

// What the ray of a wheel met.
struct WheelHit {
    float fraction = 0;  // of the ray, from its start
    V3 normal;
    std::uint32_t filter_info = 0;  // of the body that was hit, as are the rest
    std::uint32_t shape_key = 0;    // which of its triangles or parts
    std::uint32_t material = 0;
    V3 center_of_mass, linear_velocity, angular_velocity;
};
using WheelHits = std::array<std::optional<WheelHit>, 4>;

// What kind of thing a wheel stands on. Only levels and what moves in them have materials.
enum class Footing : std::uint8_t { Other, Environment, Keyframed };

// A wheel on its spring. The spring lies on a ray from its mount down along the car's y axis; the ray ends where the
// tread is when the spring is as long as it can be.
struct SuspendedWheel {
    bool ray_enabled = true;  // off: the wheel finds no ground
    V3 mount;                 // car frame
    V3 mount_velocity;        // of the body there, in the world, after the springs have pushed
    V3 ray_start, ray_end, ray_direction;
    float length = 0;  // m, of the spring
    bool grounded = false;
    bool bottomed_out = false;
    V3 contact_point, contact_normal;  // in the air: the end of the ray, and against its direction
    float extension_speed = 0;         // m/s, positive while the spring gets longer
    float angle_factor = 1;            // how much more a spring must push on ground that slopes away from it
    Footing footing = Footing::Other;
    std::uint32_t shape_key = 0;  // of what it stands on, see WheelHit; 0 in the air
    std::uint32_t material = 0;   // as levels number them
    int surface = 0;              // as the tuning values number them; -1: none
};

struct SuspensionStep {
    float dt = 0;
    M3 body_roll;             // how the body leans on its springs; all 0 counts as level
    bool push_out = false;    // asks for a way out of the ground for a car that was put into it
    bool limit_speed = true;  // dampers count no more than the tuned greatest speed
};

struct SuspensionState {
    std::array<V3, 4> hubs{
        {{0.86f, 1.03f, 1.32f}, {-0.86f, 1.03f, 1.32f}, {0.92f, 0.94f, -1.31f}, {-0.92f, 0.94f, -1.31f}}};
    float wheelbase = 2.63f, track = 1.78f;  // m
    std::array<SuspendedWheel, 4> wheels;
    int grounded = 0;  // wheels

    // Takes the hubs of a car's own model, given with the springs at rest, in place of the ones above.
    void set_hubs(const settings::Suspension& settings, const std::array<V3, 4>& wheel_centres);

    // Lays the wheels' rays for the pose of the body. To be done before they are cast.
    void prepare(const settings::Suspension& settings, const RigidBodyView& body);
    Aabb rays_box() const;

    // Lays the rays again, reads what they met and lets springs and dampers push the body. Gives the origin to which
    // the body must move when it is pushed out of the ground.
    std::optional<V3> update(const settings::Suspension& settings, CarBody& body, const WheelHits& hits,
                             const SuspensionStep& step);
};

namespace suspension {

// The surface of a level's material: an index into the tuning values of surfaces, or -1.
int surface_of(std::uint32_t material);

inline constexpr int not_driveable = 11;

}  // namespace suspension

}  // namespace qv_vehicle
