#pragma once

#include "qv-camera/in_car_params.hpp"
#include "qv-camera/in_car_state.hpp"
#include "qv-camera/state_words.hpp"

namespace qv_camera {

// Is fixed to the car's body.
class BumperCamera {
public:
    explicit BumperCamera(BumperParams params) : params_(std::move(params)) {}

    void reset(const ChaseTarget& car, Camera& camera);
    void update(float dt, const ChaseTarget& car, Camera& camera);

    // Until the next reset.
    void set_look_back(bool back) { state_.looking_back = back; }
    void set_split_screen(bool split) { state_.split_screen = split; }
    void set_stick(float x, float y) { state_.stick = {x, y}; }  // beyond 0.65 it turns the view by quarters

    std::vector<state_words::Word> state_words() const;

private:
    void look_around(Basis& basis) const;

    BumperParams params_;
    InCarState state_;
};

}  // namespace qv_camera
