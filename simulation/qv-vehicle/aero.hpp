#pragma once

#include "qv-vehicle/interface.hpp"
#include "qv-vehicle/settings.hpp"

namespace qv_vehicle::aero {

// What a wind from ahead makes of the air, by its strength: 1 is a storm, 0 calm, and from behind it is negative.
struct Wind {
    float pressure = 1;   // times that of calm air, never below 0.2
    float speed = 0;      // mph, which the drag counts beside the car's own
    float car_speed = 0;  // mph
    float strength = 0;

    static Wind of(float strength, float car_speed_mph);
};

// The force of the air in N: drag along the car's nose on the ground, downforce along its up axis in the air, where no
// wind counts.
V3 force(const settings::AeroDynamics& section, float speed_mph, bool in_air, const RigidBodyView& body,
         const Wind& wind = {});

}  // namespace qv_vehicle::aero
