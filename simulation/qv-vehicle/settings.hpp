#pragma once

#include <array>
#include <span>
#include <string_view>
#include <variant>
#include <vector>

#include "qv-math/curve.hpp"
#include "qv-math/math.hpp"
#include "qv-vehicle/params.hpp"

namespace qv_vehicle {

// Every tuning value of a car, section by section, as its handling text gives it: speeds in miles per hour, angles in
// degrees, times in seconds unless a name says otherwise. Where a value is used it is converted. Curves are told as
// "x -> y". `table()` below has the range in which each number makes sense. What is marked "unused" is read from the
// text, and nothing asks for it.
namespace settings {

using qv_math::Curve;
using qv_math::V3;

// How the car leans on its wheels when it speeds up, brakes and turns. A wheel with more load holds more.
struct WeightTransfer {
    // LongSensitivity: how much of an acceleration along the car counts; 1 is physical. Slowing down counts with the
    // smallest value. But steering hard with the foot down builds up more, and a driver who then lifts off gets a light
    // tail.
    float min_long_sensitivity = 0;
    float max_long_sensitivity = 0;
    float long_decel_sensitivity_from_steering = 0;     // gained in 4 s at full lock and full gas
    float long_decel_sensitivity_from_no_steering = 0;  // and in 1 s when driving straight: negative
    float long_accel_sensitivity = 0;

    // LatSensitivity
    float lat_sensitivity = 0;  // the same for bends

    float weight_transfer_y_offset = 0;  // m, height of the weight above the road: the higher, the more it leans
    float weight_transfer_z_offset = 0;  // m, by which it lies towards the front axle
};

// What the car does while its tail is out. The curves over an angle begin at 0 degrees of skid: nose and way agree.
struct Drift {
    // Side Speed: how the slide is held. Little dampening makes long drifts; if it does not grow with the angle, the
    // tail swings from side to side.
    Curve skid_angle_to_lat_adhesive_limit_scale_curve;    // -> share of their grip that the rear tyres keep
    Curve skid_angle_to_side_dampening_force;              // -> m/s2 against the sideways speed, always
    Curve skid_angle_to_side_dampening_without_gas_curve;  // -> more of it, off the gas
    Curve skid_angle_to_side_dampening_with_steering_in;   // -> more of it, when steering into the bend
    Curve at_speed_to_max_side_speed;                      // mph -> mph sideways at most

    // Speed Maintain: what a drift with the foot down gets so that it does not cost speed.
    Curve speed_to_max_maintain_accel;  // mph -> mph a second, up to the speed at which the drift began
    Curve speed_to_extra_drift_accel;   // mph -> mph a second, on top and without end

    // Extra Torque: what turns the car, in rad/s2. Positive turns it further into the drift, negative straightens it.
    Curve skid_angle_to_gas_torque_curve;                 // by itself, with full gas
    Curve skid_angle_to_no_gas_torque_curve;              // and without
    Curve skid_angle_to_steering_torque_curve;            // at full lock into the bend
    Curve skid_angle_to_steering_and_brake_torque_curve;  // added to the one before with the brake

    // Extra Counter Torque: the same two when the driver steers against the slide. Positive helps.
    Curve skid_angle_to_counter_steering_torque_curve;
    Curve skid_angle_to_counter_steering_and_brake_torque_curve;

    // SlipSpeedsToApplyEffects: m/s at which the rear tyres slide sideways. The lower, the sooner the car drifts; a
    // drift ends at half of that.
    float rear_lat_slip_to_apply_adhesive_limit_scale = 0;
    float rear_lat_slip_to_apply_extra_acceleration = 0;  // unused
    float rear_lat_slip_to_apply_extra_torque = 0;        // compared with the speed of turning and sliding together
    float rear_lat_slip_to_apply_dampening = 0;           // this one decides whether the car drifts

    // GameLogicDrifingState: from when on the rules speak of a drift. Unused
    float min_speed = 0;
    float rear_lat_slip_threshold = 0;
};

struct Engine {
    Curve acceleration_vs_speed;                // mph -> mph a second with full gas. 0 at the top speed
    Curve skid_acceleration_vs_speed;           // takes its place when the tail is out
    Curve rear_slip_to_apply_skid_accel_curve;  // m/s sideways at the rear axle -> how far it does, 0 to 1
    Curve engine_braking_vs_speed;              // mph -> mph a second off the gas
    Curve reversing_vs_speed;                   // mph -> mph a second backwards

    // Shares of the drive, together 1. Driven rear wheels break away sooner, driven front wheels pull the car straight.
    float rear_wheel_power = 0;
    float front_wheel_power = 0;

    // TractionControl: curves of wheel spin (m/s faster than the road) -> share of the drive that is left. An empty
    // curve leaves nothing.
    Curve standard_driving_wheel_spin_traction_control_curve;  // whenever the car does not drift
    Curve stabalise_wheel_spin_traction_control_curve;         // also, for so long after something upset the car:
    float time_to_stabalise_drift_exit = 0;
    float time_to_stabalise_jump_landing = 0;
    float time_to_stabalise_collision = 0;

    // HammerOn: a driver who lifts off in a bend and floors it again throws the tail out.
    float hammer_on_engine_torque = 0;        // unused
    float hammer_on_yaw_torque = 0;           // N m
    float extra_hammer_on_steering_grip = 0;  // added to Steering::max_steering_grip
    float threshold_for_letting_off = 0;      // of the pedal, 0 to 1: below it counts as lifted off
    float time_to_hammer_on = 0;              // within which the pedal has to be down again

    // GasTurningTorque: at full lock off the gas the car saves up a turn, and the gas sets it free.
    float increment = 0;  // saved up a second; 1 is all that it can hold
    float decrement = 0;  // lost a second otherwise
    float torque = 0;     // N m
    float gas_threshold = 0;
    float max_yaw = 0;  // rad/s, above which it turns no faster
};

struct Brake {
    Curve braking_vs_speed;  // mph -> m/s2 of the tread. Must beat the engine, for players who never let go of the gas

    // The front wheels' share at full lock, 0 to 1; driving straight they brake alone. At 0 a pull on the handbrake in
    // a bend lets the tail step out.
    float front_axle_brake_percent = 0;

    float hand_brake_accel = 0;                 // unused: the handbrake is as strong as the foot brake
    Curve speed_to_extra_brake_turning_torque;  // m/s -> N m into the bend, for a brake that helps to turn
};

// The wheels of one axle. A tyre first gives what the road asks of it, up to grip x lateral force; what is more than
// its limit slides, and pulls less both ways. Rear tyres that hold less than the front ones make a car that oversteers.
struct Wheels {
    float wheel_inertia = 0;                         // kg at the tread. Heavy wheels spin up and lock up slowly
    Curve long_slip_ratio_to_grip_curve;             // slip / speed over the ground, 0 to 1 -> share of the force along
    Curve lat_slip_angle_to_grip_curve;              // right angles between tyre and way, 0 to 1 -> share across
    float long_adhesive_limit = 0;                   // in the car's weight, along the tyre
    float lat_adhesive_limit = 0;                    // and across
    float force_application_offset = 0;              // unused
    Curve vertical_load_to_lateral_force;            // N on the wheel -> N that the road asks for at most
    Curve speed_to_friction_downforce_factor_curve;  // mph -> more grip at speed: 0.5 is half as much again
    Curve drift_angle_to_downforce_scale;            // degrees of skid -> share of that which is left
};

struct Suspension {
    // An axle's springs hang between the car's hubs and the wheels. All lengths are metres.
    struct Axle {
        V3 hard_point;                       // unused: the wheel centres have a file of their own
        float suspension_spring_length = 0;  // from the hub down to the wheel's middle, where the spring does not push
        float wheel_radius = 0;              // also of the wheel that is drawn
        float raycast_normal_clipping_angle = 0;  // a cosine: on steeper ground nothing dampens the spring. About 0.1
        float max_suspension_velocity = 0;        // m/s, above which the damper gets no stronger

        // Share of the spring that is pressed in -> m/s2 on the whole car for each metre. Softer than 100 bottoms out.
        Curve suspension_force_vs_extension;
        Curve suspension_relax_vs_susp_velocity;  // m/s -> m/s2 for each m/s. Less than 5 bounces, more than 20 is hard

        float min_suspension_length = 0;             // pressed in as far as it goes
        float max_suspension_length = 0;             // and out
        float ride_height_adjustment = 0;            // lowers the hubs, and so lifts the car
        float min_graphical_suspension_lengths = 0;  // unused
        float max_graphical_suspension_lengths = 0;  // a wheel that would be drawn higher up lifts the car
    };

    Axle front_axle, rear_axle;
    float wheel_ray_cast_disallow_cos_angle = 0;  // a cosine: no wheel stands on steeper ground. About 0.3

    const Axle& axle(int wheel) const { return wheel < 2 ? front_axle : rear_axle; }
};

struct Steering {
    // NudgeInBehaviour: a car that another one hits from the side gives way, as if its driver had been startled. All of
    // it at full effect, and the factors below make it less.
    float total_multiplier = 0;  // of all the others; 0 switches it off
    float steer_away_angle = 0;
    float kick_away_speed = 0;  // m/s
    float spin_away_rate = 0;   // rad/s
    float reposition_away = 0;  // m
    float rotate_away = 0;      // radians

    // TimeDependence
    float hold_time = 0;
    float decay_time = 0;  // after it about a third is left, after twice that a tenth

    // AzimuthDependence: factors by where the other car is, 0 to 1
    float hit_at_front = 0;
    float hit_at_60_deg_front = 0;
    float hit_at_30_deg_side_front = 0;
    float hit_at_side = 0;
    float hit_at_30_deg_side_rear = 0;
    float hit_at_60_deg_rear = 0;
    float hit_at_rear = 0;

    // PersistentSteeringDependence: factors, by how long the other driver had been steering this way
    float effect_without_persistent_steering = 0;
    float effect_with_persistent_steering = 0;
    float persistent_steering_time = 0;  // for the second one

    // CollisionSpeedDependence: factors, by how fast the two met sideways
    float effect_without_collision_speed = 0;
    float effect_with_max_collision_speed = 0;
    float max_effect_collision_speed = 0;  // m/s, for the second one

    // MassDifference
    float mass_difference_effect = 0;  // 0: both give way alike; 1: the lighter one more, as in nature

    // Full lock is what this curve gives, and what max_steering_grip adds. It should ask of the tyres a bit less than
    // they hold, or a key that is held down makes the car slide.
    Curve speed_to_additional_steering_angle;  // mph -> degrees
    float max_steering_angle = 0;              // of the wheels, with all that turns them
    float max_drift_base_steering_angle = 0;   // by which they follow a slide at most
    float max_steering_rate = 0;               // degrees a second. 100 is calm, 150 lively
    float max_counter_steering_rate = 0;       // the same back through the middle
    Curve time_steering_to_sensitivity;  // seconds of steering -> share of the rate: a tap of a key turns a little
    float max_steering_grip = 0;         // adds less and less with the speed; 0 leaves it all to the curve

    // OverSteer. The first two are rad/s of the turning car, whatever they are called: between them the driver's
    // steering changes from the first to the last value of the two curves.
    float min_skid_angle_to_reduce_steering = 0;
    float max_skid_angle_to_reduce_steering = 0;
    Curve skid_angle_ratio_to_steering_in_factor;       // 0 to 1 -> share of max_steering_grip
    Curve skid_angle_ratio_to_counter_steering_factor;  // the same when steering back

    // Between these two skid angles the front wheels begin to turn into the slide by themselves, which catches the car.
    float min_skid_angle_to_align_to_velocity = 0;
    float max_skid_angle_to_align_to_velocity = 0;
    Curve skid_angle_ratio_to_match_velocity_curve;  // 0 to 1 -> share of the skid angle. Above 1 they lose their hold
    bool only_align_wheels_once_countersteered = false;  // the driver has to begin with it

    // SteeringDrag: what full lock costs. The product of the two, times 2.24 m/s2.
    Curve speed_to_max_steering_drag_curve;            // mph
    Curve time_steering_to_steering_drag_scale_curve;  // seconds of steering
};

struct Chassis {
    float mass = 0;                        // kg
    V3 com;                                // m, centre of mass from the car's origin. The lower, the less it tips over
    float body_height_offset = 0;          // unused
    float linear_damping = 0;              // share of the speed lost a second. 0: air and tyres do that
    float angular_damping = 0;             // the same for turning
    float chassis_length_for_inertia = 0;  // m. These three are also the hull that hits things
    float chassis_width_for_inertia = 0;
    float chassis_height_for_inertia = 0;
    float inertia_scale = 0;       // 1: as a solid box of that size. More makes the car slow to turn and to stop
    float y_velocity_damping = 0;  // unused

    // LimitAngVelInCollisions: rad/s. Unused: a hit turns no car faster than 1 rad/s that drives on
    float pitch_angular_velocity_limit = 0;
    float roll_angular_velocity_limit = 0;
    float yaw_angular_velocity_limit = 0;
    float pitch_angular_velocity_limit_crash_state = 0;
    float roll_angular_velocity_limit_crash_state = 0;
    float yaw_angular_velocity_limit_crash_state = 0;
    float car_car_yaw_velocity_limit = 0;

    // GreasedWall: a slow car with its nose at a wall turns away from it when the driver steers and accelerates.
    float greased_wall_max_speed = 0;
    float greased_wall_min_steer = 0;         // 0 to 1
    float greased_wall_min_throttle = 0;      // 0 to 1
    float greased_wall_torque_magnitude = 0;  // 1 is 150,000 N m

    // CarCarCollisions
    float car_car_restitution = 0;  // 0 to 1: how far cars bounce off each other
    float car_car_friction = 0;     // 0 to 1: how much they hold each other when they rub

    // Who gives way when cars of different kinds meet. Unused: all weigh what they weigh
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

// Limits for the sideways speed by how the gas is used. Unused: Drift has its own
struct VelocityAssist {
    float max_side_speed_at_zero_scale = 0;
    float max_side_speed_at_full_scale = 0;
    float gas_to_lat_speed_control_scale = 0;
    float gas_let_off_to_lat_speed_control_scale = 0;
};

struct AeroDynamics {
    Curve speed_to_downforce_acceleration_curve;  // mph -> mph a second downwards, in the air only: shorter jumps
    Curve speed_to_linear_drag_curve;             // mph -> mph a second of drag on the ground. Lowers the top speed
};

// What a hit costs a car that drives on, and which hits wreck it.
struct Collision {
    // For a moment after a hit the car may not turn back into what it has hit.
    Curve friction_speed_loss_per_second;  // mph -> mph a second while it rubs along another car
    float time_to_apply_yaw_correction_on_world_collisions = 0;
    float time_to_apply_yaw_correction_on_car_collisions = 0;
    float understeer_on_world_collisions = 0;  // 0 takes the turn towards it; 0.3 also turns the car away a little
    float understeer_on_car_collisions = 0;
    float min_speed_to_apply_speed_loss_and_yaw_correction = 0;

    // CrashCriterion: the change of speed that wrecks the car, along it and across. 30 mph is a hard hit, and 0 makes
    // each touch a crash.
    float area_of_effect_vulnerability = 0;    // divides them while a blast has the car in its hold; 1: no difference
    float keyframed_is_environment_below = 0;  // an animated body that is slower than this counts as a wall
    float keyframed_forward_speed_change = 0;
    float keyframed_lateral_speed_change = 0;
    float custom_forward_speed_change = 0;  // by the bodies of power plays
    float custom_lateral_speed_change = 0;
    float environment_forward_speed_change = 0;
    float environment_lateral_speed_change = 0;

    // Object Collisions: what loose things cost that the car knocks over.
    Curve speed_to_max_deceleration_curve;  // mph -> mph for each tick, when it hits as many as these:
    float light_object_effect_for_full_deceleration = 0;
    float medium_object_effect_for_full_deceleration = 0;
    float heavy_object_effect_for_full_deceleration = 0;

    // CollisionsWithNemesis: the driver's worst rival takes more than others.
    float time_to_apply_increased_damping_on_nemesis_collision = 0;  // until it can do so again
    float damping_on_nemesis_collision = 0;                          // share of the speed that is left
};

// What driving behind another car gives. Unused: no car is told of the one before it
struct Draft {
    Curve speed_to_draft_acceleration_curve;
    float time_for_full_draft_acceleration = 0;
};

// What the blasts of power plays do to a car.
struct AreaOfEffect {
    float forced_drift_speed_maintain = 0;  // unused, as are the next two: each power play has its own
    float side_acceleration = 0;
    float force_drift_time = 0;
    float drift_yaw = 0;  // rad/s, up to which the driver can turn the car further in a drift that it was forced to
};

struct HandlingModifiers {
    // SurfaceMaterials: by surface. A text that lacks one of the twelve has none, and the car no grip at all.
    std::array<float, 12> friction{};  // share of the tyres' grip, 0.6 in water to 1 on the road
    std::array<float, 12> drag{};      // unused

    // SlowDown Boxes. Unused
    float deceleration_rate = 0;

    // Acceleration Boxes. Unused
    float acceleration_rate = 0;
};

// How the rush of speed builds up, for cameras and the like.
struct HighSpeedEffects {
    float high_speed_mph = 0;       // from here on it grows
    float time_for_full_scale = 0;  // until it is complete
    float decrease_scale = 0;       // 2: goes twice as fast as it comes
};

// Wheels that spin at a start. Unused: they follow the gas by themselves
struct LowSpeed {
    Curve gas_to_fake_wheel_spin;
};

// How the car's body leans on its springs, for the eye: to the side in bends, on its nose when it brakes.
struct BodyRoll {
    struct Spring {
        float spring_strength = 0;   // 1/s2. Stiff cars have more
        float spring_dampening = 0;  // share of the speed lost in a tick: 0 swings for ever, 1 creeps
        float input_scale = 0;       // degrees for each m/s2
        float max_velocity = 0;      // degrees a second
        float max_angle = 0;

        // The same while the car drifts or flies.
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

// The first value that no car can be driven with, because it is no number or beyond all reason; null when all are fine.
const Description* absurd(VehicleSettings settings);

}  // namespace settings

}  // namespace qv_vehicle
