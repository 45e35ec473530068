#pragma once

#include <cstddef>

namespace qv_ai::player {

// Whether a player of that kind, 0 to 4, may trigger power plays.
bool has_powerplay(std::size_t kind);

}  // namespace qv_ai::player
