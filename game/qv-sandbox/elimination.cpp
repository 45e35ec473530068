/*
 * Runs the elimination rules over a race. Racers are known by number, 0 for the player and then
 * the computer's cars in their order, and scores, eliminations and placing all rest on that. A
 * tick hands fresh scores to the session, then plays its cue and takes the newly eliminated cars
 * out of the race.
 */
#include "qv-sandbox/elimination.hpp"

#include <iterator>
#include <ranges>

#include "qv-sandbox/sim.hpp"

namespace qv_sandbox {

void Elimination::tick(Sim& race) {
    scores_.assign(1, race.player_score());
    for (const AiCar& opponent : race.ai->cars) scores_.push_back(opponent.race.score(*race.track));
    // Counted before the update, so that the loop below skips those who were taken out in earlier
    // ticks.
    const std::size_t already_out = session_.eliminated().size();
    session_.update(qv_physics::World::dt, scores_);

    constexpr std::string_view cues[] = {"Menu/Elimination/counter",       "Menu/Elimination/danger",
                                         "Menu/Elimination/eliminated",    "Menu/Elimination/warning_beep1",
                                         "Menu/Elimination/warning_beep2", "Menu/Elimination/warning_beep3"};
    // The cue's value is the index into the table, so their orders must agree. A value past its
    // end is silent.
    const auto cue = static_cast<std::size_t>(session_.cue(0));
    if (cue < std::size(cues)) race.sounds.push_back(cues[cue]);

    for (const std::uint32_t racer : session_.eliminated() | std::views::drop(already_out)) race.take_out(racer);
}

Placing Elimination::placing(const Sim& race) const {
    // The rules have not seen any racer before the start.
    const bool started = race.race->phase != Race::Phase::Waiting;
    return Placing::in_order(started ? session_.order() : race.finishing_order());
}

std::optional<qv_career::career::Outcome> Elimination::outcome(const Sim&) const {
    return session_.finished(0) ? std::optional(session_.outcome()) : std::nullopt;
}

EventHud Elimination::hud(const Sim&) const {
    return {.countdown = session_.time_left(0)};
}

}  // namespace qv_sandbox
