#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "qv-world/tuning.hpp"

// The moments of a race and of the menus that have a look of their own, and how each look comes and goes.
namespace qv_world {

inline constexpr std::size_t post_state_count = 36;

// A number for each of them, by index.
using PostWeights = std::array<float, post_state_count>;

namespace post_states {

// "Crash", "Hud Message" … Where two looks differ about a value, the earlier one has the last word.
extern const std::array<std::string_view, post_state_count> names;

}  // namespace post_states

class PostStateMachine {
public:
    PostStateMachine() = default;                              // all looks come and go at once
    explicit PostStateMachine(const tuning::Table& database);  // which says how long that takes

    // Advances by a time in s. `wanted` says how much of each look is called for; the answer is how much of it is seen.
    PostWeights step(float dt, const PostWeights& wanted);

    bool is_fading_out(std::size_t state) const { return states_[state].phase == Phase::FadeOut; }

private:
    enum class Phase : std::uint8_t { Off, WaitIn, FadeIn, On, WaitOut, FadeOut };

    struct State {
        float fade_in = 0, fade_out = 0, wait_in = 0, wait_out = 0;  // s
        float time = 0;                                              // s in this phase
        float held = 0;                                              // the weight that was last wanted while on
        Phase phase = Phase::Off;

        float step(float dt, float wanted);
        void choose_phase(bool is_wanted);
        void enter(Phase next);
        Phase first_phase() const;
        Phase last_phase() const { return fade_out > 0 ? Phase::FadeOut : Phase::Off; }
        float weight(float wanted);
    };

    std::array<State, post_state_count> states_;
};

}  // namespace qv_world
