#pragma once

#include "qv-vehicle/interface.hpp"
#include "qv-vehicle/settings.hpp"

// Decides whether the car drifts. While it does, the module turns it, keeps its speed up and holds its side speed down.
namespace qv_vehicle {

struct DriftInput {
    float steer = 0, throttle = 0, brake = 0;
    float rear_slips[2] = {};  // m/s, sideways speeds of the rear tyres
    float skid_angle = 0;      // degrees
    int grounded_wheels = 0;
    float acceleration_factor = 1;
    float since_collision = 99999;  // s; a car that has just been hit gets no extra speed
    float all_down_time = 0;        // s, since all wheels are on the ground
    bool forced = false;
    bool enabled = true;
    float dt = 0;
};

// What the car has already been given along its nose, m/s². The driven wheels must gain speed with it, or they brake.
struct DriftResult {
    float extra_acceleration = 0;
    float maintain_acceleration = 0;
};

struct DriftState {
    bool drifting = false;
    bool started = false, ended = false;  // events, cleared by what acts on them
    float timer = 0;                      // s: the drift's duration, or minus the time since it ended
    float last_duration = 0;              // s, of this drift or the last one
    float yaw_rate = 0;                   // rad/s, which the drift gives the car
    float yaw_increment = 0;              // rad/s of the last tick, positive when the drift winds up
    float reference_speed = 0;            // m/s, which the drift tries to keep
    float maintain_amount = 0;            // m/s gained in the last tick to keep it
    float skid_angle = 0;                 // degrees, without a sign

    // Once over their thresholds, the rear tyres have to fall below half of them.
    bool slipping = false;
    bool spinning = false;

    DriftResult update(const settings::Drift& section, const DriftInput& input, CarBody& body);

private:
    struct Motion;
    bool judge(const settings::Drift& section, const DriftInput& input, const Motion& motion);
    void turn(const settings::Drift& section, const DriftInput& input, const Motion& motion, CarBody& body);
    DriftResult keep_speed(const settings::Drift& section, const DriftInput& input, const Motion& motion, bool slips,
                           CarBody& body);
    void hold_side_speed(const settings::Drift& section, const DriftInput& input, const Motion& motion, CarBody& body);
};

}  // namespace qv_vehicle
