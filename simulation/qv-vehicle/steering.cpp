#include "qv-vehicle/steering.hpp"

#include <algorithm>
#include <cmath>

#include "qv-base/numbers.hpp"
#include "qv-math/math.hpp"
#include "qv-vehicle/units.hpp"
#include "qv-vehicle/x87.hpp"

namespace qv_vehicle {

using qv_math::mix;

namespace {

constexpr float boost_speed_mph = 130;     // above it a boost helps to steer
constexpr float drag_scale = mph_per_mps;  // m/s² at a tuned drag of 1

// How far x lies between `from` and `to`, 0 to 1; 0 where they leave nothing between them.
float share(float x, float from, float to) {
    return to > from ? std::clamp((x - from) / (to - from), 0.0f, 1.0f) : 0.0f;
}

// The angle between the nose and the motion of a point of the car, on its own level: a car that is thrown up by a ramp
// or comes down does not skid. Neither does a point that hardly moves.
float skid_angle_of(const V3& point_velocity, const Axes& car) {
    constexpr float least_speed_squared = 0.01f;
    const V3 velocity = point_velocity - car.y * dot(point_velocity, car.y);
    const float cosine =
        length_squared(velocity) > least_speed_squared ? dot(car.z, velocity * (1.0f / length(velocity))) : 1.0f;
    return x87::acos_deg(std::clamp(cosine, 0.0f, 1.0f));
}

}  // namespace

SteeringResult SteeringState::update(const settings::Steering& section, const SteeringInput& input,
                                     const RigidBodyView& body) {
    const Axes axes = body.rotation_columns();
    const V3 point_velocity = body.velocity_at(input.reference_point);
    const float lateral_speed = dot(axes.x, point_velocity);
    const float forward_speed = dot(axes.z, body.linear_velocity());
    const float forward_mph = forward_speed * mph_per_mps;
    const float steer = input.steer;

    // How much the car skids and turns.
    skid_angle = skid_angle_of(point_velocity, axes);
    const bool moving = input.speed_mph > 10 && forward_mph > 0.1f;
    alignment_ratio = moving ? share(skid_angle, section.min_skid_angle_to_align_to_velocity,
                                     section.max_skid_angle_to_align_to_velocity)
                             : 0.0f;
    yaw_ratio = share(std::abs(dot(body.angular_velocity(), axes.y)), section.min_skid_angle_to_reduce_steering,
                      section.max_skid_angle_to_reduce_steering);

    // The driver's own angle moves towards its target, faster when he steers back.
    const bool counter_steering = wheel_angle * steer < 0;
    const float sensitivity =
        std::abs(steer) > 1e-6f ? section.time_steering_to_sensitivity.eval(input.steer_time) : 1.0f;
    const float rate = counter_steering ? section.max_counter_steering_rate : section.max_steering_rate;
    const float max_change = sensitivity * rate * input.dt;

    const Curve& grip_factor = counter_steering ? section.skid_angle_ratio_to_counter_steering_factor
                                                : section.skid_angle_ratio_to_steering_in_factor;
    const float grip = input.base_grip + grip_factor.eval(yaw_ratio) * section.max_steering_grip;
    const float inverse_mass = body.inverse_mass();
    const float stopping_rate = std::abs(forward_speed) / input.dt * inverse_mass;
    const float target = steering::target_angle(section.speed_to_additional_steering_angle, grip, inverse_mass,
                                                stopping_rate, input.speed_mph, input.boost_gain, input.drag_amount) *
                         steer;
    const float change = target - steered_angle;
    steered_angle += change < -max_change ? -max_change : std::min(max_change, change);

    // The wheels turn into the slide; for some cars only once the driver has steered into it himself.
    const bool sliding = alignment_ratio > 0;
    if (aligning || !section.only_align_wheels_once_countersteered) {
        aligning = sliding;
    } else {
        aligning = sliding && steer * lateral_speed < 0;
        alignment_ratio = 0;
    }
    alignment_angle = section.skid_angle_ratio_to_match_velocity_curve.eval(alignment_ratio) *
                      std::min(section.max_drift_base_steering_angle, skid_angle);
    if (lateral_speed >= 0) alignment_angle = -alignment_angle;

    const float max_angle = std::max(section.max_steering_angle, 0.0f);
    float angle = std::clamp(steered_angle + alignment_angle, -max_angle, max_angle);

    SteeringResult result;
    result.nudge = steering::nudge(section, angle, input.hit, inverse_mass, axes);

    const bool same_side = previous_angle * angle > 1e-4f;
    persistent_time = same_side ? std::min(persistent_time + input.dt, section.persistent_steering_time) : 0.0f;
    previous_angle = angle;
    wheel_angle = angle * radians_per_degree;

    drag = 0;
    if (!input.sliding && forward_mph > 0) {
        drag = input.drag_amount * std::abs(steer) *
               section.time_steering_to_steering_drag_scale_curve.eval(input.steer_time) *
               section.speed_to_max_steering_drag_curve.eval(input.speed_mph);
        result.drag = axes.z * (-drag_scale * drag);
    }
    return result;
}

namespace steering {

float target_angle(const Curve& additional_angle, float grip, float inverse_mass, float divisor, float speed_mph,
                   float boost_gain, float boost) {
    const float turn = std::clamp(grip * inverse_mass / std::max(0.1f, divisor), 0.0f, 1.0f);
    const float angle = x87::atan2_deg(turn, 1) + additional_angle.eval(speed_mph);
    return speed_mph > boost_speed_mph ? angle + boost_gain * boost : angle;
}

namespace {

// What is left of a hit after `time` seconds: all of it for a while, then less and less.
float remaining(const settings::Steering& section, float time) {
    if (time <= section.hold_time) return 1;
    return section.decay_time > 0 ? x87::exp(-(time - section.hold_time) / section.decay_time) : 0.0f;
}

// The tuned effect of a hit from straight behind (-90 degrees) over the side (0) to straight ahead (90).
float azimuth_effect(const settings::Steering& section, float azimuth) {
    const float effects[] = {section.hit_at_rear, section.hit_at_60_deg_rear,       section.hit_at_30_deg_side_rear,
                             section.hit_at_side, section.hit_at_30_deg_side_front, section.hit_at_60_deg_front,
                             section.hit_at_front};
    const float position = std::clamp((azimuth + 90) * 0.033333335f, 0.0f, 6.0f);
    const int band = std::min(qv_base::to_int<int>(position), 5);
    return mix(effects[band], effects[band + 1], position - static_cast<float>(band));
}

// Who is lighter is nudged more. With an effect of 1 this is the share of the momentum between the two, times 2.
float mass_effect(const settings::Steering& section, float own_inverse_mass, float other_inverse_mass) {
    const float k = section.mass_difference_effect;
    const float lighter = own_inverse_mass / other_inverse_mass;  // times lighter than the other
    const float counted = lighter >= 1 ? (lighter - 1) * k + 1 : 1 / ((1 / lighter - 1) * k + 1);
    return 2 * counted / (counted + 1);
}

}  // namespace

std::optional<SteeringResult::Nudge> nudge(const settings::Steering& section, float& wheel_angle, const SideHit& hit,
                                           float inverse_mass, const Axes& axes) {
    if (section.total_multiplier == 0) return std::nullopt;

    // Positive pushes towards +x.
    float effect = remaining(section, hit.since_right) - remaining(section, hit.since_left);
    if (std::abs(effect) <= 0.01f) return std::nullopt;

    float speed_effect = section.effect_without_collision_speed;
    float persistence_effect = section.effect_without_persistent_steering;
    if (hit.driver) {
        const float speed = std::abs(hit.driver->lateral_speed);
        speed_effect = speed > section.max_effect_collision_speed
                           ? section.effect_with_max_collision_speed
                           : mix(section.effect_without_collision_speed, section.effect_with_max_collision_speed,
                                 ratio(speed, section.max_effect_collision_speed));
        if (hit.driver->steer_direction * effect <= 0) {
            persistence_effect =
                mix(section.effect_without_persistent_steering, section.effect_with_persistent_steering,
                    ratio(hit.driver->persistent_steer, section.persistent_steering_time));
        }
    }

    const float other_inverse_mass = hit.other_inverse_mass.value_or(inverse_mass);
    if (inverse_mass * other_inverse_mass == 0) return std::nullopt;

    effect *= azimuth_effect(section, x87::atan2_deg(hit.longitudinal, std::abs(hit.lateral))) * persistence_effect *
              section.total_multiplier * mass_effect(section, inverse_mass, other_inverse_mass) * speed_effect;

    wheel_angle -= section.steer_away_angle * effect;
    return SteeringResult::Nudge{
        .linear_velocity = axes.x * (section.kick_away_speed * effect),
        .angular_velocity = axes.y * (section.spin_away_rate * effect),
        .offset = axes.x * (section.reposition_away * effect),
        .angle = section.rotate_away * effect,
    };
}

}  // namespace steering

}  // namespace qv_vehicle
