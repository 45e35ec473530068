#include <algorithm>
#include <cmath>
#include <numbers>

#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/daytime.hpp"
#include "make-demo-game/content/ground.hpp"
#include "make-demo-game/content/level_looks.hpp"
#include "make-demo-game/content/materials.hpp"
#include "make-demo-game/content/paint.hpp"
#include "make-demo-game/content/shapes.hpp"
#include "make-demo-game/content/town.hpp"
#include "writers/functions.hpp"
#include "writers/models.hpp"

// The sky over the level, and what cars and lenses show of the place: simple models of their own.
namespace demo {

namespace {

constexpr float pi = std::numbers::pi_v<float>;
constexpr float lowest = -0.12f;  // radians: the dome reaches a little below the horizon

// The sky's picture runs once around the horizon, from z over x, and from the zenith down.
Point looking_at(float x, float y) {
    const float turn = 2 * pi * x, height = std::lerp(pi / 2, lowest, y);
    return {sin(turn) * cos(height), sin(height), cos(turn) * cos(height)};
}

float cosine_between(const Point& a, const Point& b) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

struct SkyColours {
    Shade horizon, zenith;
    Shade cloud, cloud_at_sun;
    Shade glow;  // round the sun
    float glow_width;
};
constexpr SkyColours afternoon_sky = {{0.74f, 0.8f, 0.84f}, {0.2f, 0.4f, 0.68f}, {0.8f, 0.83f, 0.88f},
                                      {1, 0.97f, 0.92f},    {1, 0.93f, 0.78f},   24};
constexpr SkyColours evening_sky = {{0.72f, 0.58f, 0.5f}, {0.13f, 0.23f, 0.42f}, {0.4f, 0.38f, 0.46f},
                                    {0.98f, 0.62f, 0.4f}, {1, 0.66f, 0.32f},     6};

Shade sky(float x, float y, Daytime time) {
    const SkyColours& colours = time == Daytime::afternoon ? afternoon_sky : evening_sky;
    const Point view = looking_at(x, y);
    const float height = std::max(0.f, view[1]);
    Shade shade = mix(colours.horizon, colours.zenith, pow(height, 0.55f));
    // Flat clouds, thinner overhead and hidden in the haze above the horizon.
    const float puffs = dirt(x, 0.9f * std::sqrt(y), 6, 31), wisps = dirt(x, y, 12, 32);
    const float cover =
        std::clamp((0.75f * puffs + 0.25f * wisps - 0.5f) * 4, 0.f, 1.f) * std::clamp(height * 6, 0.f, 1.f);
    const float to_sun = cosine_between(view, sun::direction(time));
    const Shade cloud = mix(colours.cloud, colours.cloud_at_sun, std::clamp(to_sun, 0.f, 1.f));
    shade = mix(shade, cloud, 0.8f * cover * (1 - 0.4f * height));
    const float glow = pow(std::max(0.f, to_sun), colours.glow_width);
    const float disk = std::clamp((to_sun - 0.9991f) * 4000, 0.f, 1.f);
    return mix(mix(shade, colours.glow, 0.6f * glow), {1, 1, 0.97f}, disk);
}

// A square that is turned towards whoever looks at it.
ModelPart sprite(const std::string& material) {
    ModelPart part = part_in(material);
    part.patch({-1, -1, 0}, {0, 2, 0}, {2, 0, 0});
    return part;
}

// Bright in the middle, with rays.
Colour sunburst(std::uint32_t column, std::uint32_t row) {
    const float x = (static_cast<float>(column) - 31.5f) / 32, y = (static_cast<float>(row) - 31.5f) / 32;
    const float radius = std::hypot(x, y);
    const float rays = 0.75f + 0.25f * cos(8 * atan2(y, x));
    const float light = std::clamp(0.09f / std::max(0.02f, radius) * rays * (1 - radius), 0.f, 1.f);
    return to_colour(Shade{1, 0.93f, 0.8f} * light, light);
}

// ---- The place as car paint shows it: land, road and houses in plain colours

// The texture "mirrored_place" has four of them, from the left to the right.
enum class Tint { land, road, light_wall, dark_wall };

std::array<float, 2> place_of(Tint tint) {
    return {(static_cast<float>(tint) + 0.5f) / 4, 0.5f};
}

// The corners of a triangle lie a little apart in the texture: software renderers see nothing where it stands still.
void tint_from(ModelPart& part, std::size_t first, Tint tint) {
    for (std::size_t i = first; i < part.vertices.size(); ++i) {
        const auto [x, y] = place_of(tint);
        part.vertices[i].texture = {x + (i % 2 == 0 ? 0.f : 0.05f), y + (i / 2 % 2 == 0 ? 0.f : 0.1f)};
    }
}

// Cars mirror only what is near, so the model comes in squares of this size. Large triangles would not bend with the
// mirror.
constexpr float square = 60;  // m

Shade place_tints(float x, float) {
    constexpr Shade tints[] = {{0.33f, 0.42f, 0.17f}, {0.3f, 0.3f, 0.31f}, {0.75f, 0.7f, 0.58f}, {0.35f, 0.33f, 0.36f}};
    return tints[static_cast<std::size_t>(4 * x)];
}

}  // namespace

ModelPart sky_dome(const std::string& material, int rows) {
    constexpr float radius = 900;  // m
    constexpr int columns = 32;
    ModelPart part = part_in(material);
    for (int row = 0; row <= rows; ++row) {
        for (int column = 0; column <= columns; ++column) {
            const float x = static_cast<float>(column) / static_cast<float>(columns);
            const float y = static_cast<float>(row) / static_cast<float>(rows);
            const Point view = looking_at(x, y);
            part.vertices.push_back({radius * view, -1.f * view, {x, 0.002f + 0.996f * y}});
        }
    }
    for (int row = 0; row < rows; ++row) {
        for (int column = 0; column < columns; ++column) {
            const int here = row * (columns + 1) + column, below = here + columns + 1;
            for (const int corner : {here, here + 1, below + 1, here, below + 1, below})
                part.indices.push_back(static_cast<std::uint16_t>(corner));
        }
    }
    return part;
}

Picture sky_picture(Daytime time, std::uint32_t width, std::uint32_t height) {
    return paint(width, height, [&](float x, float y) { return sky(x, y, time); });
}

std::vector<ModelPart> mirrored_place() {
    std::map<std::pair<int, int>, ModelPart> squares;
    const auto part_at = [&](const Point& where) -> ModelPart& {
        const std::pair cell = {static_cast<int>(std::floor(where[0] / square)),
                                static_cast<int>(std::floor(where[2] / square))};
        return squares.try_emplace(cell, part_in("mirrored_place")).first->second;
    };
    // Level ground to both sides of the road, in pieces that are small where the cars are.
    constexpr float edges[] = {-60, -38, -24, -15, -10, -5, 0, 5, 10, 15, 24, 38, 60};  // m to the left
    constexpr float step = 5;                                                           // m along the lap
    for (float distance = 0; distance < lap_length(); distance += step) {
        const RoadNode here = road_at(distance), ahead = road_at(std::min(distance + step, lap_length()));
        ModelPart& part = part_at(here.position);
        for (std::size_t i = 0; i + 1 < std::size(edges); ++i) {
            const std::size_t first = part.vertices.size();
            for (const RoadNode* node : {&here, &ahead}) {
                for (const float edge : {edges[i], edges[i + 1]})
                    part.vertices.push_back({node->position + edge * left_of(node->heading)});
            }
            for (const std::size_t corner : {0, 2, 3, 0, 3, 1})
                part.indices.push_back(static_cast<std::uint16_t>(first + corner));
            const bool is_road = std::abs(edges[i] + edges[i + 1]) < road_width;
            tint_from(part, first, is_road ? Tint::road : Tint::land);
        }
    }
    for (const Building& house : buildings()) {
        ModelPart& part = part_at(house.foot);
        const std::size_t first = part.vertices.size();
        add_block(part, {house.foot, house.heading}, {house.half_depth(), house.height() / 2, house.half_length()}, 1);
        const bool is_light = house.facade == Facade::flats || house.facade == Facade::terrace;
        tint_from(part, first, is_light ? Tint::light_wall : Tint::dark_wall);
    }
    std::vector<ModelPart> parts;
    for (auto& [cell, part] : squares) parts.push_back(std::move(part));
    return parts;
}

textures::Texture mirrored_place_texture() {
    return texture("mirrored_place", paint(16, 4, place_tints));
}

void add_sky(Game& game) {
    auto& level = game.archives[level_archive(first_level)];
    const auto add_model = [&](const std::string& path, const std::vector<ModelPart>& parts) {
        level.push_back({path, models::write(parts), Packing::lzss});
    };
    for (const Daytime time : daytimes) {
        const std::string material = time == Daytime::afternoon ? "sky" : "evening_sky",
                          mirrored = "mirrored_" + material;
        add_model("skydome/" + name_of(time) + ".model", {sky_dome(material, 12)});
        add_model("reflectionmap/skydomes/" + name_of(time) + ".model", {sky_dome(mirrored, 16)});
        const Picture picture = sky_picture(time, 1024, 512);
        level.push_back(
            {"skydome/" + name_of(time) + ".textures",
             textures::container({texture(material, picture), texture(mirrored, picture.half().half().half())}),
             Packing::lzss});
    }
    add_model("reflectionmap/environments/town.model", mirrored_place());
    add_model("reflectionmap/sunlights/sun.model", {sprite("mirrored_sun")});
    add_model("lensflare/flaresun.model", {sprite("sun_glare")});
    level.push_back({"reflectionmap/town.textures",
                     textures::container({
                         mirrored_place_texture(),
                         texture("mirrored_sun", Picture::paint(64, 64, sunburst), Pixels::bc3),
                         texture("sun_glare", Picture::paint(64, 64, sunburst), Pixels::bc3),
                     }),
                     Packing::lzss});
}

}  // namespace demo
