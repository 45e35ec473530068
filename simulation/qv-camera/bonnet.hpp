#pragma once

#include "qv-camera/in_car_params.hpp"
#include "qv-camera/in_car_state.hpp"
#include "qv-camera/state_words.hpp"

namespace qv_camera {

// Sits ahead of the car's middle, along its course, and looks at a point ahead of it.
class BonnetCamera {
public:
    explicit BonnetCamera(BonnetParams params) : params_(std::move(params)) {}

    void reset(const ChaseTarget& car, Camera& camera);  // places the camera at once
    void update(float dt, const ChaseTarget& car, Camera& camera);
    void set_look_back(bool back) { state_.looking_back = back; }  // until the next reset

    std::vector<state_words::Word> state_words() const;

private:
    void place(const ChaseTarget& car, Camera& camera);
    void follow_roll(float dt, const ChaseTarget& car);

    BonnetParams params_;
    InCarState state_;
};

}  // namespace qv_camera
