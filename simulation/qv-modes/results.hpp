/*
 * Turns a number of points into text for reading.
 */
#pragma once

#include <cstdint>
#include <string>

namespace qv_modes::results {

std::string points_text(std::int32_t points);  // "1,234,567"

}  // namespace qv_modes::results
