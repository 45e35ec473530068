#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "qv-ai/lane.hpp"
#include "qv-ai/obstacle.hpp"
#include "qv-math/curve.hpp"

namespace qv_ai {

using qv_math::Curve;

// How fast the car takes bends of 20, 40 and 60 m radius.
struct CornerSpeeds {
    float at_20 = 50, at_40 = 100, at_60 = 150;  // mph
};

// How far from the racing line drivers stray, as a fraction of half the road.
struct LineBand {
    float skill_0 = 0.75f, skill_1 = 0;
};

// How the drivers of a race follow their line.
struct FollowParams {
    Curve lookahead = {{5, 10, 20, 30, 40, 40}, 1, 1};        // m beyond the aim sample, by skill
    Curve speed_factor = {{1.5f, 1.275f, 1.1f, 1, 1}, 1, 1};  // of the sample's speed limit, by skill
    std::size_t aim_sample = 4;
    std::size_t off_lane_sample = 15;                        // the aim of a car beside the road
    std::array<float, 3> blend_distances = {30, 17.5f, 15};  // m until the path has reached its lateral target
    CornerSpeeds corner_speeds;
    LineBand band;

    float braking() const { return blend_distances[2]; }  // m/s2: the last distance serves as this, too
};

// A car's footprint around its origin, in metres.
struct Footprint {
    float min_x = 0, max_x = 0, min_z = 0, max_z = 0;
};

// What the follower is told of its car. For the first `start_distance` metres of a race cars keep the place across the
// road that they started in.
struct FollowCar {
    float start_distance = 0;       // m
    std::uint32_t start_count = 0;  // 2 or more: no start distance
    Footprint footprint;
    V3 position;
    V3 forward;
    float mph = 0;
    float skill = 0;            // 0 to 1
    float top_mph = 100;        // never wants to be faster
    float race_distance = 0;    // m driven since the start
    bool no_obstacles = false;  // ignores the other cars
    std::uint8_t blend = 0;     // which of the blend distances
};

struct FollowTarget {
    V3 aim = {1, 1, 1};
    float mph = 0;
    float lateral_target = 0;  // m from the racing line, positive to the right
};

// Lays a path along the road ahead of a car and around the others, and tells where on it to steer for and how fast to
// go. A path is laid anew every few metres.
class Follower {
public:
    struct PathPoint {
        V3 position;
        V3 direction;
    };
    struct Sample {
        V3 position;
        V3 direction;
        float mph = 0;   // speed limit
        float time = 0;  // s from the car
    };

    FollowTarget update(const Lane& lane, Route route, const std::optional<LanePos>& position, const FollowCar& car,
                        const FollowParams& params, float desired_offset, const Traffic& traffic);

    // The parts of the above that others ask for: where across the road to drive, and what to make of the path.
    void compute_lookahead(const Lane& lane, const LanePos& position, const FollowCar& car, const LineBand& band,
                           float desired_offset, const Traffic& traffic);
    V3 aim_point(const LanePos& position, const FollowCar& car, const FollowParams& params) const;
    float dest_speed(const FollowCar& car, const FollowParams& params) const;

    std::span<const PathPoint> path() const { return path_; }
    std::span<const Sample> samples() const { return samples_; }
    std::optional<float> avoidance_offset() const { return avoidance_offset_; }
    std::uint32_t replan_count() const { return replan_count_; }

private:
    // A car that is being passed, and on which side.
    struct Tracked {
        std::uint32_t id = 0;
        bool pass_on_right = true;
    };

    bool must_replan(const FollowCar& car) const;
    void look_at_traffic(const Lane& lane, Route route, const LanePos& position, const FollowCar& car,
                         std::span<const ObstacleSource> cars);
    void choose_free_lane(const Lane& lane, const LanePos& position);
    void lay_path(const Lane& lane, Route route, const LanePos& position, const FollowCar& car, float blend_distance);
    void keep_clear(const Lane& lane, std::size_t row, LanePos& position) const;
    void sample_path(const FollowCar& car);
    void limit_speeds(const FollowCar& car, const CornerSpeeds& corner_speeds);
    void brake_in_time(float top_mph, float braking);

    static constexpr std::size_t advances = 7;  // of the path, 10 m each
    BoundedList<PathPoint, advances + 5> path_;
    std::array<Sample, 25> samples_ = {};  // the path's curve, at least 3 m apart; the car is the first
    Grid grid_;
    static constexpr std::size_t most_cars = 32;  // more than any start grid has places
    BoundedList<Body, most_cars> near_;           // the cars within 100 m
    BoundedList<Tracked, most_cars> tracked_;

    // Metres from the racing line. The second one holds while cars are in the way; the first step makes for the line.
    float lateral_target_ = 0;
    std::optional<float> avoidance_offset_ = 0;
    std::uint32_t replan_count_ = 0;
};

}  // namespace qv_ai
