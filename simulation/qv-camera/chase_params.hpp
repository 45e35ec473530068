#pragma once

#include "qv-camera/tuning.hpp"

namespace qv_camera {

// How the chase camera of a car model behaves. There is no car without one, and no value of it has a default.
struct ChaseParams {
    ChasePosition basic_position;
    VerticalFov vertical_fov;
    FreeLook free_look;
    FocalPoint focal_point;
    FocalPointRise focal_point_rise;
    LookYaw look_yaw;
    Roll roll;
    CameraCollision camera_collision;
    YawChangeRate yaw_change_rate;
    SpeedDependence speed_dependence;
    ElevationChange elevation_distance, elevation_height;
    ElevationFollow elevation_follow;
    ElevationChange focal_point_elevation;
    ElevationFollow focal_point_elevation_follow;
    Powerslide powerslide;
    InAirCourseFollow in_air_course_follow;
    CourseFollow course_follow;
    VerticalRates vertical_rates;
    SpeedShake speed_shake;
    std::array<CollisionShake, 4> collision_shakes;  // by what was hit
    PowerplayShake powerplay_shake;
    Bump bump;
    std::array<BumpSpring, 4> bump_springs;  // by what was hit
    CarLean car_lean;
    LookBack look_back;
    InterestPoint interest_point;
    NemesisProximity nemesis;
    NemesisCollisions nemesis_collisions;
    NemesisRoll nemesis_roll;
    SpeedToPositionSpring standard_spring, drift_spring;
    LandingSpring landing_spring;

    // The error names the group or value that is missing or of the wrong kind: "LookBack/Pitch: float expected".
    static std::expected<ChaseParams, std::string> from_text(std::string_view text);
};

}  // namespace qv_camera
