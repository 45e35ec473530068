#pragma once

#include <array>

#include "qv-audio/grain.hpp"
#include "qv-audio/state/machine.hpp"

// The player's engine, from what the car does to what is heard. One lives for each race.
namespace qv_audio::state {

enum class Camera { Chase, Bumper, Bonnet };

struct Input {
    Camera camera = Camera::Chase;
    float throttle = 0;    // 0 to 1
    float brake = 0;       // 0 to 1
    float steering = 0;    // -1 to 1
    float speed = 0;       // mph, never negative
    float slow_wheel = 0;  // mph, of the slowest wheel: it chooses the gear; below 0 the car rolls backwards
    float fast_wheel = 0;
    float top_speed = 130;  // mph
    float wheel_spin = 0;   // 0 to 1, of the wheels that have lost their grip
    float traction = 0.5f;  // 0 to 1, below 0.05 the engine revs freely
    float boost = 0;        // not 0 while it lasts
    bool reversing = false;
    bool idling = false;  // the car stands, so the throttle alone moves the revs
    bool silent_rear = false;

    std::optional<float> aggression = {};  // 0 to 1, instead of what the engine's work gives
};

class Engine {
public:
    explicit Engine(const Slot& settings) { context_.slots = settings; }

    // One tick of `dt` seconds. `rpm` is what is heard just now, from 0 to 1, as the grain engine tells it.
    GrainDrive update(const Input& input, float dt, float rpm);

    const Slot& slots() const { return context_.slots; }
    const Machine& machine() const { return machine_; }

    bool is_loud = false;  // twice as loud, behind the filters

private:
    // Follows the car's and the wheels' speeds with a delay, so that bumps do not change gears. A car at its limit goes
    // a little faster for the ear than for the eye.
    class Owner {
    public:
        void intake(const Input& input, Slot& slots);

        // Of the car, its slowest and its fastest wheel, in mph.
        const std::array<float, 3>& speeds() const { return smoothed_; }

    private:
        using Speeds = std::array<float, 3>;
        std::array<Speeds, 10> changes_{};  // of the last ticks, in a ring
        std::size_t newest_ = 0;
        Speeds last_{};
        Speeds smoothed_{};
        float last_steering_ = 0;
        float cornering_ = 0;  // 0 to 1
    };

    void take(const Input& input, float dt, float rpm);
    GrainDrive output(const Input& input) const;

    Context context_;
    Machine machine_;
    Owner owner_;
};

}  // namespace qv_audio::state
