#pragma once

#include <optional>

namespace qv_vehicle {

// What a race does to a car beside what its driver does. What a race sets here stays until it
// takes it back.
struct Influence {
    bool human = true;                  // computer drivers have crashes of their own
    bool floors_only = false;           // the hull meets nothing but what the car lies on
    bool wrecked_from_below = false;    // hits from underneath wreck the car like all others
    bool nemesis_hit = false;           // the driver's nemesis has hit the car; holds for one tick
    bool ignores_area_effects = false;  // explosions and near misses do not move it
    float shove_speed = 0;              // m/s, of what shoves the car over others without wrecking it
    bool looks_for_stuck = false;       // tells when the car cannot get away on its own

    std::optional<float> headwind;                   // 1: a storm from ahead, -1: one from behind
    float steering_boost = 0;                        // degrees more on the front wheels at speeds above 130 mph
    float drift_acceleration = 1;                    // how much of its extra speed a drift gives
    bool slides_right = false, slides_left = false;  // there is next to no grip towards that side
};

}  // namespace qv_vehicle
