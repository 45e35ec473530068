#pragma once

#include <array>
#include <span>
#include <string_view>
#include <variant>
#include <vector>

#include "qv-math/math.hpp"
#include "qv-math/curve.hpp"
#include "qv-vehicle/params.hpp"

namespace qv_vehicle {

// Every tuning value of a car, section by section, as its handling text gives it: speeds in miles per hour, angles in
// degrees, times in seconds unless a name says otherwise. Whoever uses a value converts it there.
namespace settings {

using qv_math::Curve;
using qv_math::V3;

struct WeightTransfer {
    // LongSensitivity
    float min_long_sensitivity = 0;
    float max_long_sensitivity = 0;
    float long_decel_sensitivity_from_steering = 0;
    float long_decel_sensitivity_from_no_steering = 0;
    float long_accel_sensitivity = 0;

    // LatSensitivity
    float lat_sensitivity = 0;

    float weight_transfer_y_offset = 0;
    float weight_transfer_z_offset = 0;
};

struct Drift {
    // Side Speed
    Curve skid_angle_to_lat_adhesive_limit_scale_curve;
    Curve skid_angle_to_side_dampening_force;
    Curve skid_angle_to_side_dampening_without_gas_curve;
    Curve skid_angle_to_side_dampening_with_steering_in;
    Curve at_speed_to_max_side_speed;

    // Speed Maintain
    Curve speed_to_max_maintain_accel;
    Curve speed_to_extra_drift_accel;

    // Extra Torque
    Curve skid_angle_to_gas_torque_curve;
    Curve skid_angle_to_no_gas_torque_curve;
    Curve skid_angle_to_steering_torque_curve;
    Curve skid_angle_to_steering_and_brake_torque_curve;

    // Extra Counter Torque
    Curve skid_angle_to_counter_steering_torque_curve;
    Curve skid_angle_to_counter_steering_and_brake_torque_curve;

    // SlipSpeedsToApplyEffects
    float rear_lat_slip_to_apply_adhesive_limit_scale = 0;
    float rear_lat_slip_to_apply_extra_acceleration = 0;
    float rear_lat_slip_to_apply_extra_torque = 0;
    float rear_lat_slip_to_apply_dampening = 0;

    // GameLogicDrifingState
    float min_speed = 0;
    float rear_lat_slip_threshold = 0;
};

struct Engine {
    Curve acceleration_vs_speed;
    Curve skid_acceleration_vs_speed;
    Curve rear_slip_to_apply_skid_accel_curve;
    Curve engine_braking_vs_speed;
    Curve reversing_vs_speed;
    float rear_wheel_power = 0;
    float front_wheel_power = 0;

    // TractionControl
    Curve standard_driving_wheel_spin_traction_control_curve;
    Curve stabalise_wheel_spin_traction_control_curve;
    float time_to_stabalise_drift_exit = 0;
    float time_to_stabalise_jump_landing = 0;
    float time_to_stabalise_collision = 0;

    // HammerOn
    float hammer_on_engine_torque = 0;
    float hammer_on_yaw_torque = 0;
    float extra_hammer_on_steering_grip = 0;
    float threshold_for_letting_off = 0;
    float time_to_hammer_on = 0;

    // GasTurningTorque
    float increment = 0;
    float decrement = 0;
    float torque = 0;
    float gas_threshold = 0;
    float max_yaw = 0;
};

struct Brake {
    Curve braking_vs_speed;
    float front_axle_brake_percent = 0;
    float hand_brake_accel = 0;
    Curve speed_to_extra_brake_turning_torque;
};

// The wheels of one axle.
struct Wheels {
    float wheel_inertia = 0;
    Curve long_slip_ratio_to_grip_curve;
    Curve lat_slip_angle_to_grip_curve;
    float long_adhesive_limit = 0;
    float lat_adhesive_limit = 0;
    float force_application_offset = 0;
    Curve vertical_load_to_lateral_force;
    Curve speed_to_friction_downforce_factor_curve;
    Curve drift_angle_to_downforce_scale;
};

struct Suspension {
    struct Axle {
        V3 hard_point;
        float suspension_spring_length = 0;
        float wheel_radius = 0;
        float raycast_normal_clipping_angle = 0;
        float max_suspension_velocity = 0;
        Curve suspension_force_vs_extension;
        Curve suspension_relax_vs_susp_velocity;
        float min_suspension_length = 0;
        float max_suspension_length = 0;
        float ride_height_adjustment = 0;
        float min_graphical_suspension_lengths = 0;
        float max_graphical_suspension_lengths = 0;
    };

    Axle front_axle, rear_axle;
    float wheel_ray_cast_disallow_cos_angle = 0;

    const Axle& axle(int wheel) const { return wheel < 2 ? front_axle : rear_axle; }
};

struct Steering {
    float total_multiplier = 0;
    float steer_away_angle = 0;
    float kick_away_speed = 0;
    float spin_away_rate = 0;
    float reposition_away = 0;
    float rotate_away = 0;

    // TimeDependence
    float hold_time = 0;
    float decay_time = 0;

    // AzimuthDependence
    float hit_at_front = 0;
    float hit_at_60_deg_front = 0;
    float hit_at_30_deg_side_front = 0;
    float hit_at_side = 0;
    float hit_at_30_deg_side_rear = 0;
    float hit_at_60_deg_rear = 0;
    float hit_at_rear = 0;

    // PersistentSteeringDependence
    float effect_without_persistent_steering = 0;
    float effect_with_persistent_steering = 0;
    float persistent_steering_time = 0;

    // CollisionSpeedDependence
    float effect_without_collision_speed = 0;
    float effect_with_max_collision_speed = 0;
    float max_effect_collision_speed = 0;

    // MassDifference
    float mass_difference_effect = 0;

    Curve speed_to_additional_steering_angle;
    float max_steering_angle = 0;
    float max_drift_base_steering_angle = 0;
    float max_steering_rate = 0;
    float max_counter_steering_rate = 0;
    Curve time_steering_to_sensitivity;
    float max_steering_grip = 0;

    // OverSteer
    float min_skid_angle_to_reduce_steering = 0;
    float max_skid_angle_to_reduce_steering = 0;
    Curve skid_angle_ratio_to_steering_in_factor;
    Curve skid_angle_ratio_to_counter_steering_factor;
    float min_skid_angle_to_align_to_velocity = 0;
    float max_skid_angle_to_align_to_velocity = 0;
    Curve skid_angle_ratio_to_match_velocity_curve;
    bool only_align_wheels_once_countersteered = false;

    // SteeringDrag
    Curve speed_to_max_steering_drag_curve;
    Curve time_steering_to_steering_drag_scale_curve;
};

struct Chassis {
    float mass = 0;
    V3 com;
    float body_height_offset = 0;
    float linear_damping = 0;
    float angular_damping = 0;
    float chassis_length_for_inertia = 0;
    float chassis_width_for_inertia = 0;
    float chassis_height_for_inertia = 0;
    float inertia_scale = 0;
    float y_velocity_damping = 0;

    // LimitAngVelInCollisions
    float pitch_angular_velocity_limit = 0;
    float roll_angular_velocity_limit = 0;
    float yaw_angular_velocity_limit = 0;
    float pitch_angular_velocity_limit_crash_state = 0;
    float roll_angular_velocity_limit_crash_state = 0;
    float yaw_angular_velocity_limit_crash_state = 0;
    float car_car_yaw_velocity_limit = 0;

    // GreasedWall
    float greased_wall_max_speed = 0;
    float greased_wall_min_steer = 0;
    float greased_wall_min_throttle = 0;
    float greased_wall_torque_magnitude = 0;

    // CarCarCollisions
    float car_car_restitution = 0;
    float car_car_friction = 0;
    float remote_car_lightness = 0;
    float shunted_car_lightness = 0;
    float boss_vs_drone_inverse_mass_scale = 0;
    float standard_vs_drone_inverse_mass_scale = 0;
    float standard_vs_crashed_drone_inverse_mass_scale = 0;
    float drone_vs_boss_inverse_mass_scale = 0;
    float drone_vs_standard_inverse_mass_scale = 0;
    float crashed_drone_vs_standard_inverse_mass_scale = 0;
    float ai_car_lightness = 0;
};

struct VelocityAssist {
    float max_side_speed_at_zero_scale = 0;
    float max_side_speed_at_full_scale = 0;
    float gas_to_lat_speed_control_scale = 0;
    float gas_let_off_to_lat_speed_control_scale = 0;
};

struct AeroDynamics {
    Curve speed_to_downforce_acceleration_curve;
    Curve speed_to_linear_drag_curve;
};

struct Collision {
    Curve friction_speed_loss_per_second;
    float time_to_apply_yaw_correction_on_world_collisions = 0;
    float time_to_apply_yaw_correction_on_car_collisions = 0;
    float understeer_on_world_collisions = 0;
    float understeer_on_car_collisions = 0;
    float min_speed_to_apply_speed_loss_and_yaw_correction = 0;

    // CrashCriterion
    float area_of_effect_vulnerability = 0;
    float keyframed_is_environment_below = 0;
    float keyframed_forward_speed_change = 0;
    float keyframed_lateral_speed_change = 0;
    float custom_forward_speed_change = 0;
    float custom_lateral_speed_change = 0;
    float environment_forward_speed_change = 0;
    float environment_lateral_speed_change = 0;

    // Object Collisions
    Curve speed_to_max_deceleration_curve;
    float light_object_effect_for_full_deceleration = 0;
    float medium_object_effect_for_full_deceleration = 0;
    float heavy_object_effect_for_full_deceleration = 0;

    // CollisionsWithNemesis
    float time_to_apply_increased_damping_on_nemesis_collision = 0;
    float damping_on_nemesis_collision = 0;
};

struct Draft {
    Curve speed_to_draft_acceleration_curve;
    float time_for_full_draft_acceleration = 0;
};

struct AreaOfEffect {
    float forced_drift_speed_maintain = 0;
    float side_acceleration = 0;
    float force_drift_time = 0;
    float drift_yaw = 0;
};

struct HandlingModifiers {
    // SurfaceMaterials: by surface
    std::array<float, 12> friction{};
    std::array<float, 12> drag{};

    // SlowDown Boxes
    float deceleration_rate = 0;

    // Acceleration Boxes
    float acceleration_rate = 0;
};

struct HighSpeedEffects {
    float high_speed_mph = 0;
    float time_for_full_scale = 0;
    float decrease_scale = 0;
};

struct LowSpeed {
    Curve gas_to_fake_wheel_spin;
};

struct BodyRoll {
    struct Spring {
        float spring_strength = 0;
        float spring_dampening = 0;
        float input_scale = 0;
        float max_velocity = 0;
        float max_angle = 0;
        float drift_spring_strength = 0;
        float drift_spring_dampening = 0;
        float drift_input_scale = 0;
        float drift_max_velocity = 0;
        float drift_max_angle = 0;
    };

    Spring roll, pitch;
};

}  // namespace settings

struct VehicleSettings {
    settings::WeightTransfer weight_transfer;
    settings::Drift drift;
    settings::Engine engine;
    settings::Brake brake;
    settings::Wheels rear_wheels;
    settings::Wheels front_wheels;
    settings::Suspension suspension;
    settings::Steering steering;
    settings::Chassis chassis;
    settings::VelocityAssist velocity_assist;
    settings::AeroDynamics aero_dynamics;
    settings::Collision collision;
    settings::Draft draft;
    settings::AreaOfEffect area_of_effect;
    settings::HandlingModifiers handling_modifiers;
    settings::HighSpeedEffects high_speed_effects;
    settings::LowSpeed low_speed;
    settings::BodyRoll body_roll;

    // What the text lacks stays 0.
    static VehicleSettings load(const Params& params);
};

namespace settings {

using Field = std::variant<float*, Curve*, V3*, bool*, std::array<float, surface_count>*>;

// Where one tuning value stands in the handling text, and where in the settings.
struct Description {
    std::string_view section;
    std::string_view group;
    std::string_view key;
    Field (*field)(VehicleSettings&);
    float lowest = 0, highest = 0;                // the range that it is tuned in; nothing is held to it
    std::string_view x_label = {}, y_label = {};  // of a curve
};

std::span<const Description> table();  // all 227, in the order in which they load

// The values that the source cannot supply.
std::vector<const Description*> missing(const Params& params);

}  // namespace settings

}  // namespace qv_vehicle
