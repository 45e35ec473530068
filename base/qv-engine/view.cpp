#include "qv-engine/view.hpp"

#include <algorithm>
#include <cmath>

namespace qv_engine::view {

float aspect(std::uint32_t width, std::uint32_t height) {
    return static_cast<float>(std::max(width, 1u)) / static_cast<float>(std::max(height, 1u));
}

Extents extents(float vertical_fov, float aspect, Keep keep) {
    const float extent = 2 * std::tan(vertical_fov / 2);
    if (keep == Keep::Vertical) return {.width = aspect * extent, .height = extent};
    const float width = extent * (16.0f / 9.0f);
    return {.width = width, .height = width / aspect};
}

float angle(float extent) {
    return 2 * std::atan(extent * 0.5f);
}

}  // namespace qv_engine::view
