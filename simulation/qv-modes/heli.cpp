/*
 * Loads the numbers for the two helicopter modes and runs their session. A tick turns hits into
 * damage, damage into the destroyed flag, and that flag into points and perhaps the end of the
 * race, so the order of the steps in Session::update lets a destruction score and end the race in
 * the same tick. Once the end is set, further ticks change nothing, and finish builds the outcome
 * from the state they left.
 */
#include "qv-modes/heli.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <string>

namespace qv_modes::heli {

std::optional<StrikeTable> StrikeTable::from_overlay(const setup::Setup& overlay) {
    constexpr std::string_view section = "RaceSetupOverlay/DCB/AirStrike";
    StrikeTable table;
    for (std::size_t i = 0; i < table.scores.size(); ++i) {
        // The key counts from 0 and the player from 1: the first row is "000;Air Strike Score for
        // player 1". One missing row gives up the whole table.
        const auto score = overlay.num(section, fmt::format("{:03};Air Strike Score for player {}", i, i + 1));
        if (!score) return std::nullopt;
        table.scores[i] = *score;
    }
    const auto randomness = overlay.num(section, "008;Air Strike max randomness (in points)");
    if (!randomness) return std::nullopt;
    table.randomness = *randomness;
    return table;
}

std::optional<timetrial::TimeTable> revenge_times(const setup::Setup& overlay, float difficulty,
                                                  qv_math::ModeRandom& random) {
    constexpr std::string_view section = "RaceSetupOverlay/DCB/AirRevenge";
    const auto spread = overlay.curve(section, "000;Air Revenge  times vs DCB");
    const auto time_to_beat = overlay.num(section, "002;Air Revenge Time to beat in Season Mode (in seconds)");
    const auto randomness = overlay.num(section, "001;Air Revenge max randomness (in seconds)");
    // No defaults here: without all three values there is no table, and nothing is drawn from
    // random.
    if (!spread || !time_to_beat || !randomness) return std::nullopt;
    return timetrial::ai_times(*time_to_beat, spread->eval(difficulty), *randomness, random);
}

DamageConfig DamageConfig::from_template(const setup::Setup& helicopter) {
    constexpr std::string_view revenge = "GameLogic/Nemesis/HelicopterRevenge/cNemesisPlayerTriggerableComponent",
                               strike = "GameLogic/Nemesis/HelicopterSurvival/cNemesisPlayerTriggerableComponent";
    // The presence of a life value picks the section, and the other values are then read from that
    // same section, so the two are not mixed.
    const std::string_view section = helicopter.num(revenge, "HelicopterLife") ? revenge : strike;
    DamageConfig config;
    config.life = helicopter.whole(section, "HelicopterLife", config.life);
    config.damage1 = helicopter.whole(section, "DamageForLevelOnePowerplay", config.damage1);
    config.damage2 = helicopter.whole(section, "DamageForLevelTwoPowerplay", config.damage2);
    config.destroyable = helicopter.flag(section, "IsDestroyable");
    return config;
}

DestroyedScore DestroyedScore::from_setup(const setup::Setup& setup) {
    constexpr std::string_view section = "Scoring/HelicopterDestroyed";
    return {.high = setup.num(section, "Base Value (High)", 0),
            .low = setup.num(section, "Base Value (Low)", 0),
            .fade = setup.num(section, "High to Low timer", 0),
            .per_death = setup.num(section, "Per Death Increase (multiple of base value)", 0),
            .damaged = setup.num(section, "Base Value for Damaged", 0),
            .enabled = setup.flag(section, "Enabled (Score)")};
}

DestroyedScore::Awards DestroyedScore::update(float dt, std::int32_t destroyed_count, bool is_hit) {
    Awards awards;
    if (!enabled) return awards;

    float award = 0;
    // Runs before this tick's hit is looked at, so the timer starts to count in the tick after the
    // first hit.
    if (timing) {
        timer += dt;
        // Without a fade time the value is low from the start, which also avoids dividing by 0.
        const float faded = fade > 0 ? std::clamp(timer / fade, 0.0f, 1.0f) : 1;
        // How many were destroyed before the one being scored: a count that has just risen to 1
        // gives 0, and so no increase.
        const std::int32_t before = scored < destroyed_count ? destroyed_count - 1 : destroyed_count;
        // With high 1000, low 400, a fade of 10 s and 5 s gone, faded is 0.5 and the award 200 +
        // 500 = 700. With per_death 0.5 and two destroyed before, it doubles to 1400.
        award = (static_cast<float>(before) * per_death + 1) * (faded * low + (1 - faded) * high);
        awards.last_destroyed = qv_base::to_int<std::int32_t>(award);
    }
    if (is_hit) {
        awards.was_hit = true;
        // Later hits pay nothing here until a destruction clears the flag.
        if (!hit) awards.damaged = damaged;
        timing = hit = true;
    }
    if (scored < destroyed_count) {
        awards.was_destroyed = true;
        awards.destroyed = award;
        ++scored;
        timer = 0;
        timing = hit = false;
    }
    return awards;
}

Session::Session(bool is_revenge, const setup::Setup& setup, const setup::Setup& helicopter_template)
    : revenge(is_revenge),
      helicopter(DamageConfig::from_template(helicopter_template)),
      destroyed_score(DestroyedScore::from_setup(setup)),
      lives(survival::LivesConfig::from_setup(setup)),
      end(survival::End::from_setup(setup)),
      end_on_lives(setup.flag("Logic/EndGame", "End Condition Lives")),
      end_on_destroyed(setup.flag("Logic/EndGame", "End Condition Nemesis Destroyed")) {
    lives.start_sudden_death();
}

void Session::mark_level_two() {
    level_two = true;
    level_two_done = false;
}

HeliStatus Session::update(const HeliInput& input) {
    if (finished()) return {.destroyed = destroyed};
    elapsed += input.dt;

    take_hits(input.hits);
    // True for one tick only, since destroyed stays set afterwards. With the default values it
    // takes 16 hits of level one or 4 of level two.
    const bool destroyed_now = !destroyed && damage >= helicopter.life;
    destroyed |= destroyed_now;

    const auto awards = destroyed_score.update(input.dt, destroyed ? 1 : 0, input.hits != 0);
    score += awards.damaged + awards.destroyed;
    update_lives(input);
    // Losing the lives or destroying the helicopter ends the race only if the setup names it as an
    // end condition.
    end.update(input.dt, (lives.out && end_on_lives) || (destroyed && end_on_destroyed), elapsed);

    HeliStatus now = status();
    now.destroyed_now = destroyed_now;
    return now;
}

void Session::take_hits(std::int32_t hits) {
    if (hits == 0) return;
    double sum = damage;  // which cannot overflow, whatever a hit does
    if (!level_two) sum += static_cast<double>(hits) * helicopter.damage1;
    // The hits of a tick count together as one damage2 here, however many they are. While
    // level_two stays set, later ones add nothing until mark_level_two clears level_two_done
    // again.
    if (level_two && !level_two_done) {
        sum += helicopter.damage2;
        level_two_done = true;
    }
    damage = qv_base::to_int<std::int32_t>(sum);
}

void Session::update_lives(const HeliInput& input) {
    lives.damage_critical = lives.dnf = false;
    if (lives.config.enabled) {
        if (lives.config.sudden_death) lives.run_sudden_death(input.dt);
        lives.update(input.wreck_state, elapsed, input.is_safe);
    }
    // Stored last and even with lives disabled, so that lives.update runs while the field still
    // has the state of the previous tick.
    lives.wreck_state = input.wreck_state;
}

HeliStatus Session::status() const {
    constexpr std::int32_t damage_per_stage = 4;
    HeliStatus status{.destroyed = destroyed};
    if (helicopter.destroyable) {
        // Damage 4 of life 16 leaves a health of 0.75. A life of 0 counts as all lost, and damage
        // beyond the life is clamped to 0.
        const float lost = helicopter.life > 0 ? static_cast<float>(damage) / static_cast<float>(helicopter.life) : 1;
        status.health = std::clamp(1 - lost, 0.0f, 1.0f);
    }
    // Damage 1 to 4 is stage 0, and 5 to 8 is stage 1; without damage the stage stays at -1.
    if (damage > 0) status.stage = (damage - 1) / damage_per_stage;
    return status;
}

qv_career::career::Outcome Session::finish(const std::array<float, 8>& opponents) const {
    qv_career::career::Outcome outcome{.time = end.finished.value_or(elapsed)};
    if (revenge) {
        outcome.score = -1;
        outcome.order = timetrial::order(outcome.time, opponents);
        if (!destroyed) {  // however short the race was, it is not won
            // Racer 0 is the player, who moves from the place that the time earned to the last
            // one.
            std::erase(outcome.order, 0);
            outcome.order.push_back(0);
            outcome.time = -1;
        }
        return outcome;
    }
    outcome.score = qv_base::to_int<std::int32_t>(score);
    outcome.order = survival::order(score, opponents);
    for (const float points : opponents) outcome.scores.push_back(qv_base::to_int<std::int32_t>(points));
    // The first slot is the player's, so the value that opponents has there is replaced.
    outcome.scores[0] = outcome.score;
    return outcome;
}

}  // namespace qv_modes::heli
