#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "qv-driving/car_spec.hpp"
#include "qv-driving/chassis_feed.hpp"
#include "qv-driving/material_map.hpp"
#include "qv-physics/world.hpp"
#include "qv-rewind/vehicle.hpp"
#include "qv-vehicle/sim.hpp"

namespace qv_driving {

using CarControls = qv_vehicle::Controls;

// What a tick tells of the car.
struct CarStatus {
    int grounded_wheels = 0;
    std::array<bool, 4> rays_hit{}, grounded{};  // by wheel. Some ground is met that no wheel can stand on
    std::array<float, 4> suspension_lengths{};   // m, from each hub down to the middle of its wheel
    float mph = 0, forward_mph = 0;
    float steering_angle = 0;  // radians, of the front wheels; positive is the driver's right
    qv_vehicle::AirState air_state{};
    qv_vehicle::RestEvent rest{};
    qv_vehicle::CollisionReport collision;
};

// What a car did at one moment, all but its place: enough to let it drive on from there as it did then.
struct DrivingMoment {
    qv_physics::V3 linear_velocity, angular_velocity;
    qv_physics::V3 center_of_mass;  // car frame
    std::optional<float> gravity;   // m/s2, the car's own
    qv_vehicle::VehicleState state;
    std::optional<qv_vehicle::CrashState> crash;
};

// A car that drives in a world: its body there, and the vehicle model that moves it. The body stays in the world for as
// long as the world lives.
class Car {
public:
    // `position` is where the car's origin goes. The car must be able to drive.
    static Car spawn(qv_physics::World& world, CarSpec spec, const qv_math::V3& position,
                     const qv_math::Quat& orientation);

    // Once per tick, after the world's step.
    CarStatus update(qv_physics::World& world, const CarControls& controls, const MaterialMap& materials);

    // The same in a race that plays crashes.
    CarStatus update_with_crash(qv_physics::World& world, const CarControls& controls, const MaterialMap& materials,
                                qv_vehicle::CrashRandom& random);

    // Puts the car there, at a standstill and in one piece.
    void respawn(qv_physics::World& world, const qv_math::V3& position, const qv_math::Quat& orientation);

    // Ends its crash where it is: from now on it drives, if it stands on its wheels.
    void reset_mode(qv_physics::World& world);

    // Note a moment, and put the car back to it with its origin where it was then. Winding back is no tick: the car's
    // model stands still while its past is shown.
    DrivingMoment moment(const qv_physics::World& world) const;
    void wind_back(qv_physics::World& world, const qv_physics::Tf& origin, const DrivingMoment& moment);

    void enable_crash(std::shared_ptr<const qv_vehicle::CrashConfig> config);

    // Lets the car answer its contacts itself. To be called once.
    void enable_contacts(qv_physics::World& world);
    std::vector<SparkRecord> take_sparks();

    // Notes where the car is, as one of the frame's poses.
    void capture(const qv_physics::World& world, std::size_t pose, qv_rewind::VehicleFrame& frame) const;

    // Also drops contacts that the hull's filter refuses now, though the world has already pushed the car. Off in
    // races.
    bool judging = false;

    qv_math::V3 origin(const qv_physics::World& world) const;
    const qv_math::V3& center_of_mass() const { return center_of_mass_; }  // from the origin, car frame
    qv_physics::BodyId body() const { return body_; }
    const CarSpec& spec() const { return spec_; }
    qv_vehicle::VehicleSim& sim() { return sim_; }
    const qv_vehicle::VehicleSim& sim() const { return sim_; }

private:
    explicit Car(CarSpec spec) : spec_(std::move(spec)), sim_(spec_.settings) { touching_.reserve(64); }

    CarStatus run(qv_physics::World& world, const CarControls& controls, const MaterialMap& materials,
                  qv_vehicle::CrashRandom* random);
    void thaw(qv_physics::World& world) const;
    void take_contacts(const qv_physics::World& world);
    qv_vehicle::WheelHits cast_suspension_rays(const qv_physics::World& world, const MaterialMap& materials) const;
    std::array<qv_vehicle::ClearanceRay, 4> cast_clearance_rays(const qv_physics::World& world,
                                                                const qv_vehicle::WheelHits& hits) const;
    void tell_listener(const qv_physics::World& world);
    qv_math::Aabb wheels_reach() const;

    CarSpec spec_;
    qv_vehicle::VehicleSim sim_;
    qv_physics::BodyId body_ = 0;
    qv_physics::PhantomId phantom_ = 0;               // knows what the wheels can meet
    qv_math::V3 center_of_mass_;                      // car frame; a crash moves it
    std::shared_ptr<ChassisRecord> record_;           // shared with the contact listener, when there is one
    std::vector<qv_physics::ContactEvent> touching_;  // kept so that no tick allocates
};

}  // namespace qv_driving
