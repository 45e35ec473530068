/*
 * Turns how much of each look is wanted into how much of it is seen, with waits and fades between.
 * The states run independently, each with its own phase and clock. A step first chooses the phase
 * from the time gathered so far, then adds the new time, then works out the weight, so a state
 * changes phase at most once per step.
 */
#include "qv-world/post_states.hpp"

#include <algorithm>
#include <string>

namespace qv_world {

// The position is the index into `PostWeights`, and the text is part of a path in the database, so
// neither can change alone. Too few names would still compile and leave empty ones at the end.
const std::array<std::string_view, post_state_count> post_states::names = {
    "Crash",
    "Hud Message",
    "Area Of Effect",
    "Powerplay Button Active",
    "Respot",
    "High_Speed",
    "Jump",
    "Start Grid",
    "Race Finished",
    "PowerPlay Triggered Small Explosion",
    "PowerPlay Triggered Large Explosion",
    "PowerPlay Triggered Non Explosive",
    "Powerplay Takedown",
    "Rubberneck",
    "Powerplay Route Changer",
    "Pause Menu",
    "Results Screen",
    "Danger State",
    "Damage",
    "Explosion Flash",
    "Car Porn Mode",
    "Frontend 01",
    "Frontend 02",
    "Frontend 03",
    "Frontend 04",
    "Frontend 05",
    "Frontend 06",
    "Frontend 07",
    "Frontend 08",
    "Frontend 09",
    "Frontend 10",
    "Frontend 11",
    "Frontend 12",
    "Frontend 13",
    "Frontend 14",
    "Frontend 15",
};

PostStateMachine::PostStateMachine(const tuning::Table& database) {
    for (std::size_t i = 0; i < states_.size(); ++i) {
        const std::string group = "PostProcessDatabase/" + std::string(post_states::names[i]);
        // A missing time counts as 0, which makes a look come or go without that wait or fade.
        const auto seconds = [&](std::string_view key) { return tuning::number(database, group, key).value_or(0); };
        states_[i].fade_in = seconds("b; Fade In Time");
        states_[i].fade_out = seconds("c; Fade Out Time");
        states_[i].wait_in = seconds("ca; Wait In Time");
        states_[i].wait_out = seconds("ca; Wait Out Time");
    }
}

PostWeights PostStateMachine::step(float dt, const PostWeights& wanted) {
    PostWeights seen;
    for (std::size_t i = 0; i < states_.size(); ++i) seen[i] = states_[i].step(dt, wanted[i]);
    return seen;
}

// A fade shows from its first step: with a `fade_in` of 0.5 and a `dt` of 0.1, a look that was off
// gets 0.2.
float PostStateMachine::State::step(float dt, float wanted) {
    choose_phase(wanted > 0);
    time += dt;
    return weight(wanted);
}

// A look that is called for again while it fades out goes first and comes anew.
void PostStateMachine::State::choose_phase(bool is_wanted) {
    switch (phase) {
        case Phase::Off:
            if (is_wanted) enter(first_phase());
            break;
        case Phase::WaitIn:
            if (!is_wanted) {
                enter(Phase::Off);
            } else if (time >= wait_in) {
                enter(fade_in > 0 ? Phase::FadeIn : Phase::On);
            }
            break;
        case Phase::FadeIn:
            if (time >= fade_in) {
                enter(is_wanted ? Phase::On : last_phase());
            } else if (!is_wanted && fade_out > 0) {
                phase = Phase::FadeOut;  // and goes on from the same weight
                // Set without `enter`, which would reset the time. A quarter into the fade in,
                // with a `fade_out` of 4, the time becomes 3 and the weight (4 - 3) / 4 is again a
                // quarter.
                time = (1 - time / fade_in) * fade_out;
            } else if (!is_wanted) {
                enter(Phase::Off);
            }
            break;
        case Phase::On:
            if (!is_wanted) enter(wait_out > 0 ? Phase::WaitOut : last_phase());
            break;
        case Phase::WaitOut:
            // The wait runs to its end even if the look is wanted again meanwhile.
            if (time >= wait_out) enter(is_wanted ? first_phase() : Phase::FadeOut);
            break;
        case Phase::FadeOut:
            if (time >= fade_out) enter(is_wanted ? first_phase() : Phase::Off);
            break;
    }
}

void PostStateMachine::State::enter(Phase next) {
    phase = next;
    time = 0;
}

PostStateMachine::Phase PostStateMachine::State::first_phase() const {
    if (wait_in > 0) return Phase::WaitIn;
    return fade_in > 0 ? Phase::FadeIn : Phase::On;
}

float PostStateMachine::State::weight(float wanted) {
    switch (phase) {
        case Phase::Off:
        case Phase::WaitIn:
            return 0;
        case Phase::FadeIn:
            return std::min(time / fade_in, 1.0f);
        case Phase::On:
            // Kept for `WaitOut`, when the wanted weight has already dropped to 0.
            held = wanted;
            return std::clamp(wanted, 0.0f, 1.0f);
        case Phase::WaitOut:
            return std::clamp(held, 0.0f, 1.0f);
        case Phase::FadeOut:
            // `WaitOut` leads here even when `fade_out` is 0, so the division needs this check.
            return fade_out > 0 ? std::clamp((fade_out - time) / fade_out, 0.0f, 1.0f) : 0;
    }
    return 0;
}

}  // namespace qv_world
