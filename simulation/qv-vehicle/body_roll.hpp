#pragma once

#include "qv-vehicle/interface.hpp"
#include "qv-vehicle/settings.hpp"

namespace qv_vehicle {

// The body leans on its springs: seen, and felt by the suspension, but the rigid body itself stays as it is.
struct BodyRollState {
    struct Channel {
        float angle = 0;     // degrees
        float velocity = 0;  // degrees per second
        float impulse = 0;   // degrees per second², for the next tick only

        void update(const settings::BodyRoll::Spring& spring, float input, bool drifting, float dt);
    };

    Channel roll;                                  // about the car's z axis
    Channel pitch;                                 // about its x axis
    M3 matrix{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};  // from the leaning body to the car frame

    // The accelerations that make it lean: lateral towards +x, longitudinal forward.
    void update(const settings::BodyRoll& section, float lateral, float longitudinal, bool drifting, float dt);
};

namespace body_roll {

M3 axis_angle(const V3& axis, float angle);  // unit axis, radians

}  // namespace body_roll

}  // namespace qv_vehicle
