#pragma once

#include <algorithm>
#include <cstdint>

#include "qv-math/math.hpp"

// Poses between two ticks, for drawing.
namespace qv_game {

using Transform = qv_math::Tf;

// The last two states of something that moves. `lerp(from, to, t)` must mix two of them.
template <class T>
class StatePair {
public:
    explicit StatePair(const T& state) : previous_(state), current_(state) {}

    // After a jump, so that nothing is drawn on the way.
    void teleport(const T& state) { *this = StatePair(state); }

    void push(const T& state) {
        previous_ = current_;
        current_ = state;
        ticks_ = 0;
    }

    // The state `alpha` of a tick after the latest push, where two pushes lie `span` ticks apart.
    T sample_span(std::uint32_t span, float alpha) const {
        const float t = (static_cast<float>(ticks_) + alpha) / static_cast<float>(std::max(span, 1u));
        return lerp(previous_, current_, std::clamp(t, 0.0f, 1.0f));
    }

private:
    T previous_, current_;
    std::uint32_t ticks_ = 0;  // since `current_` was set
};

}  // namespace qv_game
