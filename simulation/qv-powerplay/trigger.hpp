#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "qv-powerplay/library.hpp"

namespace qv_powerplay {

// A box in which a trigger feels cars.
struct Phantom {
    std::size_t trigger = 0;
    V3 centre;
    std::array<V3, 3> axes;  // unit
    V3 half_extents;         // along the axes

    bool contains(const V3& point) const;  // its sides belong to it
};

// A level's triggers during one race. Timelines may switch them on and off.
class Triggers {
public:
    explicit Triggers(const Library& library);

    bool is_enabled(std::size_t trigger) const { return enabled_[trigger]; }

    // The triggers that feel something at the point, in ascending order.
    void overlapping(const V3& point, std::vector<std::size_t>& triggers) const;

    // Does what an "EnableTrigger" or "DisableTrigger" event says. It names a trigger, or means the one that `started`
    // its power play.
    void apply(const Library& library, const TimelineEvent& event, std::optional<std::size_t> started);

    const std::vector<Phantom>& phantoms() const { return phantoms_; }

private:
    std::vector<Phantom> phantoms_;
    std::vector<std::uint8_t> enabled_;  // by trigger
};

}  // namespace qv_powerplay
