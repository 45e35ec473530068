#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "qv-career/outcome.hpp"
#include "qv-math/random.hpp"
#include "qv-modes/setup.hpp"
#include "qv-modes/survival.hpp"
#include "qv-modes/timetrial.hpp"

// The rules of the two modes with a helicopter. In an air strike the player scores against seven opponents; in an air
// revenge the player has to destroy the helicopter, against seven times.
namespace qv_modes::heli {

// The opponents' scores of an air strike. What is drawn for place k, 1 to 7, begins with the score of "player k".
struct StrikeTable {
    std::array<float, 8> scores{};  // player 1's first
    float randomness = 0;           // points, at most

    static std::optional<StrikeTable> from_overlay(const setup::Setup& overlay);
};

// The opponents' times of an air revenge, for a value of the career's difficulty.
std::optional<timetrial::TimeTable> revenge_times(const setup::Setup& overlay, float difficulty,
                                                  qv_math::ModeRandom& random);

struct DamageConfig {
    std::int32_t life = 16;
    std::int32_t damage1 = 1;  // of each hit
    std::int32_t damage2 = 4;  // of a hit of level two
    bool destroyable = false;

    static DamageConfig from_template(const setup::Setup& helicopter);
};

// Points for hitting and destroying helicopters: the sooner after the first hit, the more.
struct DestroyedScore {
    float high = 0, low = 0;
    float fade = 0;       // s, from high to low
    float per_death = 0;  // more for each one destroyed, in multiples
    float damaged = 0;    // for the first hit
    std::int32_t scored = 0;
    float timer = 0;  // s, since the first hit
    bool enabled = false;
    bool timing = false;
    bool hit = false;

    struct Awards {
        float damaged = 0;
        float destroyed = 0;
        std::int32_t last_destroyed = 0;  // what destroying one now is worth
        bool was_hit = false;
        bool was_destroyed = false;
    };

    static DestroyedScore from_setup(const setup::Setup& setup);
    Awards update(float dt, std::int32_t destroyed_count, bool is_hit);
};

struct HeliInput {
    float dt = 0;                   // s
    std::uint32_t wreck_state = 0;  // as in wreck::Rider: 1 to 3 while the player is wrecked
    std::int32_t hits = 0;          // on the helicopter
    bool is_safe = false;           // no life can be lost in this tick
};

struct HeliStatus {
    float health = -1;        // 0 to 1; negative when nothing can destroy it
    std::int32_t stage = -1;  // of its damage; negative when it has none
    bool destroyed_now = false;
    bool destroyed = false;
};

struct Session {
    bool revenge = false;
    DamageConfig helicopter;
    DestroyedScore destroyed_score;
    survival::Lives lives;
    survival::End end;
    bool end_on_lives = false;
    bool end_on_destroyed = false;

    std::int32_t damage = 0;
    bool destroyed = false;
    bool level_two = false;       // the shot on its way is one of level two
    bool level_two_done = false;  // and has hit
    float elapsed = 0;            // s
    float score = 0;

    Session(bool revenge, const setup::Setup& setup, const setup::Setup& helicopter_template);

    void mark_level_two();  // the next hit counts as one of level two
    HeliStatus update(const HeliInput& input);
    bool finished() const { return end.finished.has_value(); }

    // `opponents` holds scores for an air strike, times for an air revenge.
    qv_career::career::Outcome finish(const std::array<float, 8>& opponents) const;

private:
    void take_hits(std::int32_t hits);
    void update_lives(const HeliInput& input);
    HeliStatus status() const;
};

}  // namespace qv_modes::heli
