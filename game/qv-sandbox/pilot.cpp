/*
 * Drives one AI car, step by step. `think` passes the car's motion through the planner, which
 * knows the route, the follower, which picks an aim and a speed, and the driver, which turns these
 * into steering and pedals; at its end `watch` notes whether the car is stuck or has fallen.
 * `unstick` acts on these notes and starts planner and follower afresh at a new place. motion_of
 * and body_of translate a physics car into what the pilots take in.
 */
#include "qv-sandbox/pilot.hpp"

#include <algorithm>
#include <cmath>

#include "qv-driving/orientation.hpp"
#include "qv-math/units.hpp"

namespace qv_sandbox {

using qv_math::V3;

namespace {

// Time is counted by calls, not by a clock. Calling `think` at another rate would distort the
// planning as well as the time a car counts as stuck.
constexpr float dt = 1.0f / 30;  // s between two steps
constexpr float top_mph = 100;

}  // namespace

CarControls Pilot::think(AiShared& shared, const CarMotion& car, const std::optional<qv_ai::RaceProgress>& race,
                         const qv_ai::Traffic& traffic, float race_distance) {
    const qv_ai::Lane& lane = shared.lane;
    const qv_ai::DifficultySetting& difficulty = shared.difficulty();
    // If one of the three is lacking, the skill of the last step stays, not the one from the
    // start.
    if (script_ && race && shared.scripts_on) skill_ = script_->tick(race, shared.skill_settings).skill;

    if (planner_.route().empty()) planner_.init(lane, car.origin, seed_);
    // The offset comes from the position of the previous step, before the planner moves on.
    // Without a valid position it is 0, the racing line itself.
    const auto before = planner_.valid_position(lane);
    desired_offset_ = before ? lane.desired_offset(*before) : 0;
    planner_.update(
        lane, {.dt = dt, .position = car.origin, .velocity = car.velocity, .forward = car.forward, .skill = skill_},
        shared.random, difficulty.replan_delay_skill_0, difficulty.replan_delay_skill_1);

    const float mph = length(car.velocity) * qv_math::mph_per_mps;
    const qv_ai::FollowCar follow_car = {.start_distance = shared.start_distance,
                                         .footprint = car.footprint,
                                         .position = car.origin,
                                         .forward = car.forward,
                                         .mph = mph,
                                         .skill = skill_,
                                         .top_mph = top_mph,
                                         .race_distance = race_distance};
    follow_ = follower_.update(lane, planner_.route(), planner_.valid_position(lane), follow_car, shared.follow_params,
                               desired_offset_, traffic);

    // At a multiplier of 0.9, a target of 80 mph becomes 72. `follow_` keeps the unscaled 80, so
    // what `follow` shows may differ from what the driver is asked for.
    const float wanted_mph =
        shared.no_speed_multiplier ? follow_->mph : follow_->mph * difficulty.speed_multiplier_at(skill_);
    const qv_ai::DriveCar drive_car = {.position = car.origin,
                                       .heading = car.forward,
                                       .dt = dt,
                                       .yaw_rate = car.yaw_rate,
                                       .mph = mph,
                                       .forward_speed = dot(car.velocity, car.forward),
                                       .top_mph = top_mph};
    // The last steering goes back in with each step, which is why it is stored and must be cleared
    // when the car is moved.
    const qv_ai::DriveControls drive = driver_.drive(drive_car, {.aim = follow_->aim, .mph = wanted_mph}, last_steer_);
    last_steer_ = drive.steering;
    controls_ = {.steer = drive.steering, .throttle = drive.throttle, .brake = drive.brake};

    // Comes after the planner's update, so that the car is compared with the road at its present
    // position.
    watch(lane, car.origin);
    return controls_;
}

// Notes whether the car gets on.
void Pilot::watch(const qv_ai::Lane& lane, const V3& origin) {
    constexpr float moved2 = 4, deepest_fall = 25;  // m2, m
    if (!anchor_) anchor_ = origin;
    // Both sides are squared: 2.1 m give 4.41, which is enough. The distance counts from the
    // anchor, not from the last step, so a car that rocks to and fro within 2 m still gathers
    // stuck time.
    if (length_squared(origin - *anchor_) >= moved2) {
        anchor_ = origin;
        stuck_time_ = 0;
    } else {
        stuck_time_ += dt;
    }
    const auto position = planner_.valid_position(lane);
    // With the road at 40 and the car at 14, the difference of 26 m counts as fallen. It is worked
    // out anew at each step, and without a valid position it is false.
    fallen_ = position && lane.world(*position).y - origin.y > deepest_fall;
}

std::optional<RespawnOrder> Pilot::unstick(const AiShared& shared, const V3& origin) {
    constexpr float patience = 2;                             // s
    constexpr float ahead = 15, to_look_at = 5, drop = 0.5f;  // m
    if (!(stuck_time_ > patience) && !fallen_) return {};
    // Cleared before the position is tested: if there is none, no order is given and the 2 s start
    // over. Without an anchor, the next `watch` takes the car's place as the new one.
    stuck_time_ = 0;
    anchor_.reset();
    fallen_ = false;

    const qv_ai::Lane& lane = shared.lane;
    auto position = planner_.valid_position(lane);
    if (!position) return {};
    // Beside the road, within a sharp bend, the car may be taken to stand kilometres before or behind its link.
    position->along = std::clamp(position->along, 0.0f, 1.0f);
    lane.set_offset(*position, 1, 0);
    // The new place lies 15 m along the route. The second advance, 5 m further, only serves to
    // find the direction of the road there.
    lane.advance(*position, ahead, planner_.route());
    V3 place = lane.world(*position);
    lane.advance(*position, to_look_at, planner_.route());
    const V3 way = lane.world(*position) - place;

    // Never below where the car is: it may be stuck under something that lies on the road.
    place.y += drop;
    // With the road at 10, a car at 4 is put at 10.5, and a car at 13 stays at 13.
    if (origin.y > place.y) place.y = origin.y;

    // The old route was needed for the advances above, so the planner may only be replaced now.
    planner_ = {};
    planner_.init(lane, place, seed_);
    follower_ = {};
    last_steer_ = 0;
    // The height is taken out of the direction, so the car is put down level even on a slope.
    return RespawnOrder{place, qv_driving::frame_from_forward_up({way.x, 0, way.z}, {0, 1, 0})};
}

CarMotion pilot::motion_of(const qv_physics::World& world, const qv_driving::Car& car) {
    const qv_physics::Body& body = world.body(car.body());
    const V3 &centre = car.center_of_mass(), &half = car.spec().hull_half_extents;
    return {.origin = car.origin(world),
            .velocity = body.linear_velocity,
            .forward = body.transform.q.rotate({0, 0, 1}),
            .yaw_rate = body.angular_velocity.y,
            .footprint = {-centre.x - half.x, -centre.x + half.x, -centre.z - half.z, -centre.z + half.z}};
}

qv_ai::ObstacleSource pilot::body_of(const qv_physics::World& world, const qv_driving::Car& car, std::uint32_t racer) {
    constexpr float clearance = 0.25f;  // m below the box
    const qv_math::Tf& placed = world.body(car.body()).transform;
    const V3 &centre = car.center_of_mass(), &half = car.spec().hull_half_extents;
    // The box is given relative to the body's position, so the centre of mass is subtracted on
    // each axis. Upwards it begins at the clearance instead of being centred: with a half height
    // of 0.6 and a centre at 0.5 it reaches from -0.25 to 0.95.
    return {.id = racer,
            .position = placed.p,
            .axes = {placed.q.rotate({1, 0, 0}), placed.q.rotate({0, 1, 0}), placed.q.rotate({0, 0, 1})},
            .box = {{-centre.x - half.x, clearance - centre.y, -centre.z - half.z},
                    {-centre.x + half.x, clearance + 2 * half.y - centre.y, -centre.z + half.z}}};
}

}  // namespace qv_sandbox
