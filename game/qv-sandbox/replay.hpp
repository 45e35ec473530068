#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "frame-host/display.hpp"
#include "qv-sandbox/script.hpp"
#include "qv-sandbox/sim.hpp"

// Races driven by a script, as text: a line of names, then one line for each tick, with tabs between the values.
namespace qv_sandbox::replay {

// From a tick on, the player holds these buttons.
struct ButtonEvent {
    std::uint64_t tick;
    Buttons buttons;
};

// What he holds at a tick, of events in the order of their ticks.
Buttons held_at(std::span<const ButtonEvent> buttons, std::uint64_t tick);

// Both drive until the race has run `ticks` ticks, in frames of a display of so many Hz.
std::string run(Sim& sim, const Script& script, std::uint64_t ticks, qv_game::LoopKind pacing, float frame_rate);

// The same with buttons, and with what the race's rules say of the player.
std::string run_race(Sim& sim, const Script& script, std::span<const ButtonEvent> buttons, std::uint64_t ticks,
                     qv_game::LoopKind pacing, float frame_rate);

// The line of a tick. `controls` are those that were given for it.
std::string row(std::uint64_t tick, const TickReport& report, const CarControls& controls);

}  // namespace qv_sandbox::replay
