#pragma once

#include <optional>

#include "qv-camera/camera.hpp"
#include "qv-camera/chase_events.hpp"

// Keeps the chase camera out of walls.
namespace qv_camera {

struct CameraHit {
    float fraction = 0;  // of the way, 0 to 1
    V3 normal;
};

// The solid things around the camera.
class CameraWorld {
public:
    virtual ~CameraWorld() = default;

    // Announces the box in which the next casts will lie.
    virtual void set_region(const V3& /*min*/, const V3& /*max*/) {}

    // Sweeps a box that is turned like the camera and finds what it meets first.
    virtual std::optional<CameraHit> cast_box(const V3& from, const V3& to, const V3& half_extents,
                                              const Basis& axes) = 0;
};

class NoWorld final : public CameraWorld {
public:
    std::optional<CameraHit> cast_box(const V3&, const V3&, const V3&, const Basis&) override { return std::nullopt; }
};

namespace chase_world {

void chassis_box(ChaseState& state, const Chassis& chassis);

// Pulls the camera in front of what stands between it and the car. `previous` is where it was before this step.
void camera_collision(ChaseState& state, const ChaseTarget& car, Camera& camera, V3 previous, CameraWorld& world);

}  // namespace chase_world
}  // namespace qv_camera
