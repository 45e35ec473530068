// One tick of a race.

#include <utility>

#include "qv-sandbox/sim.hpp"

namespace qv_sandbox {

TickReport Sim::tick_with(const CarControls& controls, const Buttons& buttons) {
    rewinding_ = false;
    sounds.clear();
    press(buttons);
    unstick();
    const CarControls chosen = choose_controls(controls);
    advance_world(chosen);
    ++ticks_;
    if (race && track) advance_race();
    return {.car = car_status_,
            .origin = car.origin(level.world),
            .orientation = level.world.body(car.body()).transform.q,
            .respawned = std::exchange(respawned_, false),
            .rewinding = rewinding_,
            .controls = chosen};
}

void Sim::press(const Buttons& buttons) {
    const Buttons before = std::exchange(buttons_, buttons);
    if (is_blocked()) return;
    if (buttons.respawn && !before.respawn && respawn() && rules) rules->player_freed(*this);
    if (buttons.rewind && !before.rewind) rewind_.request();
}

// The autopilot may ask to be put back on the road.
void Sim::unstick() {
    if (!ai || player_out_ || is_blocked()) return;
    const auto order = ai->player_unstick(level.world, car);
    if (!order) return;
    put_car(order->position, order->orientation);
    if (rules) rules->player_freed(*this);
}

// Whether the player cannot drive now: the car is led back, or the race does not run.
bool Sim::is_blocked() const {
    return rewind_.is_playing() || (race && race->phase != Race::Phase::Running);
}

// The last part of the wait for a flying start, in which the cars get going by themselves.
bool Sim::in_run_up() const {
    constexpr std::uint32_t run_up = 150;  // ticks
    return race && race->flying && race->phase == Race::Phase::Waiting && race->wait <= run_up;
}

CarControls Sim::choose_controls(const CarControls& given) {
    const bool recovers = rewind_cooldown_ > 0;
    if (recovers) --rewind_cooldown_;
    if (in_run_up()) return {.throttle = 1};
    if (player_out_) return out_of_race;
    if (is_blocked() || recovers) return {};
    return ai ? ai->player_controls(level.world, car, ticks_, player_score()).value_or(given) : given;
}

// The world, the cars in it, and the past of the player's car.
void Sim::advance_world(const CarControls& controls) {
    qv_physics::World& world = level.world;
    if (rules) rules->before_step(*this);

    const bool was_playing = rewind_.is_playing();
    const auto past = rewind_.next();
    if (past) rewind::restore(world, car, *past);
    world.step();
    if (past) {
        rewind::restore(world, car, *past);  // the world has moved it on
        car_status_ = past->status;
    } else {
        car_status_ = crash_random ? car.update_with_crash(world, controls, level.materials, *crash_random)
                                   : car.update(world, controls, level.materials);
        rewind_.record(world, car, car_status_);
    }

    if (ai) {
        const bool started = in_run_up() || race->phase != Race::Phase::Waiting;
        ai->update(world, level.materials, *track, started, ticks_, player_standing(), car);
    }

    if (!past) return;
    constexpr std::uint32_t cooldown = 30;  // ticks
    rewinding_ = true;
    if (!was_playing) respawned_ = true;
    if (!rewind_.is_playing()) {
        rewind_cooldown_ = cooldown;
        if (race) race->side.reset();  // it may have been led back over the line
        if (rules) rules->player_freed(*this);
    }
}

void Sim::advance_race() {
    if (rewinding_) return;
    race->update(*track, car.origin(level.world));
    if (race->phase == Race::Phase::Finished && !finish_tick_) finish_tick_ = ticks_;
    if (rules && race->phase == Race::Phase::Running) rules->tick(*this);
}

}  // namespace qv_sandbox
