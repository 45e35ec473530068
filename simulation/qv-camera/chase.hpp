#pragma once

#include <map>

#include "qv-camera/chase_world.hpp"
#include "qv-camera/state_words.hpp"

namespace qv_camera {

// Follows the player's car from behind, on springs. The camera that it moves is its caller's, and it reads there what
// it wrote in the tick before.
class ChaseCamera {
public:
    explicit ChaseCamera(ChaseParams params) : params_(std::move(params)) {}

    // Places the camera at once: at the start, and after every jump of the car.
    void reset(const ChaseTarget& car, Camera& camera);

    // One tick. Only the last of them keeps out of walls.
    void update(float dt, const ChaseTarget& car, Camera& camera);
    void update_with(float dt, const ChaseTarget& car, const Inputs& inputs, Camera& camera);
    void update_in_world(float dt, const ChaseTarget& car, const Inputs& inputs, CameraWorld& world, Camera& camera);

    std::vector<state_words::Word> state_words() const;
    void load_state(const std::map<std::uint32_t, std::uint32_t>& words);

private:
    struct Place {
        float distance, height;  // m, from the car
    };

    void step(float dt, const ChaseTarget& car, const Chassis& chassis, CameraWorld& world, Camera& camera);

    // The parts of a step, in their order.
    std::optional<cam_common::Course> follow_course(float dt, const ChaseTarget& car);
    float powerslide(const ChaseTarget& car) const;
    Place place(float dt, const ChaseTarget& car, float fov);
    V3 lag_behind(float dt, const ChaseTarget& car);
    V3 focus(const ChaseTarget& car, const V3& course, float free_look) const;
    void shake_eye(float dt, const ChaseTarget& car, const Basis& basis, const V3& focus, V3& eye);
    void follow_roll(float dt, const ChaseTarget& car);
    void follow_fov(float dt, const ChaseTarget& car, Camera& camera) const;
    void land(float dt, const ChaseTarget& car);
    void shake_view(float dt, const ChaseTarget& car, float lateral_bump, Camera& camera);
    void keep_distance(const ChaseTarget& car, Camera& camera) const;

    Place speed_change(const ChaseTarget& car) const;
    void follow_slope(float dt, const ChaseTarget& car, bool at_once);

    ChaseParams params_;
    ChaseState state_;
    float powerplay_shake_time_ = 0;  // s; outlives a reset
};

}  // namespace qv_camera
