/*
 * Looks a kind of player up in a fixed table of ability lists; kinds 0 and 3 hold 5, the power
 * play.
 */
#include "qv-ai/player.hpp"

#include <algorithm>
#include <array>

#include "qv-ai/bounded_list.hpp"
#include "qv-base/fatal.hpp"

namespace qv_ai {

bool player::has_powerplay(std::size_t kind) {
    constexpr int powerplay = 5;
    static constexpr std::array<BoundedList<int, 2>, 5> abilities = {{{0, powerplay}, {1}, {2}, {3, powerplay}, {4}}};
    return std::ranges::count(qv_base::at(abilities, kind, "kind of player"), powerplay) > 0;
}

}  // namespace qv_ai
