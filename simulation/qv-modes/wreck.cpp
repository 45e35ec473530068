/*
 * Carries a racer from a wreck to its restart and decides when a computer driver may go on. In
 * each tick Wreck::update moves the camera, then the rider with the `due` of the tick before, and
 * only then works out the new `due` from the states that both have reached. A decision therefore
 * reaches the rider one tick later. AiGate stands apart from this and keeps clocks of its own.
 */
#include "qv-modes/wreck.hpp"

#include <algorithm>
#include <string>

namespace qv_modes::wreck {

WreckTimes WreckTimes::from_setup(const setup::Setup& setup) {
    constexpr std::string_view section = "WreckSequence";
    WreckTimes times;
    for (std::size_t i = 0; i < times.position_scale.size(); ++i)
        times.position_scale[i] = setup.num(section, "Wreck time scale for Position " + std::to_string(i + 1), 0);
    times.wreck_time = setup.num(section, "Wreck time in seconds", 0);
    times.ai_wreck_time = setup.num(section, "Wreck time for AI in seconds", 0);
    times.rolling_start_speed = setup.num(section, "Post-crash rolling start speed", 0);
    return times;
}

float WreckTimes::time(std::size_t position, Driver driver) const {
    const float base = driver == Driver::Human ? wreck_time : ai_wreck_time;
    // A place beyond the table takes the base time unscaled. With a base of 4 s and a scale of 0.5
    // for the leader, position 0 gives 2 s and position 8 gives 4 s.
    return position < position_scale.size() ? base * position_scale[position] : base;
}

bool human_due(const WreckTimes& times, std::size_t position, float clock, RestartFlags flags) {
    // `is_forced` wins over `is_held`, which stops only the part that the clock plays.
    return flags.is_forced || timed_out(times, Driver::Human, position, clock, flags);
}

bool timed_out(const WreckTimes& times, Driver driver, std::size_t position, float clock, RestartFlags flags) {
    return !flags.is_held && clock > times.time(position, driver);
}

Camera::State Camera::update(float dt, bool wrecked) {
    constexpr float shot_time = 3;  // s

    const State before = state;
    State next = wrecked ? WreckShot : Idle;
    if (state == WreckShot) {
        clock += dt;
        // In the first tick `clock` equals `dt`, so `entered` survives it. A first tick of exactly
        // 3 s does not end the shot, while ticks of 1 s end it in the third.
        if (dt < clock) entered = false;
        const bool is_over = clock > shot_time || (clock == shot_time && !entered);
        next = is_over ? ShotOver : WreckShot;
    } else if (state == ShotOver) {
        // `wrecked` has to drop for a tick before another shot can start.
        next = wrecked ? ShotOver : Idle;
    }
    if (next != state) {
        state = next;
        clock = 0;
        entered = next == WreckShot;
    }
    return before;
}

int Rider::step(float dt, const RiderInput& input) {
    clock += dt;
    return update(input);
}

int Rider::update(const RiderInput& input) {
    constexpr float restart_time = 0.5f;  // s

    if (input.is_paused) {
        in_restart = false;
        return 0;
    }
    const State restart = input.is_human ? Restarting : Restarted;
    int changes = 0;
    const auto enter = [&](State next) {
        state = next;
        clock = 0;
        ++changes;
    };
    if (input.has_left && state != Gone) enter(Gone);
    switch (state) {
        case Driving:
            if (input.due) enter(restart);
            // Not an else: when both come in one tick, the wreck has the last word and two changes
            // are counted.
            if (input.wrecked) {
                enter(Wrecked);
                kept = input.kept;
            }
            break;
        case Wrecked:
            if (input.due) enter(input.rider_in_zone && input.rider_may_finish ? Finished : restart);
            break;
        case Restarting:
            if (clock > restart_time) enter(Restarted);
            break;
        case Restarted:
            enter(Driving);
            break;
        case Gone:
        case Finished:
            break;
    }
    in_restart = state == Restarted;
    return changes;
}

WreckOutput Wreck::update(const WreckInput& input) {
    camera.update(input.dt, input.wrecked);
    const Rider::State before = rider.state;
    rider.step(input.dt, {.is_human = input.human,
                          .wrecked = input.wrecked,
                          .due = due,
                          .rider_in_zone = input.rider_in_zone,
                          .rider_may_finish = input.rider_may_finish});
    past_limit = input.distance > distance_limit && !held;

    float time_limit = input.remaining, clock = 0;
    if (is_forced(input)) {
        due = rider.state != Rider::Finished;
    } else if (rider.state == Rider::Wrecked) {
        time_limit = times.time(input.position, Driver::Human);
        clock = rider.clock;
        // While the shot runs, the time limit cannot make the racer due, however short it is. Once
        // the shot is over the racer is due, however long the limit.
        due = camera.state == Camera::ShotOver || (clock > time_limit && camera.state != Camera::WreckShot);
    } else {
        due = false;
    }
    return {rider.state, before, due, rider.in_restart, time_limit, clock};
}

bool Wreck::is_forced(const WreckInput& input) const {
    constexpr float lowest_height = -200;  // m: below it, the racer fell out of the level
    // Relies on the order of Rider::State: Wrecked, Restarting and Restarted must stay next to
    // each other.
    const bool in_wreck = rider.state >= Rider::Wrecked && rider.state <= Rider::Restarted;
    return input.forced || input.height < lowest_height || past_limit ||  //
           (input.forced_outside_wreck && !in_wreck) ||                   //
           (input.forced_on_first && hold_on_first) ||                    //
           (input.forced_in_restart && input.human && rider.in_restart) ||
           (input.forced_when_flagged && hold_when_flagged) ||
           (input.forced_while_time_remains && input.remaining >= 0);
}

bool AiGate::update(const Config& config, const Input& input, float dt) {
    constexpr float lowest_value = 0.25f;
    const auto closes = [&](const Other& other) {
        return (other.kind != 1 || other.flag) && other.value < lowest_value;
    };
    if (input.closed || std::ranges::any_of(input.others, closes) || !input.open || input.held) return false;

    const auto wait = [&](std::size_t clock) {
        clocks[clock] += dt;
        return false;
    };
    // The second distance test is the stricter one only for a margin below -near_distance: with 10
    // m and a margin of -15 m, the driver waits below 5 m.
    if (config.waits_nearby && input.may_wait && input.nearby && input.distance < config.near_distance &&
        input.distance < 2 * config.near_distance + config.margin)
        return wait(0);
    if (config.waits_for_share && input.may_wait && input.share < 1) return wait(1);
    if (!input.ready) return false;
    // This clock is the only one read here, and nothing here sets it back. With a patience of 2 s
    // and ticks of 0.5 s, an impatient driver is refused four times and passes at the fifth.
    if (config.patience > clocks[2] && input.impatient) return wait(2);
    return true;
}

}  // namespace qv_modes::wreck
