#pragma once

#include <memory>
#include <optional>

#include "qv-vehicle/aero.hpp"
#include "qv-vehicle/area_effect.hpp"
#include "qv-vehicle/body_roll.hpp"
#include "qv-vehicle/brake.hpp"
#include "qv-vehicle/chassis_contact.hpp"
#include "qv-vehicle/collision.hpp"
#include "qv-vehicle/controls.hpp"
#include "qv-vehicle/crash_machine.hpp"
#include "qv-vehicle/draft.hpp"
#include "qv-vehicle/drift.hpp"
#include "qv-vehicle/engine.hpp"
#include "qv-vehicle/ground.hpp"
#include "qv-vehicle/hull_hits.hpp"
#include "qv-vehicle/hull_response.hpp"
#include "qv-vehicle/in_air.hpp"
#include "qv-vehicle/influence.hpp"
#include "qv-vehicle/low_speed.hpp"
#include "qv-vehicle/rest_lock.hpp"
#include "qv-vehicle/snapshot.hpp"
#include "qv-vehicle/steering.hpp"
#include "qv-vehicle/suspension.hpp"
#include "qv-vehicle/tyre.hpp"
#include "qv-vehicle/weight_transfer.hpp"

namespace qv_vehicle {

// What a car is doing. Putting it back on the road begins with a new one.
struct VehicleState {
    std::uint64_t ticks = 0;
    float time_driven = 0;  // s
    InputTimers input_timers;
    Snapshot snapshot;  // of the body, at the start of the tick
    Air air;
    SuspensionState suspension;
    Ground ground;
    std::array<float, 4> grip{};  // of the surface under each wheel
    std::array<Wheel, 4> wheels;
    bool right_side_first = false;  // of an axle's wheels; in turns, so that the car drives straight ahead

    SteeringState steering;
    EngineState engine;
    BrakeResult braking;
    DriftState drift;
    WeightTransfer weight_transfer;
    BodyRollState body_roll;
    LowSpeed low_speed;
    Draft draft;
    RestLock rest_lock;

    CollisionState collision;
    SideHit side_hit;  // written by races in which drivers push each other aside
    AreaEffect area_effect;
    std::optional<Obstacle> obstacle;  // of this tick
    std::optional<CrashSignal> crash_signal;
    HullHits hull_hits;
    aero::Wind wind;
    float stuck_timer = 0;        // s, for which the car has hardly moved, with too few driven wheels on the ground
    bool stuck = false;           // for longer than anybody would wait
    float since_contact = 99999;  // s, since the hull last touched something
    float since_blocked_ahead = 99999, since_blocked_behind = 99999;  // s, since it was something that stood in the way
    float slipping_past = 0;       // s, for which another car that this one was pushed into still counts as touched
    float high_speed_time = 0;     // s
    float high_speed_effects = 0;  // 0 to 1, how far they have built up

    // As the last tick left the body to the physics world.
    V3 linear_velocity, angular_velocity;
};

// What the crash machine asks of the world. Only a race that plays crashes has it.
struct CrashContext {
    const CornerWorld& world;
    CrashRandom& random;
};

struct StepResult {
    CollisionReport collision;
    RestEvent rest = RestEvent::Crashing;
};

// What the car needs for a tick.
struct VehicleTick {
    CrashBody& body;
    const Controls& controls;
    const WheelHits& hits;                         // along the rays of `suspension`
    const std::array<ClearanceRay, 4>& clearance;  // for wheels whose own ray met nothing
    const CrashContext* crash;                     // null: no hit wrecks the car
    float dt;
};

// The vehicle model of one car. It reads its rigid body and pushes it, once per tick after the physics world's step.
class VehicleSim : public VehicleState {
public:
    std::shared_ptr<const VehicleSettings> settings;
    std::optional<CrashMachine> crash;  // without it no hit wrecks the car
    ChassisContacts contacts;           // of the hull, gathered for the next tick
    bool hold = false;                  // keeps the car where it stands, whatever the driver does
    Influence influence;
    HullFilter hull_filter;
    HullSurfaces hull_surfaces;
    in_air::Aid in_air_aid;
    std::optional<CrashBlow> blow;  // wrecks the car in the next tick

    explicit VehicleSim(std::shared_ptr<const VehicleSettings> car) : settings(std::move(car)) {}

    // Starts anew from where the body stands. Without wheel centres the car gets common ones.
    void place(const RigidBodyView& body, const std::optional<std::array<V3, 4>>& wheel_centres);

    StepResult step(const VehicleTick& tick);

    bool crashing() const { return crash && crash->state.mode != crash_mode::none; }

private:
    StepResult run_stages(const VehicleTick& tick);

    // The stages of a tick, in their order.
    void take_contacts(const VehicleTick& tick);
    void note_blocked_ways(const VehicleTick& tick);
    void run_stranded(const VehicleTick& tick) const;
    void look_for_stuck(float dt);
    void run_crash(const VehicleTick& tick);
    void hold_on_slope(const VehicleTick& tick) const;
    void run_area_effect(const VehicleTick& tick);
    void run_aero(const VehicleTick& tick);
    void run_steering(const VehicleTick& tick);
    void run_body_roll(const VehicleTick& tick);
    void run_suspension(const VehicleTick& tick);
    void run_engine(const VehicleTick& tick);
    void run_brake(const VehicleTick& tick);
    void run_weight_transfer(const VehicleTick& tick);
    void run_drift(const VehicleTick& tick);
    void run_drive(const VehicleTick& tick);
    void run_greased_wall(const VehicleTick& tick) const;
    void run_high_speed_effects(float dt);
    void run_low_speed(const VehicleTick& tick);
    void steady(const VehicleTick& tick) const;
    RestEvent run_rest_lock(const VehicleTick& tick);

    void forget_whole_turns();
    void roll_along(float speed_change);
    float since_drift() const;
    bool sliding() const { return air.state == AirState::Airborne || drift.drifting; }
};

}  // namespace qv_vehicle
