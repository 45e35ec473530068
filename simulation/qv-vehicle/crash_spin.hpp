#pragma once

#include "qv-vehicle/crash_state.hpp"

// The spins that crashes give a car. `about` is a unit vector in the world; positive spins turn by the right hand.
namespace qv_vehicle::crash_spin {

inline constexpr float radians_per_rev = 6.2831855f;

// Whether the axes are unit vectors at right angles. `tolerance` is for squares and products, not lengths.
bool frame_ok(const Axes& axes, float tolerance);

// Turns the body until it makes `revs` per second about the axis. Spin that it already has the right way round counts.
void impulse(CarBody& body, const V3& about, float sign, float revs);

// The same, as one of the car's three spins, which `maintain` then keeps alive: about x (0), y (1) or z (2).
void give(CrashState& state, int axis, CarBody& body, const V3& about, float sign, float revs);

// Tops the spin up to what was given, less and less after the hold time. One that has broken down is left alone.
void maintain(CrashState& state, int axis, CarBody& body, const V3& about, const SpinUpkeep& upkeep);

}  // namespace qv_vehicle::crash_spin
