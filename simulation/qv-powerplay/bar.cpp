/*
 * Works out what power a car earns in a tick from drifting, flying and following another car, by
 * rules read from a text table. Scoring::from_params begins with the defaults and overwrites what
 * the table has. Bar::step adds up the three sources and returns the sum; adding it to the level
 * is left to the owner. Drifts and slipstreams last over many ticks, so each car needs its own
 * Bar, stepped once a tick.
 */
#include "qv-powerplay/bar.hpp"

#include <algorithm>
#include <cmath>

#include "qv-ai/params.hpp"
#include "qv-assets/params_table.hpp"
#include "qv-math/math.hpp"

namespace qv_powerplay {

namespace {

// One group of the rules.
struct Group {
    const qv_assets::params::Table& table;
    std::string_view name;

    void number(std::string_view key, float& value) const {
        const auto* entry = table.find(name, key);
        if (entry) value = qv_ai::params::number(entry->value).value_or(value);
    }
    // A switch that is no yes or no counts as a no.
    void enabled(bool& value) const {
        // Without an entry the default stays, so a group that the table leaves out is not switched
        // off.
        const auto* entry = table.find(name, "Power enabled");
        if (!entry) return;
        const bool* boolean = std::get_if<bool>(&entry->value);
        value = boolean && *boolean;
    }
};

// How far x is between two values, from 0 to 1. Where they are equal, it is at the first one.
float share_between(float x, float from, float to) {
    // The test for equality avoids a division by zero. With 1 and 30 as ends, x = 15.5 gives 14.5
    // / 29 = 0.5.
    return to == from ? 0 : std::clamp((x - from) / (to - from), 0.0f, 1.0f);
}

float jump_rate(const Scoring& scoring, float speed) {
    const auto& jump = scoring.jump;
    if (speed < jump.speed_min) return 0;
    // Tested before the mix, so that two equal speeds give the highest rate: with both at 0, as by
    // default, every jump earns 25 per second.
    if (speed >= jump.speed_max) return jump.rate_max;
    return qv_math::mix(jump.rate_min, jump.rate_max, share_between(speed, jump.speed_min, jump.speed_max));
}

}  // namespace

Scoring Scoring::from_params(std::string_view text) {
    const qv_assets::params::Table table(text);
    Scoring scoring;
    Group{table, "RaceSetup/Scoring"}.enabled(scoring.enabled);

    const Group drifting = {table, "RaceSetup/Scoring/Drifting"};
    drifting.enabled(scoring.drift.enabled);
    drifting.number("Speed in mph (min)", scoring.drift.speed_min);
    drifting.number("Angle in degrees (min)", scoring.drift.angle_min);
    drifting.number("Drifting Power Per Meter", scoring.drift.per_metre);
    drifting.number("Drifting Power Per Meter Increase Multi", scoring.drift.increase_multi);
    drifting.number("Drifting Power Per Meter Increase Power", scoring.drift.increase_power);

    const Group jumping = {table, "RaceSetup/Scoring/Jumping"};
    jumping.enabled(scoring.jump.enabled);
    jumping.number("Power per second (min)", scoring.jump.rate_min);
    jumping.number("Power per second (max)", scoring.jump.rate_max);
    jumping.number("Speed in mph (min)", scoring.jump.speed_min);
    jumping.number("Speed in mph (max)", scoring.jump.speed_max);

    const Group drafting = {table, "RaceSetup/Scoring/Drafting"};
    drafting.enabled(scoring.draft.enabled);
    drafting.number("Power per second (min)", scoring.draft.rate_min);
    drafting.number("Power per second (max)", scoring.draft.rate_max);
    drafting.number("Distance from opponent (min)", scoring.draft.distance_min);
    drafting.number("Distance from opponent (max)", scoring.draft.distance_max);
    drafting.number("Half Cone angle (deg)", scoring.draft.half_cone);
    drafting.number("Speed in mph (min)", scoring.draft.speed_min);
    drafting.number("Time in secs (min)", scoring.draft.time_min);
    drafting.number("Debounce Time", scoring.draft.debounce);

    Group{table, "RaceSetup/Scoring/NearMiss/Environmental"}.number("Power awarded", scoring.near_miss_power);
    return scoring;
}

float Bar::step(const Scoring& scoring, const BarInput& input) {
    // Returns before drift and draft run, so their memory stands still while scoring is off.
    if (!scoring.enabled) return 0;
    float earned = drift(scoring, input);
    if (input.airborne && scoring.jump.enabled) earned += jump_rate(scoring, input.speed) * input.dt;
    return earned + draft(scoring, input);
}

float Bar::drift(const Scoring& scoring, const BarInput& input) {
    const auto& rules = scoring.drift;
    const bool was_drifting = drifting_;
    // The angle must be above 0 as well as at the minimum, or a car going straight would drift
    // under the default minimum of 0.
    drifting_ = input.speed >= rules.speed_min && input.drift_angle > 0 && input.drift_angle >= rules.angle_min &&
                !input.airborne;
    if (!drifting_ || !rules.enabled) return 0;
    if (!was_drifting) drift_distance_ = drift_paid_ = 0;
    drift_distance_ += input.moved;
    const auto grown = static_cast<float>(std::pow(double{drift_distance_}, double{rules.increase_power}));
    const float worth = rules.per_metre * drift_distance_ + rules.increase_multi * grown;
    // The whole drift is valued anew and only the growth is paid. By the defaults 10 m are worth
    // about 0.80 and 20 m about 1.76, so the second ten metres earn about 0.96.
    const float earned = worth - drift_paid_;
    drift_paid_ = worth;
    return earned;
}

float Bar::draft(const Scoring& scoring, const BarInput& input) {
    const auto& rules = scoring.draft;
    if (!input.draft || input.speed < rules.speed_min) {
        draft_gap_ += input.dt;
        // A gap shorter than the debounce pays nothing but keeps the time gathered, so a short
        // swerve does not start the wait again.
        if (draft_gap_ >= rules.debounce) {
            draft_time_ = 0;
            draft_paying_ = false;
        }
        return 0;
    }
    draft_gap_ = 0;
    draft_time_ += input.dt;
    // Once set, this stays until a long enough gap clears it.
    if (draft_time_ >= rules.time_min) draft_paying_ = true;
    if (!draft_paying_ || !rules.enabled) return 0;
    // The rate rises with the distance: by the defaults a car 15.5 m behind earns 5 + 0.5 × 15 =
    // 12.5 per second.
    const float share = share_between(*input.draft, rules.distance_min, rules.distance_max);
    return input.dt * qv_math::mix(rules.rate_min, rules.rate_max, share);
}

}  // namespace qv_powerplay
