#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <expected>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "qv-math/curve.hpp"

// What the driving cameras are tuned by: a record per group of the game's texts, and a field per key, in the order in
// which they are read. Angles are in degrees, speeds in miles per hour, rates per second unless a comment says
// otherwise.
namespace qv_camera {

using qv_math::Curve;

// From the car's centre of mass: metres up, and along the course. A camera behind the car has a negative distance.
struct ChasePosition {
    float distance = 0;
    float height = 0;
};

// Of a 16:9 picture, in degrees.
struct VerticalFov {
    Curve speed_to_fov_curve{{0.55f, 0.56f, 0.57f, 0.58f, 0.59f, 0.6f, 0.61f, 0.62f, 0.63f, 0.64f}, 160, 100};
    float vertical_fov_change_fraction_rate = 10;
    float free_look_field_of_view = 47;
    bool auto_correct_fov = false;
    float approx_distance_between_focal_point_and_car_rear = 4;
    float extra_high_speed_fov = 5;
};

// The view that the player steers with a stick.
struct FreeLook {
    float field_of_view = 0;
    float input_threshold = 0;
    float yaw_change_fraction_rate = 0;
    bool use_maximum_rate = false;
    float yaw_change_rate_maximum = 0;
    float up_interpolation_rate = 0;
    float up_interpolation_rate_in_air_scale = 0;
    float world_up_minimum_in_air_time = 0;
    float disable_at_less_than_left_right_input = 0;
    float interpolation_time = 0;
    float position_height = 0;
    float position_distance = 0;
    float focal_point_height = 0;
    float focal_point_distance = 0;
    bool use_last_input = false;
    bool follow_course_in_air = false;
};

// What the camera looks at: metres along the course and above the car.
struct FocalPoint {
    float distance = 0;
    float height = 0;
    float offset = 0;
};

// How much higher that is at speed.
struct FocalPointRise {
    float maximum_speed = 50;
    float maximum_change = 1;
};

// How far the view turns into a slide.
struct LookYaw {
    Curve look_yaw_vs_side_speed{{0, 1.2f, 2.9f, 9.3f, 15.5f, 19, 19, 19, 19.3f, 19.3f, 19.3f}, 100, 1};
    Curve look_yaw_scale_vs_forward_speed{{0, 0.173f, 0.418f, 0.682f, 1, 1, 1, 1, 1, 1, 1}, 100, 1};
    float look_yaw_change_fraction_rate = 3.09f;
    float look_yaw_change_rate_maximum = 29.9f;
};

struct Roll {
    Curve roll_vs_side_speed{{0, 1.5f, 3.91f, 6.74f, 10, 13, 15.35f, 17.35f, 19, 20, 20.26f}, 100, 1};
    Curve roll_scale_vs_forward_speed{{0, 0.173f, 0.418f, 0.682f, 1, 1, 1, 1, 1, 1, 1}, 100, 1};
    float change_fraction_rate = 1;
    float change_rate_maximum = 40;
    bool flip_direction = false;
};

struct CameraCollision {
    bool enabled = false;
    float sphere_radius = 0;
};

// How fast the camera swings round behind the car.
struct YawChangeRate {
    Curve yaw_change_fraction_rate_vs_angle{std::vector(11, 0.2f), 100, 20};
    Curve yaw_change_fraction_rate_vs_angle_drifting{std::vector(11, 0.2f), 100, 20};
    Curve rate_maximum_vs_speed{std::vector(11, 360.0f), 100, 1};
    bool use_forward_speed = false;
};

// How much farther and higher the camera stands at speed. `high_speed...` comes on top while speed effects last.
struct SpeedDependence {
    float maximum_speed = 0;
    float distance_change_maximum = 0;
    float height_change_maximum = 0;
    float high_speed_distance_change = 0;
    float high_speed_height_change = 0;
};

// Metres by the slope of the road.
struct ElevationChange {
    float uphill_maximum_angle = 0;
    float uphill_maximum_change = 0;
    float downhill_maximum_angle = 0;
    float downhill_maximum_change = 0;
};

struct ElevationFollow {
    float change_fraction = 0;
    float maximum_change_rate = 0;
};

// How much farther the camera swings out while the car drifts.
struct Powerslide {
    float time_to_max_angle = 0;
    float max_slip_angle = 0;
    float max_yaw_change = 0;
};

// On long flights the camera turns to where the car flies, whatever its nose does.
struct InAirCourseFollow {
    float minimum_time_to_landing = 0.75f;
    float interpolation_rate = 1.5f;
    float minimum_off_up_angle = 0;
};

// Where the camera looks: 0 along the nose, 1 halfway between the nose and where the car goes.
struct CourseFollow {
    float velocity_share = 0;
};

// How fast the camera follows the car up and down.
struct VerticalRates {
    float upwards_on_ground = 5;
    float upwards_in_air = 4;
    float downwards_on_ground = 15;
    float downwards_in_air = 5;
    float interpolation_rate = 10;
};

// Angles in degrees, drawn from noise.
struct SpeedShake {
    Curve speed_to_rotational_amplitude_curve{std::vector(10, 0.0f), 160, 5};
    float high_speed_amplitude = 0;
    float low_rev_persistence = 0;
    float high_rev_persistence = 0;
    std::int32_t number_of_octaves = 1;
    float frequency = 1;
    float shake_origin_distance = 0;
    float in_air_amplitude = 2;
    float max_total_amplitude = 5;
};

// The same after a blow, by its strength in m/s.
struct CollisionShake {
    float minimum_impulse = 0;
    float maximum_impulse = 1;
    float maximum_angle = 2;
    float decay_rate = 15;
    float noise_persistence = 0.5f;
    std::int32_t noise_number_of_octaves = 4;
    float noise_rate = 10;
    float pitch_scale = 1;
    float yaw_scale = 1;
    float roll_scale = 0;
    float smoothing = 1;
};

// And by how loud a power play is.
struct PowerplayShake {
    float min_powerplay_audio_threshold = 0.2f;
    float max_powerplay_audio_threshold = 0.5f;
    float maximum_angle = 5;
    float decay_rate = 9;
    float noise_persistence = 0.5f;
    std::int32_t noise_number_of_octaves = 4;
    float noise_rate = 10;
    float pitch_scale = 1;
    float yaw_scale = 1;
    float roll_scale = 0;
    float smoothing = 1;
    float shake_decay_threshold = 0.5f;
    float shake_decay_time_min_threshold = 1;
    float shake_decay_time_max_threshold = 1.5f;
};

struct Bump {
    bool enabled = true;
};

// A blow throws the camera out of its place along the car's axes; a spring brings it back.
struct BumpSpring {
    float spring_strength_x = 6.25f;
    float spring_strength_y = 6.25f;
    float spring_strength_z = 6.25f;
    float velocity_multiplier_x = -2;
    float velocity_multiplier_y = 0;
    float velocity_multiplier_z = 1;
    float spring_criticality = 1;
    float maximum_spring_velocity_x = 20;
    float maximum_spring_velocity_y = 20;
    float maximum_spring_velocity_z = 20;
};

// Leans away from a car that stays alongside.
struct CarLean {
    bool enabled = false;
    float min_lean_time = 0;
    float max_lean_time = 0;
    float max_time_between_collisions = 0;
    float lean_decay = 0;
    float lean_offset_x = 0;
    float lean_offset_y = 0;
    float lean_offset_z = 0;
};

struct LookBack {
    float distance = 0;
    float height = 0;
    float pitch = 0;
    bool speed_shake = false;
};

// How far the view may turn to something worth seeing.
struct InterestPoint {
    float max_orbit_pitch_change = 0;
    float max_orbit_yaw_change = 0;
    float max_rotation_pitch_change = 0;
    float max_rotation_yaw_change = 0;
};

// What a nemesis does to the camera when it comes near. The dampings are shares per tick.
struct NemesisProximity {
    float min_distance = 1;
    float max_distance = 3;
    float camera_height_offset = 0;
    float camera_height_damping = 1;
    float camera_distance_offset = 0;
    float camera_distance_damping = 1;
    float focal_point_height_offset = 0;
    float focal_point_height_damping = 1;
    float shake_max_distance = 15;
    float shake_roll_max_magnitude = 0.03f;
    float shake_roll_rate = 30;
    float shake_yaw_max_magnitude = 0.03f;
    float shake_yaw_rate = 32.1f;
    float shake_pitch_max_magnitude = 0.03f;
    float shake_pitch_rate = 28.77f;
    float shake_noise_persistence = 1;
    std::int32_t shake_noise_number_of_octaves = 5;
};

struct NemesisCollisions {
    float time_for_collision_shake_to_grow = 0;
    float time_for_collision_shake_to_decay = 0.4f;
    float collision_shake_magnitude = 4;
};

struct NemesisRoll {
    float roll_per_lateral_bump = 0.3f;
};

// How the camera lags behind when the car speeds up or brakes, and moves aside in a slide. Dampenings are shares per
// tick.
struct SpeedToPositionSpring {
    float at_scale_factor = 0;
    float up_scale_factor = 0;
    float max_lat_movement_per_second = 0;
    Curve angle_to_side_movement_curve;
    Curve speed_to_side_movement_scale_curve;
    float long_strength = 0;
    float long_dampening = 0;
    float long_max_velocity = 0;
    float long_max_displacement = 0;
    Curve speed_to_long_accel_to_spring_rest_length_curve;
    Curve speed_to_long_decel_to_spring_rest_length_curve;
    float pitch_strength = 0;
    float pitch_dampening = 0;
    float pitch_max_velocity = 0;
    float pitch_max_displacement = 0;
    Curve speed_to_long_accel_to_pitch_spring_rest_length_curve;
    Curve speed_to_long_decel_to_pitch_spring_rest_length_curve;
};

// How the camera rises in a jump and sinks at the landing.
struct LandingSpring {
    float spring_strength = 0;
    float spring_dampening = 0;
    float spring_max_velocity = 0;
    float spring_max_displacement = 0;
    float time_in_air_to_rest_length = 0;
    float max_rest_length = 0;
    float rest_length_to_pitch = 0;
};

struct BonnetPosition {
    float distance = 0.5f;
    float distance_when_looking_back = -2;
    float height = 1.7f;
    float min_height_above_ground = 0.4f;
};

struct BumperPosition {
    float distance = 0;
    float distance_when_looking_back = -2;
    float height = 1.7f;
    float min_height_above_ground = 0.6f;
    float additional_pitch = 1;  // degrees, up
};

struct BonnetFocalPoint {
    float distance = 0.5f;
    float height = 0.8f;
};

struct Pitch {
    float copied_share = 0;
};

struct BonnetFreeLook {
    bool follow_course_in_air = true;
};

// Where a value of a tuning text goes.
struct Setting {
    std::string_view group, key;
    std::variant<float*, std::int32_t*, bool*, Curve*> field;
};

namespace tuning {

enum class Missing {
    Fails,        // every group and key must be there
    KeepsDefault  // only what is there must be of the right kind
};

// Fills the fields from the text and tells how many it found there. The first fault ends it.
std::expected<std::size_t, std::string> read(std::string_view text, std::span<const Setting> settings, Missing missing);

}  // namespace tuning
}  // namespace qv_camera
