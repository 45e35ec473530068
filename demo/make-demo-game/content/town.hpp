#pragma once

#include <vector>

#include "writers/point.hpp"

// What stands along the road and in the middle of the lap. It is drawn in one file and collided with in another.
namespace demo {

enum class Facade { bricks, flats, terrace, office };

struct Building {
    Point foot;     // the middle of its ground floor, as low as the land around it
    float heading;  // the front looks to the road or away from it, and runs along this heading
    int bays;       // of windows along the front, 4 m each
    int side_bays;
    int floors;  // above the shops
    Facade facade;

    float half_length() const { return bay * static_cast<float>(bays) / 2; }
    float half_depth() const { return bay * static_cast<float>(side_bays) / 2; }
    float height() const { return shop_height + floor_height * static_cast<float>(floors); }

    static constexpr float bay = 4, shop_height = 4.5f, floor_height = 3.5f;  // m
};
const std::vector<Building>& buildings();

struct Tree {
    Point foot;
    float height;
    float half_width;
    float heading;
};
const std::vector<Tree>& trees();

// A street lamp behind the barrier. Its arm reaches over the road's edge.
struct Lamp {
    Point foot;
    float heading;  // of the road
};
const std::vector<Lamp>& lamps();

// The grandstand beside the start line, on the outer side.
struct Stand {
    Point foot;  // the middle of its lowest row
    float heading;
    float half_length, depth, height;  // m
};
const Stand& grandstand();

// A gas tank on four legs behind the barrier. It may fall along the road, so nothing else stands there.
struct GasTank {
    Point foot;
    float heading;  // in which it falls

    static constexpr float along_lap = 1385;   // m
    static constexpr float half_width = 2.2f;  // m, between the legs
    static constexpr float height = 15;        // m, of the tank's middle
    static constexpr float radius = 3.4f;      // m
};
const GasTank& gas_tank();

// A crane behind the barrier. Its jib points back along the road, and may swing over it with its load: nothing else
// stands where that hangs, passes and lands.
struct Crane {
    Point foot;
    float heading;  // of the road

    static constexpr float along_lap = 594;  // m
    static constexpr float height = 27;      // m, of the jib
    static constexpr float reach = 47;       // m, from the mast to the load
};
const Crane& crane();

// The towers of the gate over the start line stand so far from the middle of the road.
inline constexpr float start_gate_half_span = 23.5f;  // m

}  // namespace demo
