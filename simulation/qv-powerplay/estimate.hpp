#pragma once

#include <optional>
#include <span>

#include "qv-ai/lane.hpp"
#include "qv-powerplay/zones.hpp"

// Whether a car will be where a power play hurts, while it does: the car is thought to keep its side of the road.
namespace qv_powerplay {

struct CarOnLane {
    qv_ai::Index link = 0;
    V3 position;
    float speed = 0;         // m/s
    float target_speed = 0;  // m/s: a slower car speeds up to it
    float radius = 0;        // m, added to every zone
};

struct Reach {
    std::size_t zone = 0;  // the one that it is in for longest
    float share = 0;       // 1 for more than half a second, else the time
    float time = 0;        // s until it has left the zone
};

namespace estimate {

struct Place {
    V3 position;
    qv_ai::Index link = 0;
};

// Where a car is after so many seconds. `lateral` is its side of the road, from 0 at the left edge to 1. Of several
// ways it takes the first open one; at the end of the road it stops.
Place advance(const qv_ai::Lane& lane, const Place& start, float lateral, float seconds, float speed,
              float target_speed);

// Where something on its way enters and leaves a volume, in parts of the way.
struct Crossing {
    float entry = 0;
    std::optional<float> exit;  // none when the way ends inside
};
std::optional<Crossing> sweep_sphere(const V3& start, const V3& way, const V3& centre, float radius);
std::optional<Crossing> sweep_box(const V3& start, const V3& way, const Affine& box, const V3& half_extents);

// Nothing when the car is in none of the zones in time.
std::optional<Reach> estimate(const qv_ai::Lane& lane, const CarOnLane& car, std::span<const DangerZone> zones);

}  // namespace estimate
}  // namespace qv_powerplay
