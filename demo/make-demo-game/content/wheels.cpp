/*
 * Builds the mesh of a wheel and paints the one picture that covers it. model() turns profiles
 * round the axle for the tread, the outer face and the back, puts the spokes in front of the
 * recessed face and adds a plain hull as shadow. textures() samples wheel() for the colour of each
 * pixel. Mesh and picture meet only in the layout of that picture, so a border moved in wheel()
 * must also move in the mappings of model() and add_spokes().
 */
#include "make-demo-game/content/wheels.hpp"

#include <cmath>
#include <numbers>

#include "make-demo-game/content/materials.hpp"
#include "make-demo-game/content/paint.hpp"
#include "make-demo-game/content/shapes.hpp"
#include "writers/functions.hpp"

namespace demo::wheels {

namespace {

// The painted metal ring, the outer profile and the ends of the spokes all use this, so they move
// together.
constexpr float rim = 0.68f;  // of the wheel's radius

// The left half shows a wheel from outside without its spokes, the right half its tread, and on the right edge metal.
// The alpha says how much a place mirrors.
Colour wheel(float x, float y) {
    const Colour metal = to_colour({0.5f, 0.51f, 0.54f}, 0.9f);
    const auto dull = [](const Shade& shade) { return to_colour(shade, 0.06f); };
    if (x > 0.9f) return metal;
    if (x > 0.5f) {
        // Four grooves, round x = 0.55, 0.65, 0.75 and 0.85: at 0.65 the product is 1.5, whose
        // remainder is exactly 0.5.
        const bool is_groove = std::abs(std::fmod((x - 0.5f) * 10, 1.f) - 0.5f) < 0.09f;
        return dull(is_groove ? Shade{0.07f, 0.07f, 0.07f} : Shade{0.17f, 0.17f, 0.175f});
    }
    // The face fills a half of the picture, hence 4 for x but 2 for y: 0 at (0.25, 0.5), 1 at the
    // half's edges.
    const float radius = std::hypot(4 * x - 1, 2 * y - 1);
    if (radius > rim + 0.01f) {
        const bool is_letter = radius > 0.79f && radius < 0.87f && std::abs(std::abs(y - 0.5f) - 0.41f) < 0.04f;
        return dull(is_letter ? Shade{0.6f, 0.6f, 0.58f} : Shade{0.13f, 0.13f, 0.135f});
    }
    if (radius > 0.6f || radius < 0.17f) return metal;
    // The brake's disc shows between the spokes.
    return dull(radius < 0.5f ? Shade{0.13f, 0.125f, 0.12f} : Shade{0.05f, 0.05f, 0.055f});
}

// Five spokes from the hub to the rim, each with a flat front and bevelled sides.
void add_spokes(ModelPart& part, float radius, float face) {
    constexpr int spokes = 5;
    for (int i = 0; i < spokes; ++i) {
        const float turn = 2 * std::numbers::pi_v<float> * static_cast<float>(i) / spokes;
        const Point out = {0, cos(turn), sin(turn)}, left = cross({1, 0, 0}, out);
        Rows rows;
        for (const auto& [along, half_width, front] :
             {std::array{0.1f, 0.085f, face - 0.03f}, {0.42f, 0.07f, face - 0.022f}, {rim, 0.1f, face - 0.012f}}) {
            std::vector<Point>& row = rows.emplace_back();
            // The offset to the back is in metres, whereas the sideways one is a share of the half
            // width and grows with the wheel.
            for (const auto& [aside, back] : {std::pair{-1.f, 0.03f}, {-0.65f, 0.f}, {0.65f, 0.f}, {1.f, 0.03f}})
                row.push_back(Point{front - back, 0, 0} + radius * (along * out + aside * half_width * left));
        }
        // Stays in the metal strip beyond x = 0.9 as long as the spoke reaches less than 0.5 m
        // from the axle.
        add_skin(part, rows, [&](const Point& point) -> std::array<float, 2> {
            return {0.95f + 0.1f * point[1], 0.5f + point[2]};
        });
    }
}

}  // namespace

std::vector<ModelPart> model(float radius, float half_width, int corners) {
    ModelPart part = part_in("wheel");
    const Point middle = {0, 0, 0}, outwards = {1, 0, 0};
    const float flat = 0.72f * half_width;  // of the tread
    // Across the flat tread x runs from 0.51 to 0.89, just inside the borders at 0.5 and 0.9.
    const auto tread = [&](const Point& point) -> std::array<float, 2> {
        return {0.7f + 0.19f * point[0] / flat, 0.5f + 0.4f * point[1] / radius};
    };
    const auto from_outside = [&](const Point& point) -> std::array<float, 2> {
        return {0.25f - 0.245f * point[2] / radius, 0.5f - 0.49f * point[1] / radius};
    };
    add_turned(part, middle, outwards, {{radius, -flat}, {radius, flat}}, corners, tread);
    // Goes on where the tread ends and runs inwards to the axle. The face between 0.6 and 0.16 of
    // the radius lies 0.085 m deep, which leaves room for the spokes before it.
    add_turned(part, middle, outwards,
               {{radius, flat},
                {0.96f * radius, 0.95f * half_width},
                {0.88f * radius, half_width},
                {rim * radius, half_width},
                {0.61f * radius, half_width - 0.02f},
                {0.6f * radius, half_width - 0.085f},
                {0.16f * radius, half_width - 0.085f},
                {0.15f * radius, half_width - 0.02f},
                {0, half_width - 0.015f}},
               corners, from_outside);
    add_turned(part, middle, outwards, {{0, -0.6f * half_width}, {0.9f * radius, -half_width}, {radius, -flat}},
               corners, [](const Point& point) -> std::array<float, 2> {
                   return {0.25f + 0.02f * point[1], 0.06f + 0.02f * point[2]};
               });
    add_spokes(part, radius, half_width);

    part.further_passes.clear();
    ModelPart shadow = shadow_part();
    add_turned(shadow, middle, outwards,
               {{0, -half_width}, {radius, -half_width}, {radius, half_width}, {0, half_width}}, 10, tread);
    return {part, shadow};
}

Bytes textures() {
    constexpr std::uint32_t width = 512, height = 256;
    const Picture picture = Picture::paint(width, height, [](std::uint32_t column, std::uint32_t row) {
        return wheel((static_cast<float>(column) + 0.5f) / width, (static_cast<float>(row) + 0.5f) / height);
    });
    return demo::textures::container({texture("wheel", picture, Pixels::bc3)});
}

}  // namespace demo::wheels
