#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numbers>
#include <optional>
#include <stdexcept>
#include <utility>
#include <vector>

#include "qv-math/units.hpp"
#include "qv-sandbox/lane.hpp"
#include "qv-sandbox/pilot.hpp"
#include "writers/route.hpp"

// A road and a car as simple as they can be, for a first look at what the AI drivers do.
namespace qv_sandbox::toy {

using qv_math::V3;

inline constexpr float straight = 300, bend_radius = 80, road_width = 16;  // m

// Two straights along z, joined by half circles. The road begins with a straight; a reversed one bends the other way.
inline std::vector<demo::RoadNode> ring(bool reverse = false) {
    constexpr int on_straight = 30, on_bend = 25;
    constexpr float pi = std::numbers::pi_v<float>;
    const float side = reverse ? -1.0f : 1.0f;
    std::vector<demo::RoadNode> nodes;
    const auto add = [&](float x, float z, float heading) {
        nodes.push_back({.position = {side * x, 0, z}, .heading = side * heading, .width = road_width});
    };
    for (const float way : {1.0f, -1.0f}) {  // there and back
        const float heading = way > 0 ? 0 : pi;
        for (int i = 0; i < on_straight; ++i)
            add(-way * bend_radius, way * straight * (static_cast<float>(i) / on_straight - 0.5f), heading);
        for (int i = 0; i < on_bend; ++i) {
            const float turn = pi * static_cast<float>(i) / on_bend;
            add(-way * bend_radius * std::cos(turn), way * (straight / 2 + bend_radius * std::sin(turn)),
                heading + turn);
        }
    }
    return nodes;
}

struct Car {
    V3 position;
    float heading = 0;  // radians, from +z towards +x
    float speed = 0;    // m/s
    float yaw_rate = 0;

    CarMotion motion() const {
        const V3 forward = {std::sin(heading), 0, std::cos(heading)};
        return {position, forward * speed, forward, yaw_rate, {-1, 1, -2, 2}};
    }

    void drive(const CarControls& controls, float dt) {
        speed += dt * (8 * controls.throttle - 15 * controls.brake - 0.0022f * speed * speed);
        yaw_rate = -controls.steer * std::min(1.0f, 30 / std::max(speed, 1.0f));
        heading += dt * yaw_rate;
        position += motion().forward * (speed * dt);
    }
};

struct Drive {
    bool reverse = false;
    bool parked = false;  // a car stands in the middle of the first straight
    std::uint32_t laps = 3;
    float skill = 0.8f;
};

struct Range {
    float least = 1e9f, most = -1e9f;

    void include(float value) {
        least = std::min(least, value);
        most = std::max(most, value);
    }
};

struct Result {
    std::vector<float> laps;        // s
    Range bend_speeds;              // mph, where the bends are farthest from the straights
    Range lateral;                  // from 0 at the left edge of the road to 1 at the right one
    std::optional<float> distance;  // m, from the middle of the parked car when it was passed
};

inline Result drive(const Drive& drive) {
    constexpr float dt = 1.0f / 30;
    AiShared shared;
    shared.lane =
        lane::lane_from_lip(qv_level::track::parse_lip(demo::route::network(ring(drive.reverse))).value()).value();
    shared.follow_params.corner_speeds = {45, 50, 55};
    const float lap_length = shared.lane.sections[0].length;

    Car car = {.position = shared.lane.world({0, 0.5f, 0})};
    std::vector<qv_ai::ObstacleSource> others;
    if (drive.parked)
        others = {{.id = 1, .position = car.position + V3{0, 0, straight / 2}, .box = {{-1, 0, -2}, {1, 1, 2}}}};

    Result result;
    Range distance_to_parked;
    Pilot pilot(drive.skill);
    float along = 0;  // m of the lap
    std::uint32_t steps = 0;
    while (result.laps.size() < drive.laps) {
        const float raced = lap_length * static_cast<float>(result.laps.size()) + along;
        car.drive(pilot.think(shared, car.motion(), {}, {.cars = others}, raced), dt);
        ++steps;

        const auto link = shared.lane.locate_point(car.position);
        if (!link) throw std::runtime_error("the toy car has left the road");
        const qv_ai::LanePos place = shared.lane.position_on(*link, car.position);
        result.lateral.include(place.lateral);
        if (std::abs(car.position.z) > straight / 2 + 0.8f * bend_radius)
            result.bend_speeds.include(car.speed * qv_math::mph_per_mps);
        if (drive.parked) distance_to_parked.include(length(car.position - others[0].position));

        const float before = std::exchange(along, shared.lane.distance_in_section(place));
        if (along < before - lap_length / 2) {
            result.laps.push_back(dt * static_cast<float>(steps));
            steps = 0;
        }
    }
    if (drive.parked) result.distance = distance_to_parked.least;
    return result;
}

}  // namespace qv_sandbox::toy
