#pragma once

#include <array>
#include <optional>
#include <string_view>
#include <vector>

#include "qv-math/matrix.hpp"
#include "qv-sandbox/car_view.hpp"

namespace qv_sandbox {

// A car as it is drawn.
struct CarPose {
    qv_math::M4 transform;                           // from the car's origin and axes into the world
    std::optional<std::array<WheelView, 4>> wheels;  // in the car frame; none before the first tick
    qv_math::M4 lean;                                // of the body on its wheels, in the car frame
};

struct PostWeight {
    std::string_view state;  // of the post-processing database: "Race Finished"
    float weight;            // 0 to 1
};

// Where everything stands that moves in a frame, between the last two ticks.
struct CarPlacement {
    std::vector<CarPose> cars;                 // the player's first, then the computer's in the order of Sim::ai
    qv_math::V3 box_center, box_half_extents;  // m, car frame: the hull that all these cars have
    std::vector<qv_math::M4> trucks;           // of the convoy, or the one helicopter
    std::vector<PostWeight> post_weights;
    double time = 0;  // s since the race was loaded
};

}  // namespace qv_sandbox
