#include "writers/textures.hpp"

#include <cmath>
#include <numbers>

#include "make-demo-game/content/content.hpp"
#include "writers/models.hpp"

namespace demo {

namespace {

using textures::Texture;

Colour grey(int value) {
    const auto channel = static_cast<std::uint8_t>(value);
    return {channel, channel, channel, 255};
}

// The same speckles on every run: 0 to 15.
int speckle(std::uint32_t x, std::uint32_t y) {
    std::uint32_t mixed = x * 0x9E3779B1 ^ y * 0x85EBCA77;
    mixed ^= mixed >> 15;
    mixed *= 0x2C1B3C6D;
    return static_cast<int>(mixed >> 28);
}

// White lines at both edges, and a broken one in the middle.
Colour asphalt(std::uint32_t x, std::uint32_t y) {
    const bool is_edge = x == 4 || x == 5 || x == 122 || x == 123;
    const bool is_middle = (x == 63 || x == 64) && y < 64;
    return is_edge || is_middle ? grey(225) : grey(60 + speckle(x, y));
}

Colour grass(std::uint32_t x, std::uint32_t y) {
    const int shade = speckle(x, y);
    return {static_cast<std::uint8_t>(50 + shade), static_cast<std::uint8_t>(95 + 2 * shade), 40, 255};
}

Colour bricks(std::uint32_t x, std::uint32_t y) {
    const std::uint32_t row = y / 8;
    const bool is_joint = y % 8 == 0 || (x + row % 2 * 8) % 16 == 0;
    return is_joint ? grey(170) : Colour{static_cast<std::uint8_t>(140 + speckle(x / 16, row)), 70, 50, 255};
}

// Orange with a dark stripe along the car.
Colour paint(std::uint32_t x, std::uint32_t) {
    return x >= 26 && x < 38 ? Colour{40, 45, 60, 255} : Colour{235, 120, 30, 255};
}

// A tyre with a light rim of five spokes; outside it nothing is seen.
Colour wheel(std::uint32_t x, std::uint32_t y) {
    const float across = static_cast<float>(x) - 31.5f, up = static_cast<float>(y) - 31.5f;
    const float radius = std::hypot(across, up);
    if (radius > 31) return {0, 0, 0, 0};
    const bool is_spoke = std::cos(5 * std::atan2(up, across)) > 0;
    return radius > 21 ? grey(25) : radius > 18 || is_spoke ? grey(200) : grey(70);
}

// Materials ask for their textures by the hash of the name.
Texture texture(const std::string& name, const Picture& picture, Pixels pixels = Pixels::bc1) {
    return {models::material_hash(name), name, textures::dds(picture, pixels)};
}

}  // namespace

void add_textures(Game& game) {
    const std::string level = first_level;
    const std::string car = first_car;

    // The road has a small texture in the level's container, and its full size in an entry of its own.
    const Picture road = Picture::paint(128, 128, asphalt);
    const auto streamed =
        textures::streamed_container({{texture("road", road.half().half()), textures::dds(road, Pixels::bc1)}});
    auto& level_entries = game.archives[level_archive(level)];
    level_entries.push_back({level + ".roadtextures", streamed.container});
    game.archives[stream_sector_archive(level)].push_back({level + ".streamtex.000", streamed.companion});

    level_entries.push_back(
        {level + ".textures", textures::container({texture("grass", Picture::paint(64, 64, grass)),
                                                   texture("bricks", Picture::paint(64, 64, bricks))})});

    const std::string folder = "vehicles/bodies/" + car + "/" + car;
    auto& resident = game.archives[resident_archive];
    resident.push_back({folder + ".textures", textures::container({texture("paint", Picture::paint(64, 64, paint))})});
    resident.push_back({folder + "_whls.textures",
                        textures::container({texture("wheel", Picture::paint(64, 64, wheel), Pixels::bc3)})});
}

}  // namespace demo
