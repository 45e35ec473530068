#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "qv-modes/setup.hpp"
#include "qv-modes/sound.hpp"

// The clock of an elimination race. One interval follows another; who is too far behind when one ends is marked, and
// out a moment later.
namespace qv_modes::elimination {

struct Config {
    std::vector<std::string> disabled_kinds;  // ways of eliminating that the setup asks for and nobody runs
    float start_delay = 0;                    // s, before the first interval
    std::array<float, 7> interval_times;      // s
    float eliminate_delay = 1;                // s, from the end of an interval until the marked racers are out
    bool enabled = false;

    static Config from_setup(const setup::Setup& setup);
};

struct Racer {
    enum class Warning : std::uint8_t { Safe, NextToZone, InZone };

    float countdown = 0;          // s, until a marked racer is out
    float left = -1;              // s, of the running interval; negative before the first
    float prev_left = -1;         // the same, a tick ago
    std::int32_t threshold = -1;  // the first place (0 is the leader's) that the end of the interval marks
    Warning warning = Warning::Safe;
    bool eliminated = false;
    bool settled = false;  // out, or marked
    bool marked = false;

    sound::Cue cue() const { return sound::cue(prev_left, left, warning == Warning::InZone); }
};

struct Elimination {
    Config config;
    std::vector<Racer> racers;
    float interval = 0;        // s, the length of the running one; 0 while none runs
    float interval_start = 0;  // on the session's clock
    std::size_t intervals_started = 0;
    bool eliminate_now = false;  // for the one tick in which an interval ends

    Elimination(Config elimination_config, std::size_t racer_count);

    // Runs one tick: `positions` has each racer's place, `clock` is the session's. Appends who goes out to `out`.
    void update(float dt, float clock, std::span<const std::size_t> positions, std::vector<std::uint32_t>& out);

    std::size_t alive() const;

private:
    void run_interval(float clock);
    void update_racer(Racer& racer, float dt, float clock, std::int32_t position);
};

}  // namespace qv_modes::elimination
