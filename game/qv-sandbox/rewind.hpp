#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "qv-driving/car.hpp"
#include "qv-rewind/manager.hpp"
#include "qv-rewind/vehicle.hpp"

// Winds the player's car back. The race goes on meanwhile: only this car is led back the way it came, newest moment
// first, and drives on from the oldest one.
namespace qv_sandbox {

class CarRewind {
public:
    // The car at the end of one tick.
    struct Moment {
        qv_rewind::VehicleFrame frame;
        qv_driving::DrivingMoment driving;
        qv_driving::CarStatus status;
    };

    CarRewind();

    // Winds back the last seconds, from the next tick on. Refuses when nothing has been recorded.
    bool request();
    bool is_playing() const { return manager_.is_playing(); }
    std::uint32_t frames() const { return manager_.frames_counted(); }  // recorded since the last restart

    // Begins a tick: what the car did in the moment that is shown now. Nothing while nobody winds back.
    std::optional<Moment> next();

    void record(const qv_physics::World& world, const qv_driving::Car& car, const qv_driving::CarStatus& status);
    void restart();  // forgets the past: nobody winds back over a jump

private:
    struct History;
    class Handle;

    std::shared_ptr<History> history_;  // shared with the manager's part of it
    qv_rewind::Manager manager_;
};

namespace rewind {

void restore(qv_physics::World& world, qv_driving::Car& car, const CarRewind::Moment& moment);

}  // namespace rewind

}  // namespace qv_sandbox
