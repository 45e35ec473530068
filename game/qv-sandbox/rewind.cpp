/*
 * Keeps what the car did at each tick and hands it back in reverse order. The history is shared
 * between CarRewind, which records and reads it, and a Handle owned by the manager, which clears
 * it or switches recording as the manager asks. A rewind begins with request(); after that next()
 * gives one moment per tick, and restore() puts it on the car.
 */
#include "qv-sandbox/rewind.hpp"

#include <algorithm>

#include "qv-rewind/ring.hpp"
#include "qv-rewind/rule.hpp"

namespace qv_sandbox {

// The car's places, and beside each what it did there.
struct CarRewind::History {
    struct Deeds {
        qv_driving::DrivingMoment driving;
        qv_driving::CarStatus status;
    };

    // Places and deeds are looked up with the same frame number, so they must be filled and
    // emptied together.
    qv_rewind::VehicleRewind places;
    qv_rewind::Ring<Deeds> deeds{qv_rewind::longest_history};
    std::uint32_t playback_start = 0;  // the oldest frame of the running playback
};

class CarRewind::Handle final : public qv_rewind::Subsystem {
public:
    explicit Handle(std::shared_ptr<History> history) : history_(std::move(history)) {}

    void reset_for_recording() override {
        history_->places.clear();
        history_->deeds.cut(0);
        history_->places.set_recording(true);
    }
    void resume_recording() override { history_->places.set_recording(true); }
    void reset_for_playing_back(std::uint32_t frames) override {
        history_->places.set_recording(false);
        const std::uint32_t recorded = history_->places.frame_count();
        // With 500 frames recorded and 180 asked for, playback starts at 320. The min keeps a
        // longer request from wrapping below zero.
        history_->playback_start = recorded - std::min(frames, recorded);
    }

private:
    std::shared_ptr<History> history_;
};

CarRewind::CarRewind() : history_(std::make_shared<History>()) {
    manager_.register_(std::make_unique<Handle>(history_));
}

bool CarRewind::request() {
    constexpr float duration = -3;                 // s, from now
    constexpr std::uint32_t longest_rewind = 180;  // ticks
    if (manager_.is_playing()) return false;
    const auto now = static_cast<std::int32_t>(manager_.frames_counted());
    const auto rewind = qv_rewind::rule::rewind_frames(now, duration, qv_rewind::rule::TimeAnchor{now}, longest_rewind);
    // A rewind that is allowed but gets no frames counts as refused.
    return rewind.is_allowed && manager_.request_playback(rewind.frames) > 0;
}

std::optional<CarRewind::Moment> CarRewind::next() {
    manager_.update(false);
    manager_.count_frame();
    const auto forward = manager_.step_playback();
    if (!forward) return {};
    const std::uint32_t newest = history_->places.frame_count() - 1;
    // Mirrors the manager's forward count. With a start of 320 and a newest frame of 499, step 320
    // shows 499 and step 499 shows 320.
    const std::uint32_t shown = newest - (*forward - history_->playback_start);
    const auto* place = history_->places.frame(shown);
    const auto* deeds = history_->deeds.get(shown);
    if (!place || !deeds) return {};
    const Moment moment{*place, deeds->driving, deeds->status};
    // Done only after the moment has been copied, since place and deeds point into the history.
    if (!manager_.is_playing()) manager_.restart();  // what lay behind it has been undone
    return moment;
}

void CarRewind::record(const qv_physics::World& world, const qv_driving::Car& car,
                       const qv_driving::CarStatus& status) {
    qv_rewind::VehicleFrame frame;
    // The car is a single pose at index 0, which is where restore() reads it.
    frame.pose_count = 1;
    car.capture(world, 0, frame);
    history_->places.record(frame);
    history_->deeds.push({car.moment(world), status});
}

void CarRewind::restart() {
    manager_.restart();
}

void rewind::restore(qv_physics::World& world, qv_driving::Car& car, const CarRewind::Moment& moment) {
    car.wind_back(world, {moment.frame.orientations[0], moment.frame.positions[0]}, moment.driving);
}

}  // namespace qv_sandbox
