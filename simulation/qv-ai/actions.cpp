/*
 * Keeps the best index so far in one pass; NaN never wins, and no winner gives nullopt.
 */
#include "qv-ai/actions.hpp"

namespace qv_ai {

std::optional<std::size_t> actions::select(std::span<const float> scores) {
    std::optional<std::size_t> best;
    float highest = -1;
    for (std::size_t i = 0; i < scores.size(); ++i) {
        if (!(scores[i] > highest)) continue;
        highest = scores[i];
        best = i;
    }
    return best;
}

}  // namespace qv_ai
