/*
 * Builds a closed track for tests without reading a game file. The eight nodes go through the demo
 * game's route writer, the result is parsed back as a lip, and that is joined to a start line and
 * the distances at the nodes.
 */
#pragma once

#include <cmath>
#include <numbers>
#include <vector>

#include "qv-level/track.hpp"
#include "qv-level/track_logic.hpp"
#include "qv-sandbox/race.hpp"
#include "writers/route.hpp"

namespace qv_sandbox {

// A square of 100 m sides with a node every 50 m, driven through (0, 0, 0), (0, 0, 100), (100, 0, 100), (100, 0, 0).
// The start line lies between the first two nodes.
inline Track square_loop() {
    constexpr float corners[8][2] = {{0, 0}, {0, 50}, {0, 100}, {50, 100}, {100, 100}, {100, 50}, {100, 0}, {50, 0}};
    std::vector<demo::RoadNode> loop;
    for (int i = 0; i < 8; ++i) {
        const auto& [x, z] = corners[i];
        const auto& [next_x, next_z] = corners[(i + 1) % 8];
        // The heading is the angle from +z towards +x to the next node: 0 for (0, 0) to (0, 50), a
        // right angle for (0, 100) to (50, 100). The modulo closes the loop, so the last node
        // looks back at the first.
        loop.push_back({.position = {x, 0, z}, .heading = std::atan2(next_x - x, next_z - z), .width = 20});
    }
    const auto lip = qv_level::track::parse_lip(demo::route::network(loop)).value();
    const qv_level::track::Checkpoint line = {.position = {0, 0, 25},
                                              .normal = {0, 0, 1},
                                              .axes = {{{1, 0, 0}, {0, 1, 0}}},
                                              .size = {0, 10, 5},
                                              .link = 0,
                                              .hit_fraction = 0.5f};
    // One distance for each node, 50 m apart; a change to the corners has to change these and the
    // length as well.
    return Track(line, 400, std::vector<float>{0, 50, 100, 150, 200, 250, 300, 350}, lip);
}

}  // namespace qv_sandbox
