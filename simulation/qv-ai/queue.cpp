/*
 * Gathers event values up to a fixed capacity.
 */
#include "qv-ai/queue.hpp"

#include <ranges>

namespace qv_ai {

bool EventQueue::push(std::uint32_t event) {
    if (events_.size() >= capacity) {
        // The flag stays set from then on, since no method clears it, and the values already
        // queued are kept.
        overflow_ = true;
        return false;
    }
    events_.push_back(event);
    return true;
}

void EventQueue::collect_type4(std::span<const Event> first, std::span<const Event> second) {
    for (const auto& events : {first, second}) {
        for (const Event& event : events | std::views::reverse) {
            if (event.type == 4) push(event.value);
        }
    }
}

}  // namespace qv_ai
