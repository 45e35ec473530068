#pragma once

#include <cstdint>

namespace qv_physics {

// Collision layers, as the game's files number them. A layer alone is also a whole filter word, see CollisionFilter. Of
// those for which the engine makes no bodies, the names tell only what they meet.
namespace layer {
enum : std::uint32_t {
    loose_prop = 2,
    car = 3,
    traffic = 4,  // vehicles that drive on their own
    piece = 5,    // broken off something
    truck = 6,
    trailer = 7,
    ground_probe = 8,     // rays of wheels, and others that look for a road
    environment = 9,      // what belongs to the level and never moves
    obstacle_probe = 14,  // rays of a crashing car that feels out what it has hit
    wreck = 16,
    remains = 17,
    keyframed = 19,     // animated bodies
    camera_probe = 22,  // rays that keep cameras out of walls
    custom = 24,        // bodies of power plays
    other_car = 26,
    car_boundary = 27,
    other_car_boundary = 28,
    barrier = 31,
};
}  // namespace layer

constexpr std::uint32_t layer_of(std::uint32_t filter_info) {
    return filter_info & 31u;
}

// What kind of meeting two layers make. `Vehicle` stands for cars and trucks.
enum class PairClass : std::uint8_t {
    Other = 0,
    Vehicles = 1,
    VehicleAndEnvironment = 2,
    PropAndPiece = 3,
    PieceAndWreck = 4,
    VehicleAndKeyframed = 5,
    PieceAndRemains = 6,
    TruckAndTrailer = 8,
    VehicleAndBarrier = 9,
    VehicleAndCustom = 10,
    PropAndEnvironment = 11,
    PropAndKeyframed = 12,
    Props = 13,
    PropAndCustom = 14,
    EnvironmentAndCustom = 15,
    KeyframedAndCustom = 16,
    Customs = 17,
    EnvironmentAndWreck = 18,
};

// Layers from 0 to 31; their order does not matter.
PairClass pair_class(std::uint32_t layer_a, std::uint32_t layer_b);

// Pieces that lie about: a car throws them out of its way.
constexpr bool is_loose_piece(PairClass pair) {
    return pair == PairClass::PropAndPiece || pair == PairClass::PieceAndWreck || pair == PairClass::PieceAndRemains;
}

}  // namespace qv_physics
