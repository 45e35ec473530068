/*
 * Compares each filled slot with every other one and lists the ordered pairs whose second car is
 * not heading towards the first.
 */
#include "qv-vehicle/proximity.hpp"

namespace qv_vehicle::proximity {

std::vector<Pair> pass(const std::array<std::optional<Entry>, 32>& slots) {
    std::vector<Pair> pairs;
    for (std::size_t first = 0; first < slots.size(); ++first) {
        if (!slots[first]) continue;
        // Runs backwards, so the partners of one car come out from the highest slot down.
        for (std::size_t second = slots.size(); second-- > 0;) {
            if (second == first || !slots[second]) continue;
            const Entry &a = *slots[first], &b = *slots[second];
            const V3 offset = b.position - a.position;
            const float distance = length(offset);
            // Cars at the same spot have no direction between them, and the division below would
            // fail.
            if (distance < 1e-6f) continue;
            const float closing = dot(offset * (1 / distance), b.heading);
            if (closing < 0) continue;
            pairs.push_back({first, second, offset, closing, a.speed * mph_per_mps, b.speed * mph_per_mps});
        }
    }
    return pairs;
}

}  // namespace qv_vehicle::proximity
