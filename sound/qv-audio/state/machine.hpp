#pragma once

#include <vector>

#include "qv-audio/state/slot.hpp"
#include "qv-math/random.hpp"

// What the player hears of driving beyond revs and load: gears that are changed, the wobble after it, the rev limiter,
// skids, pops and clunks. Several states may hold at once; each of them changes the slots in its turn.
namespace qv_audio::state {

enum class State { Drive, Skid, RevLimiter, Wobble, UpShift, DownShift };

// What all states work on.
struct Context {
    Slot slots;
    bool aggression_is_given = false;  // by the slot of that name, instead of by the engine's work
    qv_math::Random shifts;
    qv_math::Random pops;
    qv_math::Random limiter;
    qv_math::Random volumes;
};

class Machine {
public:
    // Wobble and the two shifts exclude each other, and no shift interrupts a wobble.
    void enter(State state, Context& context);

    // One tick. The slots hold the car's state; afterwards they hold the engine's.
    void frame(Context& context);

    bool is_active(State state) const;
    const std::vector<State>& active() const { return active_; }  // in the order in which they were entered

private:
    void enter_what_is_due(Context& context);
    bool update(State state, Context& context);  // whether the state stays
    void leave(State state, Context& context);

    std::vector<State> active_ = {State::Drive};
    int wobbles_ = 0;  // 0 to 5, chooses the next one's shape
};

}  // namespace qv_audio::state
