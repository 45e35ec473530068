#pragma once

#include <optional>

#include "qv-vehicle/interface.hpp"
#include "qv-vehicle/settings.hpp"
#include "qv-vehicle/snapshot.hpp"

// Helps for a car that is caught on something, or against it.
namespace qv_vehicle {

struct StrandedInput {
    AirState air_state = AirState::Placed;
    int grounded_wheels = 0;
    float since_contact = 99999;  // s, since the hull last touched something
    float speed = 0;              // m/s
    float wanted = 0;             // 1 when the driver wants to go on, -1 when he wants to go back
    float since_blocked = 99999;  // s, since something stood in that way
    bool held = false;            // something outside holds the car where it is: leave it there
    float dt = 0;
};

struct GreasedWallInput {
    float forward_speed = 0;  // m/s
    float steer = 0, throttle = 0, brake = 0;
    bool touching = false;  // the hull touches something
    int grounded_wheels = 0;
    V3 ground_up;
    float dt = 0;
};

namespace stranded {

// Pushes a car that hangs on an edge with some of its wheels in the air the way its driver wants to go. Never against a
// wall: the push is ten times as strong as the reverse gear. True when it did.
bool update(const StrandedInput& input, CarBody& body);

}  // namespace stranded

namespace greased_wall {

// Turns a car away from the wall that it is pressed against while the driver steers and accelerates. Gives the torque.
std::optional<V3> update(const settings::Chassis& section, const GreasedWallInput& input, CarBody& body);

}  // namespace greased_wall

}  // namespace qv_vehicle
