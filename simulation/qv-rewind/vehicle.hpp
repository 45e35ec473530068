#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "qv-math/math.hpp"
#include "qv-rewind/ring.hpp"

namespace qv_rewind {

inline constexpr std::uint32_t longest_history = 360;  // ticks, 6 s

// Where a vehicle's bodies were at one tick.
struct VehicleFrame {
    static constexpr std::size_t most_poses = 32;

    std::array<qv_math::Quat, most_poses> orientations;
    std::array<qv_math::V3, most_poses> positions;
    std::uint32_t pose_count = 0;  // poses in use
    std::array<std::uint8_t, 124> reserved = {};
};
static_assert(sizeof(VehicleFrame) == 1024);

// Something that happened to a part of the vehicle. The recorder knows what it means.
using PartEvent = std::array<std::uint8_t, 76>;

// The last seconds of a vehicle.
class VehicleRewind {
public:
    using Velocities = std::array<qv_math::V3, VehicleFrame::most_poses>;  // m/s

    // Does nothing while recording is off.
    void record(const VehicleFrame& frame, std::span<const PartEvent> part_events = {});

    // Number 0 is the oldest frame; null behind the newest.
    const VehicleFrame* frame(std::uint32_t number) const { return frames_.get(number); }
    std::uint32_t frame_count() const { return static_cast<std::uint32_t>(frames_.size()); }

    // How the bodies moved on from a frame. Nothing for the newest one.
    std::optional<Velocities> velocity(std::uint32_t number) const;

    const Ring<PartEvent>& part_events() const { return part_events_; }

    void set_recording(bool recording) { is_recording_ = recording; }
    void forget_newest(std::uint32_t frames);  // they have been wound back
    void clear();

private:
    Ring<VehicleFrame> frames_{longest_history};
    Ring<PartEvent> part_events_{800};
    bool is_recording_ = true;
};

}  // namespace qv_rewind
