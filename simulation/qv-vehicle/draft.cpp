/*
 * Picks the nearest suitable car to draft behind and tracks the draft through four phases. Each
 * tick, `nearest` is reset, the other cars are fed in, and then `update` moves on by at most one
 * phase. `offset` and `leader` outlive the reset, so they still describe the last leader until the
 * leaving phase clears them.
 */
#include "qv-vehicle/draft.hpp"

#include <algorithm>

#include "qv-vehicle/x87.hpp"

namespace qv_vehicle {

void Draft::feed(const DraftLimits& limits, const V3& offset_to_other, float heading_cosine, float speed,
                 float other_speed, int other) {
    const float squared = length_squared(offset_to_other);
    // A zero offset is refused even without a minimum distance, because `update` reads it as
    // having no leader.
    if (squared > limits.max_distance * limits.max_distance || squared == 0 ||
        squared < limits.min_distance * limits.min_distance) {
        return;
    }
    if (limits.min_speed > speed || limits.min_speed > other_speed) return;
    // Rounding can push the cosine slightly past 1, where the arc cosine is undefined.
    if (x87::acos_deg(std::clamp(heading_cosine, -1.0f, 1.0f)) > limits.max_angle) return;
    // On a tie the car that was fed first stays leader.
    if (length_squared(nearest) > squared) {
        nearest = offset = offset_to_other;
        leader = other;
    }
}

void Draft::update(float dt) {
    switch (phase) {
        case Phase::Free:
            if (length_squared(offset) > 0) phase = Phase::Entering;
            time_in = 0;
            time_out += dt;
            break;
        case Phase::Entering:
            phase = Phase::Drafting;
            time_in += dt;
            time_out = 0;
            break;
        case Phase::Drafting:
            // Exact comparison works because `feed` either leaves the reset value untouched or
            // replaces it.
            if (nearest == no_leader) phase = Phase::Leaving;
            time_in += dt;
            time_out = 0;
            break;
        case Phase::Leaving:
            phase = Phase::Free;
            // Without this, the free phase would see the old offset and enter again on the next
            // tick.
            offset = {};
            leader = -1;
            time_in = time_out = 0;
            break;
    }
}

}  // namespace qv_vehicle
