#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "qv-career/outcome.hpp"
#include "qv-modes/convoy.hpp"
#include "qv-modes/setup.hpp"
#include "qv-modes/survival.hpp"

// The rules of a survival race: overtake trucks and drive on, for points and time, until the lives are gone.
namespace qv_modes::run {

struct SurvivalInput {
    float dt = 0;                   // s
    float distance = 0;             // m, that the player has raced; it grows on over the laps
    float speed = 0;                // mph, the player's
    std::uint32_t wreck_state = 0;  // as in wreck::Rider: 1 to 3 while wrecked
    bool is_safe = false;           // no life can be lost in this tick
    bool running = true;
};

struct Survival {
    convoy::Convoy convoy;
    convoy::LevelConfig levels;
    survival::TruckScore truck_score;
    survival::DistanceScore distance_score;
    survival::Countdown countdown;
    survival::Lives lives;
    survival::End end;

    bool in_sudden = false;               // sudden death runs: the next wrecks are the last ones
    bool sudden_begun = false;            // in this tick
    std::optional<float> sudden_started;  // s
    float elapsed = 0;                    // s, of running race
    float score = 0;
    std::int32_t overtakes_total = 0;
    std::int32_t awards = 0;  // for trucks
    std::int32_t last_award = 0;
    std::int32_t levels_lost = 0;  // by wrecks
    float wreck_cooldown = 0;      // s, in which another wreck costs no level

    // Nothing unless the mode has both lives and a countdown. The trucks stand at `distances` metres from the start
    // offset, along a loop of `loop_length`.
    static std::optional<Survival> create(const setup::Setup& setup, const setup::Setup& truck_template,
                                          float loop_length, float start_offset, std::span<const float> distances);

    // Runs one tick, unless the race is finished. Returns the number of trucks that were overtaken in order.
    std::uint32_t update(const SurvivalInput& input);

    bool finished() const { return end.finished.has_value(); }
    qv_career::career::Outcome outcome(const survival::ScoreTable& opponents) const;

    struct Speeds {
        float slowest, fastest;  // m/s
    };
    Speeds truck_speeds() const;  // the largest float and 0 without trucks

private:
    Survival(const setup::Setup& setup, const setup::Setup& truck_template, convoy::Convoy convoy);

    convoy::Convoy::Overtakes move_trucks(const SurvivalInput& input);
    void update_lives(const SurvivalInput& input);
    void lose_levels(const SurvivalInput& input);
    void add_score(float distance);
};

}  // namespace qv_modes::run
