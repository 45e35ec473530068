/*
 * Decides from one step's input whether a car is stuck, and if so gives its body a single push or
 * turn. Both functions keep nothing between calls, so the help lasts only while their conditions
 * hold.
 */
#include "qv-vehicle/unstick.hpp"

#include <cmath>

namespace qv_vehicle {

bool stranded::update(const StrandedInput& input, CarBody& body) {
    constexpr float push = 40;  // m/s²
    const bool on_edge = input.grounded_wheels >= 1 && input.grounded_wheels <= 3;
    const bool settled = input.air_state == AirState::Grounded || input.air_state == AirState::Crashing;
    constexpr float surely_free = 0.5f;  // s; a car that leans on something touches it again and again
    const bool has_way = input.wanted != 0 && input.since_blocked > surely_free;
    // A hull contact within the last 2 s is required, so the default of 99999 means no push; so
    // does a speed of 2 mph or more.
    if (!on_edge || settled || input.held || !has_way || input.since_contact >= 2 || input.speed * mph_per_mps >= 2)
        return false;
    body.force_and_spin(body.rotation_columns().z * (input.wanted * push), input.dt);
    return true;
}

std::optional<V3> greased_wall::update(const settings::Chassis& section, const GreasedWallInput& input, CarBody& body) {
    constexpr float full_torque = 150000;  // N m, at a tuned magnitude of 1
    const bool applies = section.greased_wall_max_speed > input.forward_speed * mph_per_mps &&
                         std::abs(input.steer) > section.greased_wall_min_steer &&
                         std::abs(input.throttle) > section.greased_wall_min_throttle && input.brake == 0 &&
                         input.touching && input.grounded_wheels == 4;
    if (!applies) return std::nullopt;

    const float torque = section.greased_wall_torque_magnitude * full_torque;
    // Steering sets only the direction, against its own sign. A tuned magnitude of 0.5 gives 75000
    // N m however far the wheel is turned.
    const V3 turn = input.ground_up * (input.steer > 0 ? -torque : torque);
    body.apply_torque(input.dt, turn);
    return turn;
}

}  // namespace qv_vehicle
