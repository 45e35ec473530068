#include "make-demo-game/content/wheels.hpp"

#include <cmath>
#include <numbers>

#include "make-demo-game/content/materials.hpp"
#include "make-demo-game/content/paint.hpp"
#include "writers/functions.hpp"

namespace demo::wheels {

namespace {

// The left half shows a tyre with a light rim of five spokes, the right half its tread.
Shade wheel(float x, float y) {
    if (x > 0.5f)
        return std::fmod(std::floor(32 * y + 8 * std::abs(x - 0.75f)), 2.f) == 0 ? Shade{0.2f, 0.2f, 0.2f}
                                                                                 : Shade{0.11f, 0.11f, 0.11f};
    const float across = 4 * x - 1, up = 2 * y - 1, radius = std::hypot(across, up);
    if (radius > 0.7f) return radius > 0.86f && radius < 0.9f ? Shade{0.2f, 0.2f, 0.2f} : Shade{0.08f, 0.08f, 0.08f};
    const bool is_rim = radius > 0.62f || radius < 0.16f;
    const bool is_spoke = cos(5 * atan2(up, across)) > 0.35f - 0.5f * radius + 0.3f;
    if (is_rim || is_spoke) return Shade{0.78f, 0.79f, 0.82f} * (0.8f + 0.25f * radius);
    return {0.13f, 0.13f, 0.14f};
}

}  // namespace

std::vector<ModelPart> model(float radius, float half_width, int corners) {
    ModelPart part = part_in("wheel");
    const auto turned = [&](int corner) {
        return 2 * std::numbers::pi_v<float> * static_cast<float>(corner) / static_cast<float>(corners);
    };
    for (int i = 0; i <= corners; ++i) {
        const Point out = {0, cos(turned(i)), sin(turned(i))};
        for (const float side : {-half_width, half_width}) {
            const float along = 4 * static_cast<float>(i) / static_cast<float>(corners);
            part.vertices.push_back({Point{side, 0, 0} + radius * out, out, {side < 0 ? 0.52f : 0.98f, along}});
        }
    }
    for (int i = 0; i < corners; ++i) {
        for (const int corner : {0, 2, 3, 0, 3, 1}) part.indices.push_back(static_cast<std::uint16_t>(2 * i + corner));
    }
    for (const float side : {1.f, -1.f}) {
        // The rim lies a little deeper than the tyre.
        const auto first = static_cast<std::uint16_t>(part.vertices.size());
        part.vertices.push_back({{side * (half_width - 0.05f), 0, 0}, {side, 0, 0}, {0.25f, 0.5f}});
        for (int i = 0; i <= corners; ++i) {
            const float up = cos(turned(i)), on = sin(turned(i));
            part.vertices.push_back({{side * half_width, radius * up, radius * on},
                                     {side, 0, 0},
                                     {0.25f + 0.245f * on, 0.5f - 0.49f * up}});
        }
        if (side < 0) {  // towards the car it is plain rubber
            for (std::size_t i = first; i < part.vertices.size(); ++i) part.vertices[i].texture = {0.25f, 0.1f};
        }
        for (int i = 1; i <= corners; ++i) {
            const int next = first + i + 1, here = first + i;
            for (const int corner : {static_cast<int>(first), side > 0 ? here : next, side > 0 ? next : here})
                part.indices.push_back(static_cast<std::uint16_t>(corner));
        }
    }
    return {part};
}

Bytes textures() {
    return demo::textures::container({texture("wheel", paint(256, 128, wheel))});
}

}  // namespace demo::wheels
