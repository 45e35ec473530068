#include "qv-engine/view.hpp"

#include <algorithm>
#include <cmath>

namespace qv_engine::view {

float aspect(std::uint32_t width, std::uint32_t height) {
    return static_cast<float>(std::max(width, 1u)) / static_cast<float>(std::max(height, 1u));
}

Extents extents(float vertical_fov, float aspect, Keep keep) {
    // By way of doubles: the run-time libraries' own functions for floats differ in the last digit.
    const auto extent = static_cast<float>(2 * std::tan(static_cast<double>(vertical_fov) / 2));
    if (keep == Keep::Vertical) return {.width = aspect * extent, .height = extent};
    const float width = extent * (16.0f / 9.0f);
    return {.width = width, .height = width / aspect};
}

float angle(float extent) {
    return static_cast<float>(2 * std::atan(static_cast<double>(extent) / 2));
}

}  // namespace qv_engine::view
