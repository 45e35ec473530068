/*
 * Provides a car with simple settings and a loop that drives it on a level road, so that vehicle
 * code can be tested without a physics engine. The settings, hub positions and body describe the
 * same car and have to be changed together. RoadTest::tick moves the body first, then runs
 * suspension, engine, brakes and tyres in that order, each on what the earlier ones left in the
 * body and the shared states. Tests set the pedals and the steering angle, call run and read the
 * members.
 */
#pragma once

#include "qv-vehicle/drive.hpp"
#include "qv-vehicle/engine.hpp"
#include "qv-vehicle/suspension.hpp"

namespace qv_vehicle {

// A curve of one value, whose answer does not depend on where it is read; expected results can use
// the value directly.
inline Curve flat(float value) {
    return Curve({value}, 1, 1);
}

// A plain car with round numbers: 1500 kg, rear drive, springs of 100 /s² that are 0.4 m long at rest.
inline VehicleSettings test_car_settings() {
    VehicleSettings settings;
    settings.chassis.mass = 1500;
    // The same height as body.offset in test_car_body.
    settings.chassis.com = {0, 0.5f, 0};

    settings.suspension.wheel_ray_cast_disallow_cos_angle = 0.3f;
    settings::Suspension::Axle axle;
    axle.suspension_spring_length = 0.4f;
    axle.wheel_radius = 0.35f;
    axle.raycast_normal_clipping_angle = 0.1f;
    axle.max_suspension_velocity = 5;
    // Equal to the spring's rest length, so a fully extended spring does not push.
    axle.max_suspension_length = 0.4f;
    axle.max_graphical_suspension_lengths = 0.35f;
    axle.suspension_force_vs_extension = flat(100);
    axle.suspension_relax_vs_susp_velocity = flat(5);
    settings.suspension.front_axle = settings.suspension.rear_axle = axle;

    WheelParams wheel;
    wheel.wheel_inertia = 100;
    wheel.long_adhesive_limit = wheel.lat_adhesive_limit = 1;
    wheel.long_slip_ratio_to_grip_curve = wheel.lat_slip_angle_to_grip_curve = flat(1);
    wheel.vertical_load_to_lateral_force = flat(20000);
    settings.front_wheels = settings.rear_wheels = wheel;

    settings.engine.acceleration_vs_speed = Curve({15, 15, 15, 0}, 150, 1);
    settings.engine.engine_braking_vs_speed = Curve({0, 3, 3}, 100, 1);
    settings.engine.reversing_vs_speed = Curve({8, 0}, 30, 1);
    // The front share is not set here; this makes it the rear drive named above.
    settings.engine.rear_wheel_power = 1;
    settings.engine.standard_driving_wheel_spin_traction_control_curve = flat(1);
    settings.engine.stabalise_wheel_spin_traction_control_curve = flat(1);
    settings.brake.braking_vs_speed = flat(30);
    settings.brake.front_axle_brake_percent = 0.6f;
    return settings;
}

// Front pair first, then the rear, in the order of the wheel arrays. The height equals the wheel
// radius, so wheels at their hubs just touch a road at height 0.
inline constexpr std::array<V3, 4> test_car_hubs{
    {{0.8f, 0.35f, 1.3f}, {-0.8f, 0.35f, 1.3f}, {0.8f, 0.35f, -1.3f}, {-0.8f, 0.35f, -1.3f}}};

inline SimpleBody test_car_body() {
    SimpleBody body;
    body.offset = {0, 0.5f, 0};
    body.set_position({0, 0, 0});
    // Has to match chassis.mass, since settings and body each hold the mass.
    body.inv_mass = 1 / 1500.0f;
    body.inv_inertia = {1 / 2180.0f, 1 / 2405.0f, 1 / 585.0f};
    return body;
}

inline SimpleBody moving_car(const V3& velocity) {
    SimpleBody body = test_car_body();
    body.velocity = velocity;
    return body;
}

// What the wheels' rays meet on an endless level road at height 0.
inline WheelHits hits_on_level_road(const SuspensionState& suspension) {
    WheelHits hits;
    for (int i = 0; i < 4; ++i) {
        const SuspendedWheel& wheel = suspension.wheels[i];
        // Where the ray crosses height 0: from 0.6 to -0.15 it is 0.6 / 0.75 = 0.8. A level ray
        // divides by zero, and the infinity or NaN fails the range test, which leaves the hit at
        // its default.
        const float fraction = wheel.ray_start.y / (wheel.ray_start.y - wheel.ray_end.y);
        if (fraction >= 0 && fraction <= 1)
            hits[i] = WheelHit{.fraction = fraction, .normal = {0, 1, 0}, .filter_info = 9, .material = 1};
    }
    return hits;
}

// The test car on that road, without a physics world and without driving aids.
struct RoadTest {
    static constexpr float dt = 1 / 60.0f;

    VehicleSettings settings = test_car_settings();
    SimpleBody body = test_car_body();
    SuspensionState suspension;
    EngineState engine;
    std::array<Wheel, 4> wheels;

    float throttle = 0, brake = 0;
    float steering_angle = 0;  // of the front wheels

    RoadTest() { suspension.set_hubs(settings.suspension, test_car_hubs); }

    void tick() {
        // Gravity comes before the move, so this tick's position already uses the new velocity.
        body.velocity.y -= 9.81f * dt;
        body.position += body.velocity * dt;
        body.set_orientation(body.rotation.integrate(body.spin, dt));

        // Places the rays for the moved body; the hits in the next call are worked out from them.
        suspension.prepare(settings.suspension, body);
        suspension.update(settings.suspension, body, hits_on_level_road(suspension), {.dt = dt});

        // The wheels still hold the spin of the last tick, as drive::run changes them at the end.
        EngineInput pedals = engine::gather(body, wheels, body.center_of_mass());
        pedals.dt = dt;
        pedals.throttle = throttle;
        pedals.brake = brake;
        engine.update(settings.engine, pedals, body);
        const BrakeResult braking = brake::update(settings.brake, {.throttle = throttle,
                                                                   .brake = brake,
                                                                   .velocity = body.velocity,
                                                                   .up = body.rotation_columns().y,
                                                                   .forward_speed = pedals.forward_speed,
                                                                   .reversing = engine.reversing});
        // Set before the tyres run, so that they measure their slip against the held velocity.
        if (braking.held_velocity) body.set_linear_velocity(*braking.held_velocity);

        DriveInput drive;
        drive.dt = dt;
        const float acceleration = engine.drive_acceleration * engine.traction_factor;
        drive.acceleration = {.front = acceleration * settings.engine.front_wheel_power,
                              .rear = acceleration * settings.engine.rear_wheel_power};
        drive.brake_deceleration = braking.deceleration;
        drive.steering_angle = steering_angle;
        // A wheel in the air gets no grip and thus no friction.
        for (int i = 0; i < 4; ++i) drive.grip[i] = suspension.wheels[i].grounded ? 1 : 0;
        drive::run(wheels, settings.front_wheels, settings.rear_wheels, body, suspension, drive);
    }

    void run(float seconds) {
        // Half a tick of margin absorbs the rounding that adds up in `t`: 10 s are 600 ticks, not
        // 601.
        for (float t = 0; t < seconds - dt / 2; t += dt) tick();
    }
};

}  // namespace qv_vehicle
