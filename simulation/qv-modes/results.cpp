/*
 * Writes points with commas between thousands, padding the groups after the first to three digits:
 * 1002003 becomes "1,002,003".
 */
#include "qv-modes/results.hpp"

#include <fmt/format.h>

namespace qv_modes {

std::string results::points_text(std::int32_t points) {
    if (points >= 1'000'000)
        return fmt::format("{},{:03},{:03}", points / 1'000'000, points / 1000 % 1000, points % 1000);
    if (points >= 1000) return fmt::format("{},{:03}", points / 1000, points % 1000);
    return std::to_string(points);
}

}  // namespace qv_modes
