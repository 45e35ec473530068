/*
 * Fixes the view to the car's own axes, with nothing smoothed but the lens. Each update sets pitch
 * and position, then turns the view for looking back and for the stick, and ends with lens and
 * shake. A reset clears the state and runs a single tick.
 */
#include "qv-camera/bumper.hpp"

namespace qv_camera {

// Two axes change sign together, which keeps the handedness of the basis.
static Basis half_turn(const Basis& basis) {
    return {-basis.side, basis.up, -basis.forward};
}

void BumperCamera::update(float dt, const ChaseTarget& car, Camera& camera) {
    const BumperPosition& position = params_.basic_position;
    camera.basis =
        math::turned(Basis{car.right, car.up, car.forward}, car.right, -position.additional_pitch * radians_per_degree);
    // Worked out before the turns below, so these swing the view on the spot.
    camera.position = car.position + camera.basis.up * position.height + camera.basis.forward * position.distance;
    if (state_.looking_back) camera.basis = half_turn(camera.basis);
    look_around(camera.basis);

    cam_common::follow_fov(camera, cam_common::speed_fov(params_.vertical_fov, car),
                           std::min(1.0f, params_.vertical_fov.vertical_fov_change_fraction_rate * dt));
    if (state_.split_screen) {
        camera.fov_16_to_9 *= 0.8f;
        camera.fov_4_to_3 *= 0.8f;
    }
    cam_common::speed_shake(state_.speed_shake, dt, car, params_.speed_shake, 1, camera);
}

void BumperCamera::look_around(Basis& basis) const {
    constexpr float threshold = 0.65f;
    const auto [x, y] = state_.stick;
    if (!(std::sqrt(x * x + y * y) > threshold)) return;
    const auto [side, up, forward] = basis;
    // The stronger stick axis decides: (-0.8, 0.1) looks back, (0.1, 0.8) looks along the negative
    // side axis, and (0.8, 0.1) or an exact diagonal changes nothing.
    if (x < 0 && -x > std::abs(y)) {
        basis = half_turn(basis);
    } else if (std::abs(x) < std::abs(y)) {
        basis = y >= 0 ? Basis{forward, up, -side} : Basis{-forward, up, side};
    }
}

void BumperCamera::reset(const ChaseTarget& car, Camera& camera) {
    constexpr float tick = 1.0f / 60;
    state_.init_state();
    update(tick, car, camera);
    camera.time_step_set = false;
    camera.time_step = tick;
}

std::vector<state_words::Word> BumperCamera::state_words() const {
    return state_words::list(state_, offsetof(InCarState, course_heading), sizeof(InCarState));
}

}  // namespace qv_camera
