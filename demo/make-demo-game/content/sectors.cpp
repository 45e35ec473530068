/*
 * Cuts the ground, centred on the origin, into a square grid numbered along x first, then z;
 * corners and at turn numbers into places and back.
 */
#include "make-demo-game/content/sectors.hpp"

#include <algorithm>

#include "make-demo-game/content/track.hpp"

namespace demo::sectors {

namespace {

constexpr float size = ground_size / columns;  // m

}  // namespace

std::string name(std::size_t sector) {
    return "q" + std::to_string(sector + 1);
}

Corners corners(std::size_t sector, float margin) {
    const float x = static_cast<float>(sector % columns) * size - ground_size / 2;
    const float z = static_cast<float>(sector / columns) * size - ground_size / 2;
    const float left = x - margin, right = x + size + margin, front = z - margin, back = z + size + margin;
    return {{{left, front}, {right, front}, {right, back}, {left, back}}};
}

std::size_t at(float x, float z) {
    const auto cell = [](float place) {
        const float share = (place + ground_size / 2) / size;
        // Clamped before the cast, as a negative float has no defined unsigned value; places
        // outside the ground thus count to the nearest edge sector.
        return static_cast<std::size_t>(std::clamp(share, 0.f, static_cast<float>(columns - 1)));
    };
    return cell(z) * columns + cell(x);
}

}  // namespace demo::sectors
