/*
 * Changes a car's spin by angular impulses, each sized from the body's inverse inertia. A spin
 * handed out through `give` is also noted in the crash state, and later calls of `maintain` work
 * from that note until the spin collapses or its target has faded to 0.
 */
#include "qv-vehicle/crash_spin.hpp"

#include <algorithm>
#include <cmath>

#include "qv-vehicle/units.hpp"

namespace qv_vehicle::crash_spin {

namespace {

// An angular impulse along the axis that changes the speed about it by `change` rad/s.
void speed_up(CarBody& body, const V3& about, float change) {
    // An impulse J along the axis changes the speed about it by J times this dot product, hence
    // the division.
    body.angular_impulse(about * ratio(change, dot(about, body.inverse_inertia_mul(about))));
}

}  // namespace

bool frame_ok(const Axes& axes, float tolerance) {
    const auto is_unit = [&](const V3& axis) { return std::abs(length_squared(axis) - 1) < tolerance; };
    return is_unit(axes.x) && is_unit(axes.y) && is_unit(axes.z) && dot(axes.x, axes.y) <= tolerance &&
           dot(axes.y, axes.z) <= tolerance && dot(axes.z, axes.x) <= tolerance;
}

void impulse(CarBody& body, const V3& about, float sign, float revs) {
    const float present = dot(body.angular_velocity(), about) / radians_per_rev;
    // With 2 revs wanted, 0.5 the right way round leaves 1.5 to add, and 3 leaves -1, which slows
    // the body down.
    const float missing = present * sign > 0 ? revs - std::abs(present) : revs;
    speed_up(body, about, sign * missing * radians_per_rev);
}

void give(CrashState& state, int axis, CarBody& body, const V3& about, float sign, float revs) {
    state.spins[axis] = {.maintained = true, .sign = sign, .revs = revs, .given_at = state.time};
    impulse(body, about, sign, revs);
}

void maintain(CrashState& state, int axis, CarBody& body, const V3& about, const SpinUpkeep& upkeep) {
    CrashSpin& spin = state.spins[axis];
    if (!spin.maintained) return;

    float target = spin.revs * radians_per_rev;
    const float decaying = state.time - spin.given_at - upkeep.hold_time;
    // With a decay time of 2 s, half the target is left 1 s after the hold ends. Without a decay
    // time it drops to 0 at once.
    if (decaying > 0) target *= upkeep.decay_time > 0 ? 1 - std::min(1.0f, decaying / upkeep.decay_time) : 0;

    const float present = dot(body.angular_velocity(), about) * spin.sign;
    // Once cleared, the flag stays so until `give` sets it again, so a spin that was stopped or
    // reversed is not revived.
    spin.maintained = target != 0 && present > upkeep.minimum_revs * radians_per_rev;
    if (spin.maintained && present < target) speed_up(body, about, spin.sign * (target - present));
}

}  // namespace qv_vehicle::crash_spin
