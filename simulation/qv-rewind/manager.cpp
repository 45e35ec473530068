/*
 * Turns a request into a playback and gives the subsystems back to recording when it ends. A
 * request only waits in requested_ until update takes it and tells the subsystems; step_playback
 * then moves position_ through length_ frames. Meanwhile count_frame leaves available_ alone, so
 * the frame numbers hold still.
 */
#include "qv-rewind/manager.hpp"

#include <algorithm>
#include <utility>

#include "qv-rewind/vehicle.hpp"

namespace qv_rewind {

bool Manager::register_(std::unique_ptr<Subsystem> subsystem) {
    constexpr std::size_t most_subsystems = 64;
    if (subsystems_.size() == most_subsystems) return false;
    subsystems_.push_back(std::move(subsystem));
    return true;
}

std::uint32_t Manager::request_playback(std::uint32_t frames) {
    return requested_ = std::min(frames, available_);
}

bool Manager::update(bool otherwise) {
    if (requested_ == 0) return is_playing_ || otherwise;
    length_ = std::exchange(requested_, 0);
    position_ = 0;
    half_step_ = false;
    is_playing_ = true;
    for (const auto& subsystem : subsystems_) subsystem->reset_for_playing_back(length_);
    return true;
}

void Manager::count_frame() {
    if (is_playing_) return;
    ++frames_counted_;
    // The cap is also the capacity of a VehicleRewind, so both number the held frames alike.
    available_ = std::min(available_ + 1, longest_history);
}

std::optional<std::uint32_t> Manager::step_playback() {
    if (!is_playing_) return std::nullopt;
    // With 360 frames held and 180 to show, this runs from 180 to 359.
    const std::uint32_t shown = available_ - length_ + position_;
    if (slow) {
        half_step_ = !half_step_;
        if (half_step_) return shown;
    }
    if (++position_ == length_) {
        position_ = 0;
        if (!looping) stop_playback();
    }
    return shown;
}

void Manager::stop_playback() {
    if (!std::exchange(is_playing_, false)) return;
    for (const auto& subsystem : subsystems_) subsystem->resume_recording();
}

void Manager::restart() {
    is_playing_ = false;
    // A request left waiting could be longer than the emptied history, and the subtraction in
    // step_playback would wrap around.
    requested_ = 0;
    frames_counted_ = 0;
    available_ = 0;
    for (const auto& subsystem : subsystems_) subsystem->reset_for_recording();
}

}  // namespace qv_rewind
