/*
 * Turns the state of a simulated car into what the cameras and the picture take in. Nothing is
 * kept between calls, so a result is as old as the tick that it was read after. The camera's part
 * comes from the body in the physics world and the simulation's last snapshot, the wheels and the
 * lean from the simulation alone, in the car's own frame.
 */
#include "qv-sandbox/car_view.hpp"

#include "qv-camera/math.hpp"
#include "qv-sandbox/pilot.hpp"

namespace qv_sandbox::car_view {

qv_camera::ChaseTarget subject(const qv_physics::World& world, const qv_driving::Car& car) {
    constexpr float jump = 0.2f;  // s; shorter hops do not move the cameras
    const qv_physics::Body& body = world.body(car.body());
    const auto axes = qv_vehicle::Axes::of(body.transform.q);
    const qv_vehicle::VehicleSim& sim = car.sim();
    const qv_vehicle::Snapshot& motion = sim.snapshot;
    // Air time passes whole or not at all: a hop of 0.15 s reads as 0, one of 0.3 s as 0.3 and not
    // 0.1.
    return {
        .position = body.transform.p,
        .right = axes.x,
        .up = axes.y,
        .forward = axes.z,
        .velocity = body.linear_velocity,
        .spin = body.angular_velocity,
        .local_velocity = axes.to_local(body.linear_velocity),
        .ground_normal = motion.ground.y,
        .slope_sine = motion.ground.z.y,
        .slip_angle = motion.slip_angle,
        .slip_degrees = motion.slip_angle * qv_camera::degrees_per_radian,
        .air_time = sim.air.air_time > jump ? sim.air.air_time : 0,
        .drift_time = std::max(0.0f, sim.drift.timer),
        .drifting = sim.drift.timer > 0,
    };
}

// The box that the other drivers keep clear of.
qv_camera::Chassis chassis(const qv_physics::World& world, const qv_driving::Car& car) {
    const qv_ai::ObstacleSource hull = pilot::body_of(world, car, 0);
    return {hull.position, hull.axes[0], hull.axes[1], hull.axes[2], hull.box.min, hull.box.max};
}

std::array<WheelView, 4> wheels(const qv_driving::Car& car) {
    constexpr std::size_t rolls_like[] = {0, 1, 3, 2};  // the rear wheels show each other's rotation
    const qv_vehicle::VehicleSim& sim = car.sim();
    std::array<WheelView, 4> views;
    for (std::size_t i = 0; i < views.size(); ++i) {
        // Wheels 0 and 1 are the steered front pair.
        const bool front = i < 2;
        const qv_vehicle::SuspendedWheel& wheel = sim.suspension.wheels[i];
        views[i].position = wheel.mount - qv_math::V3{0, wheel.length, 0};
        views[i].steering = front ? sim.steering.wheel_angle : 0;
        // Distance over radius gives radians: 3 m on a wheel of 0.3 m is 10. The distance is
        // swapped at the rear, the radius is not.
        views[i].rotation =
            sim.wheels[rolls_like[i]].rolled / sim.settings->suspension.axle(static_cast<int>(i)).wheel_radius;
    }
    return views;
}

qv_math::Tf lean(const qv_driving::Car& car) {
    const qv_math::M3& body = car.sim().body_roll.matrix;
    return {qv_camera::math::from_basis({body.col(0), body.col(1), body.col(2)}), {}};
}

}  // namespace qv_sandbox::car_view
