#include <cmath>

#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/materials.hpp"
#include "make-demo-game/content/paint.hpp"
#include "make-demo-game/content/shapes.hpp"
#include "make-demo-game/content/wheels.hpp"
#include "writers/functions.hpp"

// What hunts the player in some game modes: trucks and a helicopter, both with their noses along z.
namespace demo {

namespace {

// The left half of the texture shows a side of the truck's load, the right half its cab from the front.
Shade truck(float x, float y) {
    if (x < 0.5f) {
        const bool is_rib = std::fmod(std::floor(48 * x), 2.f) == 0;
        const bool is_stripe = std::abs(y - 0.35f - 0.4f * x) < 0.09f;
        return (is_stripe ? Shade{0.8f, 0.15f, 0.1f} : Shade{0.72f, 0.72f, 0.68f}) * (is_rib ? 0.92f : 1);
    }
    const float out = std::abs(x - 0.75f) * 4;
    if (y > 0.12f && y < 0.45f && out < 0.85f) return mix({0.3f, 0.38f, 0.45f}, {0.08f, 0.1f, 0.13f}, 2 * y);
    if (y > 0.75f && y < 0.88f && out > 0.6f && out < 0.9f) return {0.97f, 0.95f, 0.86f};
    if (y > 0.55f && out < 0.55f)
        return std::fmod(std::floor(40 * y), 2.f) == 0 ? Shade{0.55f, 0.55f, 0.57f} : Shade{0.1f, 0.1f, 0.1f};
    return {0.6f, 0.1f, 0.08f};
}

// Moves what was textured from 0 to 1 into a piece of the texture.
void squeeze(ModelPart& part, std::size_t first, float left, float width) {
    for (std::size_t i = first; i < part.vertices.size(); ++i) {
        auto& [x, y] = part.vertices[i].texture;
        x = left + width * std::min(x, 1.f);
        y = 1 + std::max(y, -1.f);
    }
}

std::vector<ModelPart> truck_model() {
    constexpr float half_width = 1.25f;  // m
    ModelPart part = part_in("truck");
    const auto add = [&](float rear, float front, float low, float high, float left) {
        const std::size_t first = part.vertices.size();
        add_block(part, {{0, low, (rear + front) / 2}}, {half_width, (high - low) / 2, (front - rear) / 2}, 100);
        // One picture on each side, whatever its size.
        for (std::size_t i = first; i < part.vertices.size(); i += 4) {
            constexpr std::array<float, 2> corners[] = {{0, 0}, {1, 0}, {1, -1}, {0, -1}};
            for (std::size_t k = 0; k < 4; ++k) part.vertices[i + k].texture = corners[k];
        }
        squeeze(part, first, left, 0.5f);
    };
    add(-4.3f, 2.9f, 0.95f, 3.5f, 0);   // the load
    add(-4.1f, 5, 0.5f, 0.95f, 0);      // the frame
    add(3.1f, 5.4f, 0.7f, 2.9f, 0.5f);  // the cab
    return {part};
}

Shade helicopter(float x, float y) {
    if (y < 0.45f && x > 0.62f) return mix({0.4f, 0.5f, 0.58f}, {0.08f, 0.12f, 0.16f}, 2 * y);  // the cockpit's windows
    return std::abs(y - 0.62f) < 0.05f ? Shade{0.9f, 0.75f, 0.15f} : Shade{0.1f, 0.2f, 0.36f};
}

// A hull of rings that thins out to a long tail, skids, and blades that are always in motion.
std::vector<ModelPart> helicopter_model() {
    ModelPart part = part_in("helicopter");
    struct Ring {
        float z, half_width, low, high;
    };
    constexpr Ring rings[] = {{-6, 0.08f, 1.75f, 1.95f}, {-2, 0.2f, 1.45f, 1.95f},  {-1, 0.6f, 0.9f, 2.2f},
                              {0, 0.8f, 0.6f, 2.3f},     {1.2f, 0.78f, 0.6f, 2.1f}, {2, 0.55f, 0.7f, 1.6f},
                              {2.4f, 0.1f, 0.95f, 1.2f}};
    constexpr int corners = 12;
    Rows rows;
    for (const auto& [z, half_width, low, high] : rings) {
        std::vector<Point> row;
        for (int i = 0; i <= corners; ++i) {
            // From the belly up on the right side, and down on the left one.
            const float turn = 6.2831853f * static_cast<float>(i) / corners;
            row.push_back({-half_width * sin(turn), std::lerp(low, high, (1 - cos(turn)) / 2), z});
        }
        rows.push_back(std::move(row));
    }
    add_skin(part, rows, [](const Point& point) -> std::array<float, 2> {
        return {(point[2] + 6) / 8.5f, std::clamp((2.3f - point[1]) / 1.7f, 0.f, 1.f)};
    });
    const auto add_box = [&](const Point& center, const Point& half_extents) {
        const std::size_t first = part.vertices.size();
        part.box(center, half_extents);
        for (std::size_t i = first; i < part.vertices.size(); ++i) part.vertices[i].texture = {0.1f, 0.9f};
    };
    for (const float side : {-0.85f, 0.85f}) {
        add_box({side, 0.05f, 0.3f}, {0.04f, 0.04f, 1.5f});
        for (const float on : {-0.5f, 1.f}) add_box({0.85f * side, 0.35f, on}, {0.03f, 0.3f, 0.03f});
    }
    add_box({0, 2.5f, 0}, {0.06f, 0.25f, 0.06f});
    add_box({0, 2.75f, 0}, {0.14f, 0.015f, 5});
    add_box({0, 2.76f, 0}, {5, 0.015f, 0.14f});
    add_box({0, 2.1f, -5.8f}, {0.03f, 0.55f, 0.2f});
    return {part};
}

}  // namespace

void add_trucks(Game& game) {
    auto& resident = game.archives[resident_archive];
    const auto add = [&](const std::string& path, Bytes contents) {
        resident.push_back({path, std::move(contents), Packing::lzss});
    };
    const std::string truck_folder = "vehicles/bodies/nemesistruck01/nemesistruck01";
    add(truck_folder + "_high.model", models::write(truck_model()));
    add(truck_folder + ".textures", textures::container({texture("truck", paint(256, 128, truck))}));
    for (const char* axle : {"_fw_high", "_bw_high"})
        add(truck_folder + axle + ".model", models::write(wheels::model(0.48f, 0.2f, 14)));
    add(truck_folder + "_whls.textures", wheels::textures());

    const std::string name = "helicopter_bell206b_01";
    add("generic/models/" + name + "/" + name + ".model", models::write(helicopter_model()));
    add("generic/models/" + name + "/" + name + ".textures",
        textures::container({texture("helicopter", paint(128, 64, helicopter))}));
}

}  // namespace demo
