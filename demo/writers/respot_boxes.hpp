#pragma once

#include <string>
#include <vector>

#include "writers/level_collision.hpp"

namespace demo {

// A box from which the game takes cars back to the road.
struct RespotBox {
    std::string name;
    Point center;
    Point half_extents;
    bool force_crash = false;  // the car is wrecked first
};

// The level's respot box file.
Bytes respot_boxes(const std::vector<RespotBox>& boxes);

}  // namespace demo
