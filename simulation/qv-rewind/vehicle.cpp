/*
 * Records a vehicle's frames and part events into two rings of their own, and reads velocities
 * back from neighbouring frames.
 */
#include "qv-rewind/vehicle.hpp"

#include <algorithm>

namespace qv_rewind {

void VehicleRewind::record(const VehicleFrame& frame, std::span<const PartEvent> part_events) {
    if (!is_recording_) return;
    frames_.push(frame);
    for (const PartEvent& event : part_events) part_events_.push(event);
}

std::optional<VehicleRewind::Velocities> VehicleRewind::velocity(std::uint32_t number) const {
    constexpr float ticks_per_second = 60;
    const VehicleFrame* now = frame(number);
    // Asked for only when the frame itself exists, since number + 1 can wrap around to 0.
    const VehicleFrame* next = now ? frame(number + 1) : nullptr;
    if (!next) return std::nullopt;
    Velocities velocities;
    std::ranges::transform(next->positions, now->positions, velocities.begin(),
                           [](const auto& to, const auto& from) { return (to - from) * ticks_per_second; });
    return velocities;
}

void VehicleRewind::forget_newest(std::uint32_t frames) {
    // Without the min, forgetting 1000 of 360 frames would wrap around to a huge count, and cut
    // would keep them all.
    frames_.cut(frames_.size() - std::min<std::size_t>(frames, frames_.size()));
}

void VehicleRewind::clear() {
    frames_.cut(0);
    part_events_.cut(0);
}

}  // namespace qv_rewind
