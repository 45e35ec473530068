// One tick of a race.

#include <iterator>
#include <ranges>
#include <utility>

#include "qv-sandbox/sim.hpp"

namespace qv_sandbox {

constexpr float tick_time = qv_physics::World::dt;

TickReport Sim::tick_with(const CarControls& controls, const Buttons& buttons) {
    rewinding_ = false;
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
    if (buttons.respawn && !before.respawn) respawn();
    if (buttons.rewind && !before.rewind) rewind_.request();
}

// The autopilot may ask to be put back on the road.
void Sim::unstick() {
    if (!ai || player_out_ || is_blocked()) return;
    if (const auto order = ai->player_unstick(level.world, car)) put_car(order->position, order->orientation);
}

// Whether the player cannot drive now: he is led back, or the race does not run.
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
    if (survival) survival->attach(car, world);

    const bool was_playing = rewind_.is_playing();
    const auto past = rewind_.next();
    if (past) rewind::restore(world, car, *past);
    world.step();
    if (past) {
        rewind::restore(world, car, *past);  // the world has moved it on
        car_status_ = past->status;
    } else {
        qv_vehicle::CrashRandom* crash = survival ? survival->crash_random() : nullptr;
        car_status_ = crash ? car.update_with_crash(world, controls, level.materials, *crash)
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
    }
}

void Sim::advance_race() {
    if (rewinding_) return;
    race->update(*track, car.origin(level.world));
    if (race->phase == Race::Phase::Finished && !finish_tick_) finish_tick_ = ticks_;
    if (race->phase != Race::Phase::Running) return;
    if (elimination && ai) run_elimination();
    if (survival) run_survival();
    if (heli) run_heli();
}

void Sim::run_elimination() {
    scores_.assign(1, player_score());
    for (const AiCar& opponent : ai->cars) scores_.push_back(opponent.race.score(*track));
    const std::size_t already_out = elimination->eliminated().size();
    elimination->update(tick_time, scores_);

    constexpr std::string_view cues[] = {"Menu/Elimination/counter",       "Menu/Elimination/danger",
                                         "Menu/Elimination/eliminated",    "Menu/Elimination/warning_beep1",
                                         "Menu/Elimination/warning_beep2", "Menu/Elimination/warning_beep3"};
    const auto cue = static_cast<std::size_t>(elimination->cue(0));
    if (cue < std::size(cues)) sounds.push_back(cues[cue]);

    for (const std::uint32_t racer : elimination->eliminated() | std::views::drop(already_out)) {
        (racer == 0 ? player_out_ : ai->cars[racer - 1].eliminated) = true;
    }
}

void Sim::run_survival() {
    survival->update({.loop_length = track->length(),
                      .race_distance = player_score(),
                      .mph = car_status_.mph,
                      .height = car.origin(level.world).y,
                      .dt = tick_time,
                      .crashing = car.sim().crashing()});
    if (survival->finished()) player_out_ = true;
    if (!survival->respot_request()) return;
    if (const auto& respot = survival->respot()) {
        respot_on_route(respot->distance, respot->speed);
    } else {
        respawn();
    }
}

void Sim::run_heli() {
    heli->update({.race_distance = player_score(),
                  .position = car.origin(level.world),
                  .velocity = level.world.body(car.body()).linear_velocity,
                  .mph = car_status_.mph,
                  .dt = tick_time});
    if (heli->player_out()) player_out_ = true;
    if (heli->respawn_request()) respawn();
}

}  // namespace qv_sandbox
