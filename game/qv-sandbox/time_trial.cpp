/*
 * Ranks the race's clock in the table of times. The place is worked out from the running time at
 * any moment, the outcome from the same clock and table, but only once the race has finished.
 */
#include "qv-sandbox/time_trial.hpp"

#include "qv-modes/timetrial.hpp"
#include "qv-sandbox/sim.hpp"

namespace qv_sandbox {

namespace timetrial = qv_modes::timetrial;

Placing TimeTrial::placing(const Sim& race) const {
    return Placing::in_table(timetrial::place(race.race->race_time(), times_));
}

std::optional<qv_career::career::Outcome> TimeTrial::outcome(const Sim& race) const {
    if (race.race->phase != Race::Phase::Finished) return {};
    const float time = race.race->race_time();
    return qv_career::career::Outcome{.order = timetrial::order(time, times_), .time = time, .score = -1};
}

EventHud TimeTrial::hud(const Sim&) const {
    return {.target_time = times_[1]};
}

}  // namespace qv_sandbox
