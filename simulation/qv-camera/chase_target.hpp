#pragma once

#include <cstdint>

#include "qv-camera/math.hpp"

namespace qv_camera {

// What the car ran into.
enum class CollisionKind : std::uint32_t { Car, Environment, Furniture, NemesisTruck, None = 5 };

// The player's car in one tick, as all driving cameras see it.
struct ChaseTarget {
    V3 position;
    V3 right{1, 0, 0}, up{0, 1, 0}, forward{0, 0, 1};  // the images of the car's x, y and z axes
    V3 velocity;                                       // m/s, in the world
    V3 spin;                                           // rad/s, in the world
    V3 local_velocity;                                 // m/s along right, up and forward
    V3 ground_normal{0, 1, 0};
    float slope_sine = 0;  // of the road along the car; positive uphill
    float slip_angle = 0;  // radians between nose and travel; positive when the car slides to +x
    float slip_degrees = 0;

    float air_time = 0;         // s
    float time_to_landing = 0;  // s, as foreseen
    float drift_time = 0;       // s
    bool drifting = false;
    float revs = 0;        // 0 to 1
    float high_speed = 0;  // 0 to 1: how far the effects of high speed have built up

    CollisionKind collision_kind = CollisionKind::None;
    float collision_time = 999;  // the collision counts while this is above 1
    V3 collision_velocity;       // m/s, of what was hit
    V3 contact_side;             // towards the car that was last touched; its x tells the side
    bool event_flag = false;     // lets a blow of the ground throw the camera up

    float speed() const { return length(velocity); }  // m/s
    float mph() const { return speed() * mph_per_mps; }
    bool collided(CollisionKind kind) const { return collision_kind == kind && collision_time > 1; }
};

}  // namespace qv_camera
