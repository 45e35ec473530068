#pragma once

#include <optional>

#include "qv-vehicle/interface.hpp"
#include "qv-vehicle/settings.hpp"

// The steer input becomes an angle of the front wheels: limited in rate and by grip, turned into the slide while the
// car skids. Positive is the driver's right, which is -x. A hit from the side nudges wheels and car away.
namespace qv_vehicle {

// The last hits from the side, as far as the driver has not yet got over them.
struct SideHit {
    float since_right = 99999;  // s, since a hit on the -x side, which pushes the car towards +x
    float since_left = 99999;   // s, since a hit on the +x side
    float lateral = 0;          // direction in which the other lies, car frame
    float longitudinal = 0;
    std::optional<float> other_inverse_mass;  // 1/kg; none: as heavy as this car

    // Only hits by another driver count these; other hits have the effect of no speed and no persistence.
    struct Driver {
        float steer_direction = 0;   // which way he steered: his sign, or 0
        float persistent_steer = 0;  // s, how long he had been steering that way
        float lateral_speed = 0;     // m/s, how fast the two came together sideways
    };
    std::optional<Driver> driver;
};

struct SteeringInput {
    float steer = 0;       // -1 to 1
    float steer_time = 0;  // s, since the driver began to steer
    float drag_amount = 1;
    float boost_gain = 0;  // degrees more at speeds above 130 mph
    float base_grip = 0;   // beside the tuned "MaxSteeringGrip"
    float speed_mph = 0;
    bool sliding = false;  // in the air or drifting: steering costs no speed then
    V3 reference_point;    // whose motion tells the skid angle, world space
    SideHit hit;
    float dt = 0;
};

struct SteeringResult {
    // Away from a hit. To be added to the body's velocities, its origin and its turn about its up axis (radians).
    struct Nudge {
        V3 linear_velocity, angular_velocity, offset;
        float angle = 0;
    };
    std::optional<Nudge> nudge;
    std::optional<V3> drag;  // m/s², against the motion: what steering costs
};

struct SteeringState {
    float wheel_angle = 0;      // radians, of the front wheels: the result
    float skid_angle = 0;       // degrees between the car's nose and its motion
    float steered_angle = 0;    // degrees, what the driver has steered so far
    float alignment_angle = 0;  // degrees, what the slide adds
    float alignment_ratio = 0;  // 0 to 1, how far the wheels follow the slide
    float yaw_ratio = 0;        // 0 to 1, how far the car's turning takes steering away
    float previous_angle = 0;   // degrees
    float persistent_time = 0;  // s, since the wheels stand to the same side
    float drag = 0;
    bool aligning = false;

    SteeringResult update(const settings::Steering& section, const SteeringInput& input, const RigidBodyView& body);
};

namespace steering {

// The angle of a full steer in degrees: what the grip can turn at this speed, and the tuned addition.
float target_angle(const Curve& additional_angle, float grip, float inverse_mass, float divisor, float speed_mph,
                   float boost_gain, float boost);

// Turns the wheels (degrees) away from a hit and tells how the car itself gives way.
std::optional<SteeringResult::Nudge> nudge(const settings::Steering& section, float& wheel_angle, const SideHit& hit,
                                           float inverse_mass, const Axes& axes);

}  // namespace steering

}  // namespace qv_vehicle
