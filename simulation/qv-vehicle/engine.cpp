#include "qv-vehicle/engine.hpp"

#include <algorithm>
#include <cmath>

#include "qv-vehicle/units.hpp"

namespace qv_vehicle {

static constexpr float crawling = 5 * mps_per_mph;  // m/s

EngineInput engine::gather(const RigidBodyView& body, const std::array<Wheel, 4>& wheels, const V3& rear_axle) {
    const Axes axes = body.rotation_columns();
    EngineInput input;
    input.wheel_speed = (wheels[2].spin + wheels[3].spin) * 0.5f;
    input.wheel_slip = (wheels[2].slip_speed + wheels[3].slip_speed) * 0.5f;
    input.forward_speed = dot(body.linear_velocity(), axes.z);
    input.rear_slip = dot(body.velocity_at(rear_axle), axes.x);
    return input;
}

// The acceleration at full throttle, in mph per second. Where the rear steps out the engine follows a curve of its own,
// unless the driver steers against it or something has just upset the car.
static float full_acceleration(EngineState& engine, const settings::Engine& settings, const EngineInput& input,
                               float speed) {
    constexpr float upset_time = 2;  // s
    const float normal = settings.acceleration_vs_speed.eval(speed);
    engine.skid_ratio = 0;
    if (input.steer * input.rear_slip < 0 || input.collision_time < upset_time || input.all_down_time < upset_time)
        return normal;
    engine.skid_ratio = settings.rear_slip_to_apply_skid_accel_curve.eval(std::abs(input.rear_slip));
    return normal + (settings.skid_acceleration_vs_speed.eval(speed) - normal) * engine.skid_ratio;
}

static float wanted_acceleration(EngineState& engine, const settings::Engine& settings, const EngineInput& input) {
    const float speed = ratio(input.wheel_speed * mph_per_mps, engine.speed_divisor);
    float full = full_acceleration(engine, settings, input, speed);
    const float engine_brake = settings.engine_braking_vs_speed.eval(std::abs(speed));

    // Standing on the brake puts the reverse gear in. The brake pedal then drives until the throttle is touched. With
    // the handbrake on the driver wants to stand.
    float pedal = input.throttle;
    if (input.handbrake) {
        engine.reversing = false;
    } else if (!engine.reversing) {
        engine.reversing = input.throttle < 0.05f && input.forward_speed < 0.05f && input.brake > 0.1f;
    } else if (input.throttle > 0) {
        engine.reversing = false;
    } else {
        full = -settings.reversing_vs_speed.eval(std::abs(speed));
        pedal = input.brake;
    }

    // The first fifth of the pedal's way lets the engine brake go, the rest drives.
    constexpr float idle = 0.2f;
    const float accelerating = std::min(1.0f, (pedal - idle) / (1 - idle)) * full;
    const float braking = std::min(1.0f, 1 - pedal / idle) * (input.forward_speed < 0 ? engine_brake : -engine_brake);
    return (pedal >= idle ? accelerating : braking) * mps_per_mph;
}

// Less drive for spinning wheels, above all where the car is finding its feet again.
static float controlled_traction(const settings::Engine& settings, const EngineInput& input) {
    const bool drift_over = input.drift_exit_time > 0;
    float factor = 1;
    if ((drift_over && input.drift_exit_time < settings.time_to_stabalise_drift_exit) ||
        input.collision_time < settings.time_to_stabalise_collision ||
        input.all_down_time < settings.time_to_stabalise_jump_landing)
        factor = settings.stabalise_wheel_spin_traction_control_curve.eval(input.wheel_slip);
    if (drift_over)
        factor = std::min(factor, settings.standard_driving_wheel_spin_traction_control_curve.eval(input.wheel_slip));
    return factor;
}

// Letting the throttle go in a bend and slamming it again soon enough switches the hammer on.
static void update_hammer(EngineState& engine, const settings::Engine& settings, const EngineInput& input) {
    constexpr float bend = 0.7f;
    const bool floored = input.throttle >= 1 && !engine.reversing;
    const bool in_bend = std::abs(input.steer) > bend;

    if (engine.hammer_on) {
        engine.hammer_on = in_bend && floored;
        return;
    }
    if (input.throttle < settings.threshold_for_letting_off) {
        engine.hammer_timer = 0;
        return;
    }
    engine.hammer_timer += input.dt;
    engine.hammer_on = in_bend && floored && input.hammer_allowed && engine.hammer_timer < settings.time_to_hammer_on;
}

void EngineState::update(const settings::Engine& settings, const EngineInput& input, CarBody& body) {
    drive_acceleration = wanted_acceleration(*this, settings, input);
    traction_factor = controlled_traction(settings, input);

    const V3 up = body.rotation_columns().y;
    const float yaw_rate = dot(body.angular_velocity(), up);
    const float steer = std::abs(input.steer);

    update_hammer(*this, settings, input);
    extra_grip = hammer_on ? settings.extra_hammer_on_steering_grip : 0;
    hammer_torque = hammer_on ? settings.hammer_on_engine_torque : 0;
    if (hammer_on) {
        const float still_to_turn = 1 - std::min(1.0f, std::abs(yaw_rate) * 0.5f);
        body.apply_torque(input.dt, up * (still_to_turn * settings.hammer_on_yaw_torque * -input.steer));
    }

    if (steer > 0.9f && input.throttle < settings.gas_threshold) {
        gas_charge = std::min(1.0f, gas_charge + settings.increment * input.dt);
    } else {
        const float threshold = settings.gas_threshold;
        const float gas = std::clamp(ratio(input.throttle - threshold, 1 - threshold), 0.0f, 1.0f);
        if (gas_charge > 0 && std::abs(yaw_rate) < settings.max_yaw)
            body.apply_torque(input.dt, up * (settings.torque * gas_charge * gas * (yaw_rate < 0 ? -1.0f : 1.0f)));
        gas_charge = std::max(0.0f, gas_charge - settings.decrement * input.dt);
    }

    const bool braking = input.brake > 0.1f;
    const bool braking_in_bend = !reversing && braking && steer > 0.1f && input.forward_speed > crawling;
    const bool burning_out =  // both pedals at a crawl, which driven front wheels would turn into a start
        braking && input.throttle > 0.1f && input.forward_speed < crawling && settings.front_wheel_power > 0;
    if (input.hold || braking_in_bend || burning_out) drive_acceleration = 0;
}

}  // namespace qv_vehicle
