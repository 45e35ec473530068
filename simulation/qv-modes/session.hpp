#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "qv-career/outcome.hpp"
#include "qv-modes/elimination.hpp"
#include "qv-modes/rank.hpp"
#include "qv-modes/setup.hpp"

namespace qv_modes::session {

// The rules of one elimination race, from its start to its end. Racer 0 is the player.
class Session {
public:
    // Nothing for a mode that needs no such rules, or that wants racers eliminated in a way that nobody runs, and for
    // fewer than two racers.
    static std::optional<Session> create(const setup::Setup& setup, std::size_t racer_count);

    // Runs one tick. `progress` has the metres that each racer has come.
    void update(float dt, std::span<const float> progress);

    sound::Cue cue(std::size_t racer) const;   // for this tick
    float time_left(std::size_t racer) const;  // s, until the next elimination; negative before the first interval
    std::vector<std::uint32_t> order() const;  // the leader first
    const std::vector<std::uint32_t>& eliminated() const { return eliminated_; }  // in the order in which they went out

    struct Finish {
        bool finished = false;
        float time = 0;  // s
    };
    bool finished(std::size_t racer) const { return finish_time(racer).finished; }
    Finish finish_time(std::size_t racer) const;
    bool over() const;  // whether every racer has finished
    qv_career::career::Outcome outcome() const;

private:
    Session(setup::Rules rules, elimination::Elimination elimination);

    void measure(std::span<const float> progress);
    void finish_racers();

    setup::Rules rules_;
    elimination::Elimination elimination_;
    float clock_ = 0;  // s, a 32-bit sum: the lengths of the intervals depend on its rounding
    std::vector<rank::RankStats> stats_;
    std::vector<Finish> finishes_;
    std::vector<std::uint32_t> eliminated_;
    std::vector<std::size_t> positions_;
};

}  // namespace qv_modes::session
