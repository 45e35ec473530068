#pragma once

#include <algorithm>

#include "make-demo-game/content/noise.hpp"
#include "writers/models.hpp"
#include "writers/textures.hpp"

// What all who paint the demo game's textures need.
namespace demo {

// Red, green and blue from 0 to 1, as on the screen.
struct Shade {
    float red, green, blue;
    float glow = 0;  // how much light it gives in the evening

    Shade operator*(float factor) const { return {red * factor, green * factor, blue * factor}; }
};

inline Shade mix(const Shade& from, const Shade& to, float share) {
    return {std::lerp(from.red, to.red, share), std::lerp(from.green, to.green, share),
            std::lerp(from.blue, to.blue, share)};
}

inline Colour to_colour(const Shade& shade, float alpha = 1) {
    const auto channel = [](float value) {
        return static_cast<std::uint8_t>(std::clamp(value, 0.f, 1.f) * 255 + 0.5f);
    };
    return {channel(shade.red), channel(shade.green), channel(shade.blue), channel(alpha)};
}

// Several layers of clouds, each twice as fine and half as strong as the one before; from 0 to 1. x and y run from 0 to
// 1 over the texture, which shows `period` of the largest clouds in each direction.
inline float dirt(float x, float y, std::uint32_t period, std::uint32_t salt) {
    float sum = 0, weight = 0.5f;
    for (int layer = 0; layer < 4; ++layer, period *= 2, weight /= 2) {
        const auto scale = static_cast<float>(period);
        sum += weight * clouds(x * scale, y * scale, period, salt + static_cast<std::uint32_t>(layer));
    }
    return sum / 0.9375f;
}

// A texture by the name of the material that wants it.
inline textures::Texture texture(const std::string& name, const Picture& picture, Pixels pixels = Pixels::bc1) {
    return {models::material_hash(name), name, textures::dds(picture, pixels)};
}

// Asks for a shade at places from 0 to 1, from the upper left corner on.
template <typename Paint>
Picture paint(std::uint32_t width, std::uint32_t height, Paint shade) {
    return Picture::paint(width, height, [&](std::uint32_t column, std::uint32_t row) {
        return to_colour(shade((static_cast<float>(column) + 0.5f) / static_cast<float>(width),
                               (static_cast<float>(row) + 0.5f) / static_cast<float>(height)));
    });
}

}  // namespace demo
