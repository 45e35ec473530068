/*
 * Runs a survival race from setup to outcome. A tick moves the trucks, feeds the net overtakes to
 * the countdown, settles the lives and the end, and only then updates the overtake total, the lost
 * levels and the score. The next tick's truck level comes from those totals, so wrecks slow the
 * trucks down again.
 */
#include "qv-modes/run.hpp"

#include <algorithm>
#include <limits>
#include <utility>

namespace qv_modes::run {

std::optional<Survival> Survival::create(const setup::Setup& setup, const setup::Setup& truck_template,
                                         float loop_length, float start_offset, std::span<const float> distances) {
    if (!setup.flag("Logic/Lives", "Enabled") || !setup.flag("Logic/Countdown", "Enabled")) return std::nullopt;
    const auto speeds = convoy::TruckSpeedConfig::from_template(truck_template);
    return Survival(setup, truck_template, convoy::Convoy(loop_length, start_offset, distances, speeds));
}

Survival::Survival(const setup::Setup& setup, const setup::Setup& truck_template, convoy::Convoy trucks)
    : convoy(std::move(trucks)),
      levels(convoy::LevelConfig::from_template(truck_template)),
      truck_score(survival::TruckScore::from_setup(setup)),
      distance_score(survival::DistanceScore::from_setup(setup)),
      countdown(survival::CountdownConfig::from_setup(setup)),
      lives(survival::LivesConfig::from_setup(setup)),
      end(survival::End::from_setup(setup)) {}

std::uint32_t Survival::update(const SurvivalInput& input) {
    if (finished()) return 0;
    if (input.running) elapsed += input.dt;

    // Comes before update_lives, so in the tick that begins sudden death the trucks are not
    // boosted yet and the countdown is not suppressed yet.
    const auto [in_order, out_of_order] = move_trucks(input);
    const auto overtakes = static_cast<std::int32_t>(in_order) - static_cast<std::int32_t>(out_of_order);
    countdown.update({.dt = input.dt, .overtakes = overtakes, .running = input.running, .suppress = in_sudden});
    update_lives(input);
    end.update(input.dt, lives.out, elapsed);

    // The countdown gets the net number even when it is negative, but the total never falls. It is
    // raised before lose_levels, which uses it as a cap.
    overtakes_total += std::max(overtakes, 0);
    lose_levels(input);
    add_score(input.distance);
    // Written after update_lives and lose_levels, so that lives still has the previous state while
    // they pass it the new one.
    lives.wreck_state = input.wreck_state;
    return in_order;
}

convoy::Convoy::Overtakes Survival::move_trucks(const SurvivalInput& input) {
    constexpr float slow = 100, fast = 160, highest_level = 1000;  // mph, mph

    // With 10 overtakes, an increase of 1 and 3 levels lost, the level is 7.
    const float level = static_cast<float>(overtakes_total) * levels.level_increase - static_cast<float>(levels_lost);
    // At 130 mph the share is 0.5, and the default factors give 0.65 + 0.45 = 1.1. Outside 100 to
    // 160 mph the factor stays at pct80 or pct160.
    const float share = std::clamp((input.speed - slow) / (fast - slow), 0.0f, 1.0f);
    return convoy.update(input.dt, input.distance,
                         qv_base::to_int<std::int32_t>(std::clamp(level, 0.0f, highest_level)),
                         share * levels.pct160 + (1 - share) * levels.pct80, in_sudden);
}

void Survival::update_lives(const SurvivalInput& input) {
    sudden_begun = lives.damage_critical = lives.dnf = false;
    if (lives.config.sudden_death) {
        // With sudden death configured, lives.update is not reached while time is left, so wrecks
        // cost no life until then.
        if (countdown.left > 0) return;
        if (!in_sudden) {
            in_sudden = sudden_begun = true;
            sudden_started = elapsed;
            lives.start_sudden_death();
        }
        lives.run_sudden_death(input.dt);
    }
    lives.update(input.wreck_state, elapsed, input.is_safe);
}

void Survival::lose_levels(const SurvivalInput& input) {
    constexpr float cooldown = 3;  // s

    // Counts down only until it is negative, which is the state in which a wreck may cost levels.
    if (wreck_cooldown >= 0) wreck_cooldown -= input.dt;
    if (!lives.enters_wreck(input.wreck_state) || wreck_cooldown >= 0) return;
    const double lost = static_cast<double>(levels_lost) + levels.levels_to_lose;  // a sum that cannot overflow
    // No more levels are lost than trucks were overtaken: with 2 overtakes and 3 levels to lose, 2
    // are lost.
    levels_lost = std::min(overtakes_total, qv_base::to_int<std::int32_t>(lost));
    wreck_cooldown += cooldown;
}

void Survival::add_score(float distance) {
    // Both scorers get running totals, not what this tick added.
    if (const auto award = truck_score.update(overtakes_total)) {
        score += *award;
        ++awards;
        last_award = qv_base::to_int<std::int32_t>(*award);
    }
    score += distance_score.update(distance);
}

qv_career::career::Outcome Survival::outcome(const survival::ScoreTable& opponents) const {
    qv_career::career::Outcome outcome{
        .order = survival::order(score, opponents),
        .time = end.finished.value_or(elapsed),
        .score = qv_base::to_int<std::int32_t>(score),
    };
    for (const float points : opponents) outcome.scores.push_back(qv_base::to_int<std::int32_t>(points));
    // Slot 0 is the player's and replaces the table's own value.
    outcome.scores[0] = outcome.score;
    return outcome;
}

Survival::Speeds Survival::truck_speeds() const {
    // Starting values that the first moving truck replaces on both sides.
    Speeds speeds{std::numeric_limits<float>::max(), 0};
    for (const convoy::Truck& truck : convoy.trucks) {
        if (truck.speed < speeds.slowest) speeds.slowest = truck.speed;
        if (truck.speed > speeds.fastest) speeds.fastest = truck.speed;
    }
    return speeds;
}

}  // namespace qv_modes::run
