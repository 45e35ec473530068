#pragma once

#include <optional>

#include "qv-vehicle/interface.hpp"

// Turns a flying car so that it lands on its wheels with its nose in the direction of flight.
namespace qv_vehicle::in_air {

struct Aid {
    bool enabled = true;
    float max_angular_speed = 5;  // rad/s; what tumbles faster is left alone
    float min_air_time = 0.1f;    // s
    float look_ahead = 1;         // s, in which the present spin is expected to go on
    float pitch_gain = 1, roll_gain = 1, yaw_gain = 1;
    float nose_down = 5;  // degrees, wanted attitude
};

// The angular velocity that the car should have, when the aid wants to change it.
std::optional<V3> stabilise(const Aid& aid, float air_time, const RigidBodyView& body);

}  // namespace qv_vehicle::in_air
