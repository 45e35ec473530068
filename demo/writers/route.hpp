#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "writers/point.hpp"

namespace demo {

// A cross-section of the road.
struct RoadNode {
    Point position;                // of the middle of the road
    float heading;                 // radians: 0 looks along z, a quarter turn along x
    float width;                   // m
    float racing_fraction = 0.5f;  // where the racing line crosses, from 0 at the right edge to 1 at the left one
    float respot_speed = 20;       // of a car that is put back on the road here
    float slope = 0;               // radians: above 0 the road climbs
};

// Which way a heading looks, and what a driver who looks there has on the left and on the right.
Point ahead_of(float heading, float slope = 0);
Point left_of(float heading);
Point right_of(float heading);

// A place on a loop of nodes.
struct RoadPlace {
    std::uint32_t link;  // the stretch from the node of this number to the next
    float fraction;      // of that stretch
};

// A road without branches: the nodes that it runs through, in driving order. Others go on from its last one.
struct RoadSection {
    std::vector<std::uint32_t> nodes;
    float start = 0;  // m along the lap
};

// Roads that fork and meet again. Where one can go several ways, the section that comes first is the first way.
struct Roads {
    std::vector<RoadNode> nodes;
    std::vector<RoadSection> sections;

    Roads(std::vector<RoadNode> all_nodes, std::vector<RoadSection> all_sections)
        : nodes(std::move(all_nodes)), sections(std::move(all_sections)) {}
    Roads(const std::vector<RoadNode>& loop);  // one closed loop, its section 0
};

// The files of a subtrack's route.
namespace route {

// How far along the lap each node lies, and at last the length of the lap.
std::vector<float> distances(const std::vector<RoadNode>& loop);

Bytes network(const Roads& roads);                    // track.lip
Bytes link_origins(const Roads& roads);               // track.linkorigins
Bytes logic_info(const std::vector<RoadNode>& loop);  // track.logicinfo

// track.checkpoints: a gate at the start line, as wide as the road with a margin on both sides.
Bytes start_line(const std::vector<RoadNode>& loop, RoadPlace place);

struct SectionSwitch {
    std::uint16_t section;
    std::string name;
    bool open;
};
Bytes section_switches(const std::vector<SectionSwitch>& switches);  // track.nis

}  // namespace route
}  // namespace demo
