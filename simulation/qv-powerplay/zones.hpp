#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "qv-powerplay/library.hpp"

// Where a power play hurts, and which triggers a car is in.
namespace qv_powerplay {

// A box that is dangerous from one moment of the power play to another.
struct DangerZone {
    float from = 0, to = 0;  // s after the power play has started
    Affine transform;        // its place and axes
    V3 half_extents;         // m, along the axes
    float radius = 0;        // m, of what is no box
    bool is_box = true;
};

// The same box roughly, for levels without a network of roads: it spans from -1 to 1 on each axis of its transform.
struct Zone {
    Affine transform;
    float from = 0, to = 0;  // s, within the innermost timeline

    bool contains(const V3& point) const;
    bool is_below(const V3& point) const;  // the same, whatever the height
};

namespace zones {

// Timelines may play one another, and themselves: with a few in each, their number grows with every level. Walks
// through them look at no more effects of one power play than these.
inline constexpr int most_effects = 10'000;

// Of a power play's timelines with these ids, or of all without any, and of the timelines that those play.
std::vector<DangerZone> danger_zones(const Library& library, std::size_t definition,
                                     std::span<const std::uint32_t> timeline_ids);
std::vector<Zone> zones(const Library& library, std::size_t definition, std::span<const std::uint32_t> timeline_ids);

}  // namespace zones

// The triggers that a car is in. It stays in one for half a second after it has left the box.
class Presence {
public:
    void enter(std::size_t trigger);
    void leave(std::size_t trigger);
    void step(float dt);

    bool has(std::size_t trigger) const;
    std::vector<std::size_t> triggers() const;  // in the order in which they were entered

private:
    struct Entry {
        std::size_t trigger;
        bool is_leaving = false;
        float linger = 0;  // s that are left, while leaving
    };
    std::vector<Entry> entries_;
};

}  // namespace qv_powerplay
