/*
 * Keeps the time of an elimination race and decides who drops out. A tick first moves the interval
 * clock, which sets eliminate_now when the time is up, and then goes through the racers, who read
 * that shared flag. Racers at or behind the threshold are marked and go out after a countdown of
 * their own.
 */
#include "qv-modes/elimination.hpp"

#include <algorithm>
#include <utility>

namespace qv_modes::elimination {

Config Config::from_setup(const setup::Setup& setup) {
    const std::string time_based = "Logic/Elimination/Time Based";
    Config config;
    // The array has no initial values of its own, so this loop has to fill it to the end.
    for (std::size_t i = 0; i < config.interval_times.size(); ++i)
        config.interval_times[i] = setup.num(time_based, "Elimination Time " + std::to_string(i + 1), 30);
    config.enabled = setup.flag(time_based, "Enabled");
    config.start_delay = setup.num(time_based, "Start Time Delay", config.start_delay);
    config.eliminate_delay =
        setup.num("Logic/Elimination", "Delay before player is eliminated", config.eliminate_delay);

    if (setup.flag("Logic/Elimination", "Lapped Car Elimination Enabled"))
        config.disabled_kinds.push_back("Lapped Car Elimination");
    for (const std::string kind : {"Position Based", "Cross Finish Line"})
        if (setup.flag("Logic/Elimination/" + kind, "Enabled")) config.disabled_kinds.push_back(kind);
    return config;
}

Elimination::Elimination(Config elimination_config, std::size_t racer_count)
    : config(std::move(elimination_config)), racers(racer_count) {}

void Elimination::update(float dt, float clock, std::span<const std::size_t> positions,
                         std::vector<std::uint32_t>& out) {
    eliminate_now = false;
    if (!config.enabled) return;
    if (clock > config.start_delay) run_interval(clock);

    for (std::size_t i = 0; i < racers.size(); ++i) {
        const bool was_eliminated = racers[i].eliminated;
        update_racer(racers[i], dt, clock, static_cast<std::int32_t>(positions[i]));
        // Reported only in the tick that sets the flag, so nobody is appended twice.
        if (racers[i].eliminated && !was_eliminated) out.push_back(static_cast<std::uint32_t>(i));
    }
}

void Elimination::run_interval(float clock) {
    if (interval != 0) {
        eliminate_now = interval <= clock - interval_start;
        if (eliminate_now) interval = 0;
    } else if (intervals_started + 1 < racers.size() && intervals_started < config.interval_times.size()) {
        interval_start = clock;
        interval = config.interval_times[intervals_started++];
    }
}

void Elimination::update_racer(Racer& racer, float dt, float clock, std::int32_t position) {
    constexpr float warning_time = 10;  // s, before the end of an interval

    racer.prev_left = racer.left;
    if (interval != 0) {
        racer.left = std::max(0.0f, interval - (clock - interval_start));  // never more than the interval
        // With 8 racers, intervals_started is 1 in the first interval, so the threshold is 7 and
        // only the last place is marked; the second interval marks places 6 and 7.
        racer.threshold = static_cast<std::int32_t>(racers.size() - intervals_started);
    }
    // By now run_interval has set interval back to 0, so the threshold is still that of the
    // interval that just ended.
    if (eliminate_now && position >= racer.threshold) {
        racer.marked = true;
        racer.countdown = config.eliminate_delay;
    }
    if (racer.eliminated) {
        racer.settled = true;
        return;
    }

    racer.warning = Racer::Warning::Safe;
    if (interval != 0 && racer.left < warning_time) {
        if (position >= racer.threshold) racer.warning = Racer::Warning::InZone;
        if (position == racer.threshold - 1) racer.warning = Racer::Warning::NextToZone;
    }
    if (racer.marked) {
        racer.settled = true;
        // The marking tick already counts, and the countdown must fall below 0: with a delay of 1
        // s and ticks of 0.25 s, the fifth tick puts the racer out.
        racer.countdown -= dt;
        racer.eliminated = racer.countdown < 0;
    }
}

std::size_t Elimination::alive() const {
    // Marked racers still count until their countdown is over.
    return static_cast<std::size_t>(std::ranges::count(racers, false, &Racer::eliminated));
}

}  // namespace qv_modes::elimination
