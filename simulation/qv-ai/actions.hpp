#pragma once

#include <cstddef>
#include <optional>
#include <span>

namespace qv_ai::actions {

// The action with the highest score, the first one of equals. Scores of -1 and below stand for actions that are out of
// the question.
std::optional<std::size_t> select(std::span<const float> scores);

}  // namespace qv_ai::actions
