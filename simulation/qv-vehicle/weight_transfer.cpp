#include "qv-vehicle/weight_transfer.hpp"

#include <algorithm>
#include <cmath>

#include "qv-vehicle/units.hpp"

namespace qv_vehicle {

void WeightTransfer::update(const settings::WeightTransfer& section, const WeightTransferInput& input,
                            const RigidBodyView& body) {
    // Steering hard under power builds the sensitivity up, anything else takes it away again. (The tuned rate for
    // "no steering" is negative.)
    constexpr float hard_steering = 0.8f;
    const float steering = std::abs(input.steer) * input.throttle;
    if (steering > hard_steering) {
        long_sensitivity +=
            (steering - hard_steering) / hard_steering * section.long_decel_sensitivity_from_steering * input.dt;
        if (input.same_steer_time < 0.1f) long_sensitivity *= 0.5f;
    } else {
        long_sensitivity += (1 - steering / hard_steering) * section.long_decel_sensitivity_from_no_steering * input.dt;
    }
    long_sensitivity = std::max(std::min(long_sensitivity, section.max_long_sensitivity), section.min_long_sensitivity);

    // It counts from the moment in which the driver lets go of full throttle until it has worn off. Not in drifts.
    throttle_release_time = input.throttle >= 1 ? 0.0f : throttle_release_time + input.dt;
    deceleration_sensitivity = section.min_long_sensitivity;
    if (input.since_drift <= 0.1f) {
        lifted_off = false;
    } else if (lifted_off) {
        deceleration_sensitivity = long_sensitivity;
        lifted_off = std::abs(long_sensitivity - section.min_long_sensitivity) > 1e-6f;
    } else {
        lifted_off = input.throttle <= 0 && throttle_release_time < 0.02f;
    }

    const Axes axes = body.rotation_columns();
    const V3 velocity = body.linear_velocity();
    const V3 change = velocity - previous_velocity;
    previous_velocity = velocity;
    lateral_acceleration = dot(change, axes.x) / input.dt;
    longitudinal_acceleration = dot(change, axes.z) / input.dt;
    weighted_lateral = lateral_acceleration * section.lat_sensitivity;
    weighted_longitudinal = longitudinal_acceleration *
                            (longitudinal_acceleration > 0 ? section.long_accel_sensitivity : deceleration_sensitivity);

    // Each axle carries its share as a moment about the other one (N m); the sides share it by lateral acceleration.
    const float mass = body.mass();
    const float weight = mass * gravity;
    const float height = section.weight_transfer_y_offset;
    const float half_base = input.wheelbase * 0.5f;
    const float transfer = height * mass * weighted_longitudinal;
    const float front = weight * (half_base + section.weight_transfer_z_offset) - transfer;
    const float rear = weight * (half_base - section.weight_transfer_z_offset) + transfer;
    const float to_force = 1 / input.wheelbase;
    const float side_shift = ratio(mass * weighted_lateral * height, input.wheelbase * (input.track * 0.5f) * weight);
    loads = {0.5f * front * (to_force - side_shift), 0.5f * front * (to_force + side_shift),
             0.5f * rear * (to_force - side_shift), 0.5f * rear * (to_force + side_shift)};
    for (float& load : loads) load = std::max(load, 0.0f);
}

}  // namespace qv_vehicle
