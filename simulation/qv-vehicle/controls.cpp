#include "qv-vehicle/controls.hpp"

#include <cmath>

namespace qv_vehicle {

void SteerTimer::update(float steer, float dt) {
    constexpr float least_steer = 0.1f, longest_moment = 0.1f;  // s
    if (std::abs(steer) > least_steer) {
        steering += dt;
        idle_ = 0;
    } else {
        idle_ += dt;
        if (idle_ > longest_moment) steering = 0;
    }
    same_side = previous_ * steer > 0 ? same_side + dt : 0;
    previous_ = steer;
}

void SteerTimer::interrupt() {
    idle_ = previous_ = same_side = 0;
}

}  // namespace qv_vehicle
