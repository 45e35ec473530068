#pragma once

#include "qv-vehicle/interface.hpp"
#include "qv-vehicle/settings.hpp"

namespace qv_vehicle::aero {

// The force of the air in N: drag along the car's nose on the ground, downforce along its up axis in the air.
V3 force(const settings::AeroDynamics& section, float speed_mph, bool in_air, const RigidBodyView& body);

}  // namespace qv_vehicle::aero
