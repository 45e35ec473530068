#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "qv-ai/control.hpp"
#include "qv-ai/lane.hpp"
#include "qv-ai/planner.hpp"
#include "qv-ai/racing.hpp"
#include "qv-ai/skill.hpp"
#include "qv-driving/car.hpp"

namespace qv_sandbox {

using qv_driving::CarControls;

// What the AI drivers of a race have in common.
struct AiShared {
    qv_ai::Lane lane;
    std::vector<qv_ai::Index> closed_sections;  // because there is no ground below them
    qv_ai::FollowParams follow_params;
    qv_ai::SkillSettings skill_settings;
    qv_ai::Random random;              // every step of every driver draws from it
    float start_distance = 200;        // m in which they keep the side of the road that they started on
    bool scripts_on = true;            // skills follow the race
    bool no_speed_multiplier = false;  // the difficulty does not slow them down

    const qv_ai::DifficultySetting& difficulty() const { return skill_settings.difficulty; }
};

// Where a car is put back on the road.
struct RespawnOrder {
    qv_math::V3 position;  // of its origin
    qv_math::Quat orientation;
};

// What a driver feels of his car.
struct CarMotion {
    qv_math::V3 origin;
    qv_math::V3 velocity;        // m/s
    qv_math::V3 forward;         // unit
    float yaw_rate = 0;          // rad/s about the y axis
    qv_ai::Footprint footprint;  // around the origin
};

// The driver of one car. It thinks at 30 Hz: where the car is on the road, which line and speed it aims for, and what
// follows from that for the wheel and the pedals.
class Pilot {
public:
    // Without a script the skill stays as it is.
    explicit Pilot(float skill, std::optional<qv_ai::DriverScript> script = {}) : script_(script), skill_(skill) {}

    // One step of 1/30 s. Drivers without race information keep their skill.
    CarControls think(AiShared& shared, const CarMotion& car, const std::optional<qv_ai::RaceProgress>& race,
                      const qv_ai::Traffic& traffic, float race_distance);

    // Where to put a car that has not moved for 2 s or that lies far below the road. The pilot begins anew there.
    std::optional<RespawnOrder> unstick(const AiShared& shared, const qv_math::V3& origin);

    const CarControls& controls() const { return controls_; }  // of the last step
    float skill() const { return skill_; }
    float desired_offset() const { return desired_offset_; }  // m from the racing line, positive to the right
    const std::optional<qv_ai::FollowTarget>& follow() const { return follow_; }  // once it has thought
    const qv_ai::Planner& planner() const { return planner_; }

private:
    void watch(const qv_ai::Lane& lane, const qv_math::V3& origin);

    qv_ai::Planner planner_;
    qv_ai::Follower follower_;
    qv_ai::Driver driver_;
    qv_ai::Random seed_;  // plans the route from a new place
    std::optional<qv_ai::DriverScript> script_;
    float skill_;  // 0 to 1

    CarControls controls_;
    std::optional<qv_ai::FollowTarget> follow_;
    float desired_offset_ = 0;
    float last_steer_ = 0;

    std::optional<qv_math::V3> anchor_;  // where the car was last seen moving
    float stuck_time_ = 0;               // s within 2 m of the anchor
    bool fallen_ = false;
};

namespace pilot {

CarMotion motion_of(const qv_physics::World& world, const qv_driving::Car& car);

// The car as the others see it.
qv_ai::ObstacleSource body_of(const qv_physics::World& world, const qv_driving::Car& car, std::uint32_t racer);

}  // namespace pilot

}  // namespace qv_sandbox
