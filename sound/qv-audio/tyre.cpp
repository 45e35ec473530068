/*
 * Turns the motion of one wheel into the values its sound is made from. A Rec lives on between
 * updates, because the level of a rolling tyre climbs or falls from its last value, while the
 * other fields are worked out afresh each time.
 */
#include "qv-audio/tyre.hpp"

#include <algorithm>
#include <cmath>

#include "qv-math/units.hpp"

namespace qv_audio::tyre {

void Rec::update(const Wheel& wheel, const Step& step) {
    const float slip = std::abs(wheel.slip_speed), aside = std::abs(wheel.lateral_speed);
    const float turning = std::abs(step.turning_speed);
    const float carried = step.load / step.resting_load;
    // Even an unloaded wheel keeps 0.7 of its loudness; more than the resting load adds nothing.
    const float loudness = std::clamp(carried, 0.7f, 1.0f);
    if (wheel.skidding) {
        level = loudness * (aside / 80 + slip / 20 + turning / 80);
    } else {  // it gets there within a second
        const float wanted = std::min(loudness * (std::max(slip - 1, 0.0f) / 3 + aside * 0.5f + turning / 20), 1.0f);
        // Moves by at most dt, so 0 to 1 takes 50 updates of 0.02 s. A skid above sets the level
        // at once instead.
        level += std::clamp(wanted - level, -step.dt, step.dt);
    }
    level = std::min(level, 1.0f);
    skidding = wheel.skidding;

    const bool spins = wheel.slip_speed > 0;
    float spinning = std::abs((wheel.extra_spin * wheel.direction + (spins ? 2 * slip : 0)) / 40);
    if (spins) spinning = std::max(spinning, wheel.slip_ratio);
    wheel_spin = std::clamp(spinning, 0.0f, 1.0f);

    slip_speed = wheel.slip_speed;
    lateral_speed = wheel.lateral_speed;
    spin = wheel.spin;
    mph = wheel.direction * (wheel.extra_spin + wheel.spin) * qv_math::game_units::mph_per_mps;
    // The slip tells a locked wheel from one on a parked car, where both speeds are near zero.
    lockup = std::abs(wheel.spin) < 0.2f && slip > 0.2f ? 1 : 0;
    load = wheel.grounded ? carried : 0;
    grounded = wheel.grounded;

    // Has to come last, as it overrides what was worked out above. The zero level is also where
    // the next update starts from.
    if (step.silent_when_slow && step.mph < 20) {
        skidding = false;
        level = wheel_spin = 0;
    }
}

}  // namespace qv_audio::tyre
