#pragma once

#include "qv-vehicle/interface.hpp"

namespace qv_vehicle {

// When another car is near enough, and ahead enough, to drive in its slipstream.
struct DraftLimits {
    float min_speed = 0;     // of both cars
    float max_angle = 0;     // degrees between this car's nose and the other car
    float min_distance = 0;  // m
    float max_distance = 0;
};

// Follows the car in whose slipstream this one drives. Before each round of feeds, `nearest` is set back to no_leader.
struct Draft {
    enum class Phase { Free, Entering, Drafting, Leaving };

    static constexpr V3 no_leader{99999, 99999, 99999};

    Phase phase = Phase::Free;
    float time_in = 0, time_out = 0;  // s
    int leader = -1;
    V3 offset;  // to the leader
    V3 nearest = no_leader;

    // Offers another car as leader; the nearest one that lies within the limits is taken.
    void feed(const DraftLimits& limits, const V3& offset_to_other, float heading_cosine, float speed,
              float other_speed, int other);
    void update(float dt);
};

}  // namespace qv_vehicle
