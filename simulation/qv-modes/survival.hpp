#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "qv-math/random.hpp"
#include "qv-modes/setup.hpp"

// What the modes with scores and lives are made of: points, places, lives, the countdown and the way the race ends.
namespace qv_modes::survival {

// By racer. The player's, at 0, is still to be earned and holds 0.
using ScoreTable = std::array<float, 8>;

// The number of scores that are better; a tie goes to the player.
std::size_t place_of(float score, const ScoreTable& scores);
std::vector<std::uint32_t> order(float score, const ScoreTable& scores);  // of all racers, the first place first

// A score as it is drawn: a whole multiple of `step`, cut towards zero.
float round_score(float score, std::int32_t step);

// The opponents' scores of a track.
struct PlaceTables {
    std::array<float, 8> scores1{}, scores2{};
    std::int32_t episode = 0;  // in which scores2 count
    float randomness = 0;      // points, at most

    static std::optional<PlaceTables> from_overlay(const setup::Setup& overlay);
    ScoreTable generate(std::int32_t for_episode, qv_math::ModeRandom& random) const;
};

// Each truck is worth more than the one before.
struct TruckScore {
    float base = 0;
    float increase = 0;  // per overtake, in multiples of the base
    std::int32_t counted = 0;
    bool enabled = false;

    static TruckScore from_setup(const setup::Setup& setup);
    std::optional<float> update(std::int32_t overtakes);  // the award for those that are new
};

struct DistanceScore {
    float earn = 0;     // points
    float every = 0;    // m
    float counted = 0;  // m
    bool enabled = false;

    static DistanceScore from_setup(const setup::Setup& setup);
    float update(float distance);  // the points for the distance that is new
};

struct LivesConfig {
    bool enabled = false;
    std::int32_t lives = 3;
    bool show_damage_critical = false;
    bool show_dnf = false;
    bool sudden_death = false;    // lives count from the end of the countdown on only
    float max_sudden_death = -1;  // s, when positive

    static LivesConfig from_setup(const setup::Setup& setup);
};

struct Lives {
    LivesConfig config;
    std::int32_t left = 0;
    float sudden_death_left = 0;    // s
    std::uint32_t wreck_state = 0;  // of the last tick, as in wreck::Rider: 1 to 3 while wrecked
    bool out = false;
    bool dnf = false;  // tell the player that the race was not finished
    bool damage_critical = false;

    explicit Lives(const LivesConfig& lives_config);

    void start_sudden_death() { sudden_death_left = config.max_sudden_death; }
    void run_sudden_death(float dt);  // takes all lives when it has lasted too long
    void update(std::uint32_t wreck_state, float elapsed, bool is_safe);

    bool enters_wreck(std::uint32_t state) const;  // compared with the last tick
};

// The moment between the player's end and the end of the race.
struct End {
    float wait_before_end = -1;  // s, when positive
    bool waiting = false;
    float wait_left = 0;            // s
    std::optional<float> finished;  // s, the time of the race

    static End from_setup(const setup::Setup& setup);
    void update(float dt, bool is_due, float elapsed);
};

struct CountdownConfig {
    bool enabled = false;
    float initial = 600;  // s
    bool wreck = false;
    float per_victim = 0;  // s
    bool overtake = false;
    float per_overtake = 0;      // s
    float reduction = 0;         // factor from one overtake to the next
    std::uint32_t round_to = 0;  // s
    bool barrels = false;
    float barrel_reward = 0;  // s
    bool nemesis = false;
    float nemesis_reward = 0;  // s

    static CountdownConfig from_setup(const setup::Setup& setup);
};

struct CountdownInput {
    struct Nemesis {
        bool destroyed = false;
        bool bonus = false;  // worth a few seconds whatever the setup says
    };
    std::span<const Nemesis> nemeses;
    float dt = 0;
    std::int32_t victims = 0;
    std::int32_t overtakes = 0;  // new ones
    bool running = false;
    bool suppress = false;  // no rewards but for victims
    bool barrel = false;
};

struct Countdown {
    CountdownConfig config;
    float left = 0;    // s
    float before = 0;  // s, at the start of the tick
    float award = 0;   // s, for this tick's victims
    std::int32_t overtakes = 0;
    std::int32_t best = 0;  // overtakes that are paid

    explicit Countdown(const CountdownConfig& countdown) : config(countdown), left(countdown.initial) {}
    void update(const CountdownInput& input);

private:
    float overtake_reward() const;
};

}  // namespace qv_modes::survival
