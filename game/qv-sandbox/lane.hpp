#pragma once

#include <expected>
#include <string>
#include <vector>

#include "qv-ai/lane.hpp"
#include "qv-level/track.hpp"
#include "qv-physics/world.hpp"

// The road as the AI drivers see it, out of a subtrack's route network.
namespace qv_sandbox::lane {

// Refuses a network whose parts name what is not there: the drivers trust every index.
std::expected<qv_ai::Lane, std::string> lane_from_lip(const qv_level::track::Lip& network);

struct Segment {
    qv_math::V3 start, end;
};

// The middle of all links whose section is open.
std::vector<Segment> open_racing_line(const qv_ai::Lane& lane);

// The places along it, every 3 m, below which there is no ground.
std::vector<qv_math::V3> racing_line_gaps(const qv_physics::World& world, const std::vector<Segment>& line);

}  // namespace qv_sandbox::lane
