/*
 * Keeps the scores, lives, countdown and end of a survival race as small separate states. Each is
 * filled from a setup and then fed once per tick by its owner, who also carries results from one
 * to the other, as no state here calls another. Awards are paid for what is new since the last
 * call, so the counters of what is already paid have to live as long as the race. Opponents'
 * scores are drawn up front, and the player's is placed among them.
 */
#include "qv-modes/survival.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <compare>
#include <limits>
#include <numeric>
#include <string>

namespace qv_modes {

std::size_t survival::place_of(float score, const ScoreTable& scores) {
    const auto is_better = [&](float other) { return other > score; };
    // Starts at 1 because slot 0 is the player's and holds no score. Against 900, 700 and 500, a
    // score of 700 has one better and takes place 1, counted from 0.
    return static_cast<std::size_t>(std::count_if(scores.begin() + 1, scores.end(), is_better));
}

std::vector<std::uint32_t> survival::order(float score, const ScoreTable& scores) {
    std::vector<std::uint32_t> order(scores.size() - 1);
    std::iota(order.begin(), order.end(), 1);
    // Equal opponents stay in the order of their index. strong_order also ranks NaN, which a plain
    // comparison would not, and the sort needs a consistent order.
    std::ranges::stable_sort(
        order, [&](std::uint32_t a, std::uint32_t b) { return std::strong_order(scores[a], scores[b]) > 0; });
    order.insert(order.begin() + static_cast<std::ptrdiff_t>(place_of(score, scores)), 0);
    return order;
}

float survival::round_score(float score, std::int32_t step) {
    constexpr float limit = 0x1p31f;
    // Written as a negation so that NaN fails it too. Beyond these limits the cast to 32 bits
    // would be undefined. Within them 1290 with step 100 gives 1200, and -150 gives -100; `step`
    // must not be 0.
    if (!(score >= -limit && score < limit)) return -limit;
    return static_cast<float>(static_cast<std::int32_t>(score) / step * step);
}

namespace survival {

static std::optional<std::array<float, 8>> read_scores(const setup::Setup& overlay, std::string_view section) {
    std::array<float, 8> scores;
    for (std::size_t i = 0; i < scores.size(); ++i) {
        // The players in the text count from 1: index 0 reads "001;Survival Score for player 1".
        // One missing score voids the whole table.
        const auto score = overlay.num(section, fmt::format("{0:03};Survival Score for player {0}", i + 1));
        if (!score) return std::nullopt;
        scores[i] = *score;
    }
    return scores;
}

std::optional<PlaceTables> PlaceTables::from_overlay(const setup::Setup& overlay) {
    const std::string section = "RaceSetupOverlay/DCB/Survival";
    const auto scores1 = read_scores(overlay, section + "/Scores1");
    const auto scores2 = read_scores(overlay, section + "/Scores2");
    const auto episode = overlay.num(section + "/Scores2", "000;Episode where this scores apply");
    const auto randomness = overlay.num(section, "000;Survival max randomness (in points)");
    if (!scores1 || !scores2 || !episode || !randomness) return std::nullopt;
    return PlaceTables{*scores1, *scores2, qv_base::to_int<std::int32_t>(*episode), *randomness};
}

ScoreTable PlaceTables::generate(std::int32_t for_episode, qv_math::ModeRandom& random) const {
    const std::array<float, 8>& scores = for_episode == episode ? scores2 : scores1;
    ScoreTable table{};
    // Takes one draw for each of the seven opponents, in order of index, so the same state of
    // `random` gives the same table. The first score of the text goes unused, as slot 0 is the
    // player's.
    for (std::size_t racer = 1; racer < table.size(); ++racer)
        table[racer] = round_score(scores[racer] + random.next() * randomness, 100);
    return table;
}

TruckScore TruckScore::from_setup(const setup::Setup& setup) {
    constexpr std::string_view section = "Scoring/TrucksOvertaken";
    return {.base = setup.num(section, "Base Value", 0),
            .increase = setup.num(section, "Per Overtake Increase (multiple of base value)", 0),
            .enabled = setup.flag(section, "Enabled (Score)")};
}

std::optional<float> TruckScore::update(std::int32_t overtakes) {
    if (!enabled || overtakes <= counted) return std::nullopt;
    const auto more = static_cast<float>(overtakes - counted);
    counted = overtakes;
    // `overtakes` is the total so far, and new ones are all paid at the rate of the latest. With
    // base 100 and increase 0.5, going from 1 to 3 pays 2 * 100 * (1 + 2 * 0.5) = 400.
    return more * base * (1 + static_cast<float>(overtakes - 1) * increase);
}

DistanceScore DistanceScore::from_setup(const setup::Setup& setup) {
    constexpr std::string_view section = "Scoring/DistanceRaced";
    return {.earn = setup.num(section, "Earn X Score", 0),
            .every = setup.num(section, "Every Y Meters", 0),
            .enabled = setup.flag(section, "Enabled (Score)")};
}

float DistanceScore::update(float distance) {
    if (!enabled || every <= 0 || !(distance - counted > every)) return 0;
    const float times = std::trunc((distance - counted) / every);
    // Only full stretches are counted, so the rest carries over. With 10 points every 100 m, 250 m
    // pays 20 and leaves 50 m open. Exactly 100 m pays nothing yet, as the test above wants more
    // than a stretch.
    counted += times * every;
    return times * earn;
}

LivesConfig LivesConfig::from_setup(const setup::Setup& setup) {
    constexpr std::string_view section = "Logic/Lives", sudden_death = "Logic/Lives/Sudden Death";
    LivesConfig config;
    config.enabled = setup.flag(section, "Enabled");
    config.lives = setup.whole(section, "Starting Number of Lives", config.lives);
    config.show_damage_critical = setup.flag(section, "Show Damage Critical Message");
    config.show_dnf = setup.flag(section, "Show DNF If Out Of Lives");
    config.sudden_death = setup.flag(sudden_death, "Disable Component When Countdown Time Left");
    config.max_sudden_death = setup.num(sudden_death, "Maximum Sudden Death Duration", config.max_sudden_death);
    return config;
}

Lives::Lives(const LivesConfig& lives_config) : config(lives_config), left(lives_config.lives) {}

void Lives::run_sudden_death(float dt) {
    if (config.max_sudden_death <= 0) return;
    // start_sudden_death() has to come first: from the initial 0 the first positive `dt` would
    // take all lives. `out` follows with the next update().
    sudden_death_left -= dt;
    if (sudden_death_left < 0) left = 0;
}

static bool is_wrecked(std::uint32_t state) {
    return state >= 1 && state <= 3;
}

bool Lives::enters_wreck(std::uint32_t state) const {
    // Neither this nor update() stores the new state. wreck_state has to be set to it after each
    // tick, or one wreck would cost a life in every tick it lasts.
    return is_wrecked(state) && !is_wrecked(wreck_state);
}

void Lives::update(std::uint32_t state, float elapsed, bool is_safe) {
    constexpr float safe_start = 1;  // s
    constexpr std::uint32_t critical = 3;
    if (elapsed > safe_start && enters_wreck(state) && !is_safe && left > 0) --left;

    // Looks at the lives after the loss above: with two left, a change from 0 to 3 takes one and
    // reports critical damage in the same tick.
    if (state == critical && config.show_damage_critical && left == 1) {
        damage_critical = true;
    } else if (left < 1) {
        out = true;
        dnf = config.show_dnf;
    }
}

End End::from_setup(const setup::Setup& setup) {
    return {.wait_before_end = setup.num("Logic/EndGame", "Wait Time Before Ending Game", -1)};
}

void End::update(float dt, bool is_due, float elapsed) {
    // Once begun, the wait runs on even if `is_due` turns false. The tick that starts it takes
    // nothing off, and without a positive wait the race finishes at once.
    if (waiting) {
        wait_left -= dt;
        if (wait_left < 0) finished = elapsed;
    } else if (is_due && wait_before_end > 0) {
        waiting = true;
        wait_left = wait_before_end;
    } else if (is_due) {
        finished = elapsed;
    }
}

CountdownConfig CountdownConfig::from_setup(const setup::Setup& setup) {
    const std::string section = "Logic/Countdown", wreck = section + "/Wreck", overtake = section + "/Truck Overtake",
                      barrels = section + "/Barrel Pickups", nemesis = section + "/Nemesis Destroyed";
    CountdownConfig config;
    config.enabled = setup.flag(section, "Enabled");
    config.initial = setup.num(section, "Initial Countdown", config.initial);
    // The amounts are read only for a reward that is enabled; otherwise they keep their defaults.
    if (config.wreck = setup.flag(wreck, "Enabled"); config.wreck)
        config.per_victim = setup.num(wreck, "Time Increase Per Victim", 0);
    if (config.overtake = setup.flag(overtake, "Enabled"); config.overtake) {
        config.per_overtake = setup.num(overtake, "Time Increase Per Overtake", 0);
        config.reduction = setup.num(overtake, "Percentage Time Award Reduction", 0);
        config.round_to = setup.whole(overtake, "Round time up to nearest", 0u);
    }
    if (config.barrels = setup.flag(barrels, "Enabled"); config.barrels)
        config.barrel_reward = setup.num(barrels, "Reward Amount", 0);
    if (config.nemesis = setup.flag(nemesis, "Enabled"); config.nemesis)
        config.nemesis_reward = setup.num(nemesis, "Reward Amount", 0);
    return config;
}

void Countdown::update(const CountdownInput& input) {
    constexpr float longest = 3600, nemesis_bonus = 5;  // s

    award = 0;
    if (!config.enabled) return;
    // Set before the check for running, so that a paused countdown has `before` equal to `left`
    // and seems to pass no second.
    before = left;
    if (!input.running) return;

    float time = left - input.dt;
    if (config.wreck && input.victims > 0) {
        award = static_cast<float>(input.victims) * config.per_victim;
        time += award;
    }
    if (!input.suppress) {
        if (config.overtake) {
            // Runs before overtake_reward(), which goes by the new total. Overtakes made while
            // rewards are suppressed never get here and are not paid later.
            overtakes += std::max(input.overtakes, 0);
            if (overtakes > best) time += static_cast<float>(overtakes - best) * overtake_reward();
            best = std::max(best, overtakes);
        }
        if (config.barrels && input.barrel) time += config.barrel_reward;
        if (config.nemesis) {
            for (const auto& [destroyed, bonus] : input.nemeses) {
                if (destroyed) time += config.nemesis_reward;
                if (bonus) time += nemesis_bonus;
            }
        }
    }
    // Clamped only after the rewards, so one that comes in the last tick still saves the
    // countdown: 0.01 s left, less 0.02, plus 5 gives 4.99.
    left = std::clamp(time, 0.0f, longest);
}

// In whole seconds, less from one overtake to the next.
float Countdown::overtake_reward() const {
    // The first overtake has the exponent 0 and earns the full amount, even with a reduction of 0.
    const auto share = static_cast<float>(std::pow(double{config.reduction}, overtakes - 1));
    const std::int64_t reward = qv_base::to_int<std::int32_t>(std::ceil(config.per_overtake * share));
    // A round_to of 0 means no rounding and must be tested before the division. With 10 s, factor
    // 0.8 and steps of 5, the third overtake gives 6.4, then 7, then 10. The 64 bits keep a
    // negative reward signed beside the unsigned round_to; division cuts it towards zero, which is
    // already up.
    if (config.round_to == 0 || reward % config.round_to == 0) return static_cast<float>(reward);
    const std::int64_t below = reward / config.round_to * config.round_to;
    return static_cast<float>(reward > 0 ? below + config.round_to : below);
}

}  // namespace survival

}  // namespace qv_modes
