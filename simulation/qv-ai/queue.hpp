#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace qv_ai {

// Events that wait for the AI. What comes when it is full is lost, and `overflow` tells so.
class EventQueue {
public:
    static constexpr std::size_t capacity = 512;

    struct Event {
        std::uint32_t value = 0;
        std::uint32_t type = 0;
    };

    EventQueue() { events_.reserve(capacity); }

    bool push(std::uint32_t event);  // false when there is no room

    // Takes the values of all events of type 4: those of the first list, its last one first, then those of the second.
    void collect_type4(std::span<const Event> first, std::span<const Event> second);

    std::span<const std::uint32_t> events() const { return events_; }
    bool overflow() const { return overflow_; }

private:
    std::vector<std::uint32_t> events_;
    bool overflow_ = false;
};

}  // namespace qv_ai
